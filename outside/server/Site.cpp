#include "outside/server/Site.h"

namespace outside {

void Site::Remember(const Request& request) {
    requests.push_back(request);
    while (requests.size() > rememberedRequests) requests.pop_front();
}

Fault Site::TakeFault(const std::string& path) {
    // Requests that remove faults must always succeed.
    if (path.starts_with("/control/")) return {};
    auto* entry = faults.Find(path);
    if (!entry) return {};

    log("simulates an error for " + entry->first);
    // The path's faults take effect one after the other.
    std::deque<Fault>& pending = entry->second;
    const Fault fault = pending.front();

    // A fault with `times` 0 stays for all requests.
    const bool isCounted = fault.times > 0;
    if (isCounted) --pending.front().times;
    const bool isUsedUp = isCounted && pending.front().times == 0;
    if (isUsedUp) pending.pop_front();

    // Erase() gets a copy of the path, because the original is destroyed with the entry.
    if (pending.empty()) faults.Erase(std::string(entry->first));
    return fault;
}

}  // namespace outside
