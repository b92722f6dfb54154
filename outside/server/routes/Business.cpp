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
        // Which reports the client shall send.
        {"POST", "/ostrel/api/v2/client/sdk/switch",
         R"({"code":0,"message":"","data":{"1094100":"1","1094136":"1","001001":"1","001003":"1"}})"},
        {"POST", "/ostrel/api/v2/client/sdk/report", R"({"code":0,"message":""})"},
    };
    for (const Call& call : kCalls) {
        server.Route(call.method, call.path, [answer = call.answer](const Request&, Reply reply) {
            reply.Send(answer, "application/json");
        });
    }
}

}  // namespace outside
