#include "outside/server/routes/Control.h"
#include "outside/server/routes/Routes.h"

#include "outside/server/Json.h"

#include <deque>
#include <memory>

namespace outside {

namespace {

// These limits are needed because anybody may send reports, and the server keeps them in memory.
constexpr size_t MostRecords = 1000, LongestRecord = 16 << 10, LongestReport = 1 << 20;

/// Adds the records of a client's usage report to `records`, each as a line with the report's kind. Drops the
/// oldest records if there are too many. Throws a JSON exception if the report is invalid.
void AddRecords(const std::string& report, std::deque<std::string>& records) {
    const Json body = ParseJson(report);
    const std::string kind = body.at("log_id");
    for (const Json& record : body.at("module_section")) {
        const std::string text = record.dump();
        if (kind.size() + text.size() > LongestRecord) continue;
        records.push_back(kind + " " + text + "\n");
        if (records.size() > MostRecords) records.pop_front();
    }
}

}  // namespace

/// Collects the clients' usage reports. GET /control/reports returns the latest records, one per line. It
/// needs the server's control key in the header "X-Control-Key".
void AddReports(LocalServer& server) {
    server.Route("POST", "/ostrel/api/v2/client/sdk/switch", [](const Request&, Reply reply) {
        // 1094100 turns on usage reports, and 1094136 those about the steps of a client's start. The client
        // sends them every minute (001001), with a pause of one second after each request (001003).
        reply.Send(
            R"({"code":0,"message":"","data":{"1094100":"1","1094136":"1","001001":"1","001003":"1"}})",
            "application/json");
    });

    const auto records = std::make_shared<std::deque<std::string>>();
    server.Route("POST", "/ostrel/api/v2/client/sdk/report", [records](const Request& request, Reply reply) {
        if (request.body.size() > LongestReport) {
            reply.Status(413).Send("the report is too long\n");
            return;
        }
        try {
            AddRecords(request.body, *records);
            reply.Send(R"({"code":0,"message":""})", "application/json");
        } catch (const Json::exception&) {
            reply.Status(400).Send(R"({"code":1,"message":"the body isn't a valid report"})",
                                   "application/json");
        }
    });

    const auto sendRecords = [records](const Request&, Reply reply) {
        std::string lines;
        for (const std::string& record : *records) lines += record;
        reply.Send(lines);
    };
    server.Route("GET", "/control/reports", RequireControlKey(server, sendRecords));
}

}  // namespace outside
