#include "client/config/items/ActionQueTemplate.h"

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

void ActionQueTemplate::Enqueue(Action action) {
    _queue.push_back(std::move(action));
    if (m_isRunning) return;

    m_isRunning = true;
    constexpr int Forever = -1;
    // Despite its name, SetQueTime() only returns the interval.
    const double interval = SetQueTime();
    m_timer = InvokeRepeat(
        interval, [this] { Dequeue(); }, Forever);
    Dequeue();
}

void ActionQueTemplate::Dequeue() {
    if (_queue.empty()) {
        // This stops the timer that calls Dequeue().
        ClearQueue();
        OnEmpty();
        return;
    }

    const Action action = std::move(_queue.front());
    _queue.pop_front();
    // Exceptions are logged, so that an action that fails doesn't stop the queue.
    engine::CatchAndLog("Queued action", action);
}

void ActionQueTemplate::ClearQueue() {
    _queue.clear();
    m_isRunning = false;
    m_timer.Stop();
}

engine::TweenHandle ActionQueTemplate::InvokeRepeat(double delay, std::function<void()> callback, int times) {
    return engine::Tweens::Get().Repeat(nullptr, delay, delay, times, std::move(callback));
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
