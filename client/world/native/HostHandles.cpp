#include "client/world/native/HostHandles.h"

#include <cstdint>
#include <map>
#include <utility>
#include <vector>

namespace Telvo::Zuzi::QEL::Frame::Common {

/// In the order of registration. Never destroyed: static objects release their handles when the process ends.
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
    // The object's end may release others: the node leaves the map before it goes.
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
