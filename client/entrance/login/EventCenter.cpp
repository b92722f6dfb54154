#include "client/entrance/login/EventCenter.h"

#include <algorithm>

#include "client/framework/App.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::Login {

void EventCenter::AddLisnter(EventListenerDel listener) {
    (busy ? busyAdds : eventLsns).push_back(std::move(listener));
}

void EventCenter::RemoveListener(const EventListenerDel& listener) {
    if (busy) return busyRemoves.push_back(listener);
    const auto found = std::ranges::find(eventLsns, listener);
    if (found != eventLsns.end()) eventLsns.erase(found);
}

void EventCenter::Send(EventType type, engine::Payload payload) {
    if (busy) return busySends.push_back({type, std::move(payload)});
    busy = true;
    std::erase_if(eventLsns, std::mem_fn(&EventListenerDel::Expired));
    for (const EventListenerDel& listener : eventLsns)
        engine::CatchAndLog("Login event", [&] { listener(type, payload); });
    busy = false;
    for (EventListenerDel& added : std::exchange(busyAdds, {})) AddLisnter(std::move(added));
    for (const EventListenerDel& removed : std::exchange(busyRemoves, {})) RemoveListener(removed);
    if (!busySends.empty() && !dealBusy.Running())
        dealBusy = APPFramework::Utility::App::Instance()->StartTask(SendQueuedEvents());
}

/// Delivers the events that listeners have sent while they were handling another event. This happens one
/// frame later. If listeners send events again, these wait for another frame.
engine::Task<> EventCenter::SendQueuedEvents() {
    while (!busySends.empty()) {
        co_await engine::NextFrame();
        for (Event& event : std::exchange(busySends, {})) Send(event.type, std::move(event.payload));
    }
}

}  // namespace Telvo::Zuzi::QEL::Login
