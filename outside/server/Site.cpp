#include "outside/server/Site.h"

namespace outside {

void Site::Remember(const Request& request) {
    requests.push_back(request);
    while (requests.size() > rememberedRequests) requests.pop_front();
}

Fault Site::TakeFault(const std::string& path) {
    auto* entry = path.starts_with("/control/") ? nullptr : faults.Find(path);
    if (!entry) return {};
    log("simulates an error for " + entry->first);
    Fault& next = entry->second.front();
    Fault fault = next;
    if (next.times > 0 && --next.times == 0) entry->second.pop_front();
    if (entry->second.empty()) faults.Erase(std::string(entry->first));
    return fault;
}

}  // namespace outside
