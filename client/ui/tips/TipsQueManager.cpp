#include "client/ui/tips/TipsQueManager.h"

#include "client/ui/Utils.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::UI {

void TipsQueManager::Enqueue(Action action) {
    // If the queue is full, drop the oldest toast. Other users can cause hundreds of toasts per second, and
    // without a limit, a new toast would only appear minutes later.
    constexpr size_t MaxWaiting = 10;
    if (_queue.size() == MaxWaiting) _queue.pop_front();
    _queue.push_back(std::move(action));

    const bool timerWillShowIt = isPoping && m_timer.Running();
    if (timerWillShowIt) return;

    // Show this toast at once, and start the timer for those that follow.
    constexpr float Interval = 0.5f;  // seconds
    constexpr int32_t Forever = -1;
    isPoping = true;
    m_timer.Stop();
    const auto showNext = [this] { Dequeue(); };
    m_timer = Utils::InvokeRepeat(Interval, showNext, Forever);
    Dequeue();
}

void TipsQueManager::Dequeue() {
    if (_queue.empty()) {
        StopTimer();
        return;
    }
    const Action next = std::move(_queue.front());
    _queue.pop_front();
    engine::CatchAndLog("Can't show a tip", next);
}

void TipsQueManager::ClearQueue() {
    _queue.clear();
    StopTimer();
}

void TipsQueManager::StopTimer() {
    isPoping = false;
    m_timer.Stop();
}

}  // namespace Telvo::Zuzi::QEL::UI
