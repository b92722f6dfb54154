#pragma once

#include <deque>
#include <functional>

#include "client/framework/Singleton.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

/// Actions that must not come all at once: the first runs inside Enqueue(), those behind it one at a time.
/// Main thread only.
class ActionQueTemplate : public VR::Singleton<ActionQueTemplate> {
public:
    using Action = std::function<void()>;

    virtual ~ActionQueTemplate() = default;

    /// Seconds from one action to the next.
    virtual double SetQueTime() const { return 1; }
    /// Called when all actions have run.
    virtual void OnEmpty() {}

    void Enqueue(Action action);
    /// Runs the next action now.
    void Dequeue();
    void ClearQueue();

    const std::deque<Action>& m_Queue() const { return _queue; }
    /// Actions are being worked off.
    bool isPoping() const { return m_isPoping; }

    /// Calls back every `delay` seconds, `times` in all, or for ever with -1.
    static engine::TweenHandle InvokeRepeat(double delay, std::function<void()> callback, int times);

private:
    std::deque<Action> _queue;
    bool m_isPoping = false;
    /// Runs only while there is something to do.
    engine::TweenHandle m_timer;
};

/// For actions that may follow each other at once.
class NftDownQue : public ActionQueTemplate {
public:
    double SetQueTime() const override { return 0.01; }
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
