#include "client/ui/tips/TipsQueManager.h"

#include "client/ui/Utils.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::UI {

void TipsQueManager::Enqueue(Action action) {
    // If the queue is full, drop the oldest toast. Other users can cause hundreds of toasts per second, and
    // without a limit, a new toast would only appear minutes later.
    constexpr size_t Most = 10;
    if (_queue.size() == Most) _queue.pop_front();
    _queue.push_back(std::move(action));
    if (isPoping && m_timer.Running()) return;
    isPoping = true;
    m_timer.Stop();
    m_timer = Utils::InvokeRepeat(
        0.5f, [this] { Dequeue(); }, -1);
    Dequeue();
}

void TipsQueManager::Dequeue() {
    if (_queue.empty()) {
        ClearQueue();
        return;
    }
    const Action next = std::move(_queue.front());
    _queue.pop_front();
    engine::CatchAndLog("Can't show a tip", next);
}

void TipsQueManager::ClearQueue() {
    _queue.clear();
    isPoping = false;
    m_timer.Stop();
}

}  // namespace Telvo::Zuzi::QEL::UI
