#include "outside/server/routes/Routes.h"

namespace outside {

/// Adds routes that always send the same response. They belong to the business back end, the REST server for
/// most of the client's requests.
void AddBusiness(LocalServer& server) {
    struct Call {
        const char *method, *path, *answer;
    };
    static constexpr Call kCalls[] = {
        // Clients in the developers' sandbox ask here for the address of a world server. There is none.
        {"GET", "/ostrel/api/v2/vr/sandbox/client/proxy",
         R"({"code":0,"message":"","data":{"ip":"","port":0,"list":[]}})"},
    };
    for (const Call& call : kCalls) {
        server.Route(call.method, call.path, [answer = call.answer](const Request&, Reply reply) {
            reply.Send(answer, "application/json");
        });
    }
}

}  // namespace outside
