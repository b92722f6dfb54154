#include "client/ui/tips/TipsQueManager.h"

#include "client/ui/Utils.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::UI {

void TipsQueManager::Enqueue(Action action) {
    // Others can cause hundreds a second, and what comes after them must not wait for minutes.
    constexpr size_t Most = 10;
    if (_queue.size() == Most) _queue.pop_front();
    _queue.push_back(std::move(action));
    if (isPoping && m_pump.Running()) return;
    isPoping = true;
    m_pump.Stop();
    m_pump = Utils::InvokeRepeat(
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
    engine::Guarded("A tip", next);
}

void TipsQueManager::ClearQueue() {
    _queue.clear();
    isPoping = false;
    m_pump.Stop();
}

}  // namespace Telvo::Zuzi::QEL::UI
