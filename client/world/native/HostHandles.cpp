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

void* HostHandles::Add(Entry entry) {
    static uintptr_t last = 0;
    Entries().emplace(++last, std::move(entry));
    return reinterpret_cast<void*>(last);
}

std::shared_ptr<void> HostHandles::Find(void* host, const std::type_info& kind) {
    const auto found = Entries().find(reinterpret_cast<uintptr_t>(host));
    return found != Entries().end() && *found->second.kind == kind ? found->second.object : nullptr;
}

bool HostHandles::Release(void* host) {
    // Remove the entry from the map before its object is destroyed, because the object's destructor may
    // release other handles.
    return !Entries().extract(reinterpret_cast<uintptr_t>(host)).empty();
}

size_t HostHandles::Count() { return Entries().size(); }

void HostHandles::GiveUpRequests() {
    std::vector<Entry> waiting;
    std::erase_if(Entries(), [&](auto& entry) {
        if (!entry.second.giveUp) return false;
        waiting.push_back(std::move(entry.second));
        return true;
    });
    for (const Entry& entry : waiting) entry.giveUp(entry.object.get());
}

void HandleWrapper::Free() {
    if (handle) HostHandles::Release(std::exchange(handle, nullptr));
}

}  // namespace Telvo::Zuzi::QEL::Frame::Common
