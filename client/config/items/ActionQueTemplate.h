#pragma once

#include <deque>
#include <functional>

#include "client/framework/Singleton.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

/// A queue that runs its actions one at a time, with a pause after each. If the queue isn't running,
/// Enqueue() runs the action at once. Main thread only.
class ActionQueTemplate : public VR::Singleton<ActionQueTemplate> {
public:
    using Action = std::function<void()>;

    virtual ~ActionQueTemplate() = default;

    /// Returns the time between two actions, in seconds.
    virtual double SetQueTime() const { return 1; }
    /// Called when all actions have run.
    virtual void OnEmpty() {}

    void Enqueue(Action action);
    /// Runs the next action now. If there is none, stops the queue.
    void Dequeue();
    void ClearQueue();

    const std::deque<Action>& m_Queue() const { return _queue; }
    /// Returns true while the queue is running, including the pause after the last action.
    bool isPoping() const { return m_isRunning; }

    /// Calls `callback` every `delay` seconds, `times` times in all, or forever if `times` is -1.
    static engine::TweenHandle InvokeRepeat(double delay, std::function<void()> callback, int times);

private:
    std::deque<Action> _queue;
    bool m_isRunning = false;
    /// Calls Dequeue() at regular intervals while the queue is running.
    engine::TweenHandle m_timer;
};

/// A queue with almost no pause between its actions.
class NftDownQue : public ActionQueTemplate {
public:
    double SetQueTime() const override { return 0.01; }
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
