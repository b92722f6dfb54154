#pragma once

#include <deque>
#include <functional>

#include "client/framework/Singleton.h"
#include "engine/scene/Tween.h"

namespace Telvo::Zuzi::QEL::UI {

/// The queue of toasts. Shows the first one at once, then one every half second.
class TipsQueManager : public VR::Singleton<TipsQueManager> {
public:
    using Action = std::function<void()>;

    ~TipsQueManager() { m_timer.Stop(); }

    /// Adds a toast to the queue. `action` shows it.
    void Enqueue(Action action);
    /// Shows the next toast. If there is none, stops the timer.
    void Dequeue();
    void ClearQueue();
    const std::deque<Action>& m_Queue() const { return _queue; }

private:
    void StopTimer();

    std::deque<Action> _queue;
    /// Whether the timer has been started, and hasn't found the queue empty since then.
    bool isPoping = false;
    /// The timer that shows the next toast. Runs until the queue is empty.
    engine::TweenHandle m_timer;
};

}  // namespace Telvo::Zuzi::QEL::UI
