#include "outside/server/routes/Routes.h"

namespace outside {

/// Calls of the business back end that always get the same answer.
void AddBusiness(LocalServer& server) {
    struct Call {
        const char *method, *path, *answer;
    };
    static constexpr Call kCalls[] = {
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
