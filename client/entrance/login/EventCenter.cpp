#include "client/entrance/login/EventCenter.h"

#include <algorithm>

#include "client/framework/App.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::Login {

void EventCenter::AddLisnter(EventListenerDel listener) {
    // While Send() walks the list, don't change it. Send() adds the listener afterwards.
    if (m_isDelivering)
        m_addedListeners.push_back(std::move(listener));
    else
        m_listeners.push_back(std::move(listener));
}

void EventCenter::RemoveListener(const EventListenerDel& listener) {
    if (m_isDelivering) {
        m_removedListeners.push_back(listener);
        return;
    }
    const auto found = std::ranges::find(m_listeners, listener);
    if (found != m_listeners.end()) m_listeners.erase(found);
}

void EventCenter::Send(EventType type, engine::Payload payload) {
    if (m_isDelivering) {
        m_queuedEvents.push_back({type, std::move(payload)});
        return;
    }

    m_isDelivering = true;
    std::erase_if(m_listeners, [](const EventListenerDel& listener) { return listener.Expired(); });
    for (const EventListenerDel& listener : m_listeners)
        engine::CatchAndLog("Login event", [&] { listener(type, payload); });
    m_isDelivering = false;

    // Do what the listeners have requested meanwhile.
    for (EventListenerDel& added : std::exchange(m_addedListeners, {})) AddLisnter(std::move(added));
    for (const EventListenerDel& removed : std::exchange(m_removedListeners, {})) RemoveListener(removed);
    if (!m_queuedEvents.empty() && !m_sendTask.Running())
        m_sendTask = APPFramework::Utility::App::Instance()->StartTask(SendQueuedEvents());
}

/// Delivers the events that listeners have sent while they were handling another event. This happens one
/// frame later. If listeners send events again, these wait for another frame.
engine::Task<> EventCenter::SendQueuedEvents() {
    while (!m_queuedEvents.empty()) {
        co_await engine::NextFrame();
        for (Event& event : std::exchange(m_queuedEvents, {})) Send(event.type, std::move(event.payload));
    }
}

}  // namespace Telvo::Zuzi::QEL::Login
