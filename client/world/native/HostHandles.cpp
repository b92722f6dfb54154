#include "client/world/native/HostHandles.h"

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

namespace Telvo::Zuzi::QEL::Frame::Common {

/// Returns all registered objects, in the order of registration. The map is never destroyed, because
/// destructors of static objects still release handles when the process ends.
auto& HostHandles::Entries() {
    static auto& entries = *new std::map<uintptr_t, Entry>;
    return entries;
}

/// Returns a new handle for the object in `entry`.
void* HostHandles::Add(Entry entry) {
    // Handles are numbers that count up from 1: null means "no handle", and no handle is used twice.
    static uintptr_t lastHandle = 0;
    ++lastHandle;
    Entries().emplace(lastHandle, std::move(entry));
    return reinterpret_cast<void*>(lastHandle);
}

/// Returns the object with this handle. Null if there is no such handle, or if the object is of another type.
std::shared_ptr<void> HostHandles::Find(void* host, const std::type_info& type) {
    const auto found = Entries().find(reinterpret_cast<uintptr_t>(host));
    if (found == Entries().end()) return nullptr;

    const Entry& entry = found->second;
    const bool hasType = *entry.type == type;
    return hasType ? entry.object : nullptr;
}

bool HostHandles::Release(void* host) {
    // Remove the entry from the map before its object is destroyed, because the object's destructor may
    // release other handles.
    const auto removed = Entries().extract(reinterpret_cast<uintptr_t>(host));
    return !removed.empty();
}

size_t HostHandles::Count() { return Entries().size(); }

void HostHandles::GiveUpRequests() {
    // Only requests have a function `giveUp`. The other entries receive events, and keep their handles.
    std::vector<Entry> requests;
    for (const auto& [handle, entry] : Entries()) {
        if (entry.giveUp) requests.push_back(entry);
    }

    // Release the handles before calling the handlers, which may send new requests.
    std::erase_if(Entries(), [](const auto& item) { return item.second.giveUp != nullptr; });
    for (const Entry& request : requests) request.giveUp(request.object.get());
}

void HandleWrapper::Free() {
    void* const released = std::exchange(handle, nullptr);
    if (released) HostHandles::Release(released);
}

}  // namespace Telvo::Zuzi::QEL::Frame::Common
