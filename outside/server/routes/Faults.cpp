#include "outside/server/Json.h"
#include "outside/server/routes/Control.h"
#include "outside/server/routes/Routes.h"

#include <functional>
#include <map>

namespace outside {

namespace {

/// Functions that set a member of Fault from JSON, by the member's name. Times are in milliseconds.
const std::map<std::string, std::function<void(Fault&, const Json&)>> kFieldSetters = {
    {"times", [](Fault& fault, const Json& value) { fault.times = value; }},
    {"late", [](Fault& fault, const Json& value) { fault.late = std::chrono::milliseconds(value); }},
    {"silent", [](Fault& fault, const Json& value) { fault.silent = value; }},
    {"status", [](Fault& fault, const Json& value) { fault.status = value; }},
    {"redirect", [](Fault& fault, const Json& value) { fault.redirect = value; }},
    {"ignoreRange", [](Fault& fault, const Json& value) { fault.ignoreRange = value; }},
    {"shiftRange", [](Fault& fault, const Json& value) { fault.shiftRange = value; }},
    {"otherBytes", [](Fault& fault, const Json& value) { fault.otherBytes = value; }},
    {"lengthError", [](Fault& fault, const Json& value) { fault.lengthError = value; }},
    {"speed", [](Fault& fault, const Json& value) { fault.speed = value; }},
    {"cutAfter", [](Fault& fault, const Json& value) { fault.cutAfter = value.get<uint64_t>(); }},
    {"stallAfter", [](Fault& fault, const Json& value) { fault.stallAfter = value.get<uint64_t>(); }},
};

/// Adds a fault to the server. `request`: the fault's path and fields, such as {"path":"/echo","status":500}.
void AddFaultFrom(const Json& request, LocalServer& server) {
    Fault fault;
    for (const auto& [name, value] : request.items()) {
        // The path isn't a field of the fault. AddFault() gets it separately.
        if (name == "path") continue;
        auto setter = kFieldSetters.find(name);
        if (setter == kFieldSetters.end())
            throw std::invalid_argument("a fault has no field \"" + name + "\"");
        setter->second(fault, value);
    }
    server.AddFault(request.at("path"), fault);
}

}  // namespace

/// Adds the routes with which tests and developers cause faults. POST /control/faults adds the fault in the
/// body, such as {"path":"/content/*","cutAfter":100}. DELETE removes all faults. Both need the server's
/// control key in the header "X-Control-Key".
void AddFaults(LocalServer& server) {
    const auto onPost = [&server](const Request& request, Reply reply) {
        AddFaultFrom(ParseJson(request.body), server);
        reply.Send("done\n");
    };
    const auto onDelete = [&server](const Request&, Reply reply) {
        server.ClearFaults();
        reply.Send("done\n");
    };
    server.Route("POST", "/control/faults", RequireControlKey(server, onPost));
    server.Route("DELETE", "/control/faults", RequireControlKey(server, onDelete));
}

}  // namespace outside
