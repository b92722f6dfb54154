#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/routes/Routes.h"

#include <algorithm>
#include <ctime>
#include <map>

namespace outside {

namespace {

/// Returns the id of a table's row, which may be a number or a string in the JSON. Returns an empty string if
/// `row` has no id.
std::string IdOf(const Json& row) {
    const Json id = row.is_object() ? row.value("id", Json()) : Json();
    return id.is_string() ? id.get<std::string>() : id.is_number() ? id.dump() : "";
}

/// The rows of a table that can be edited while the server runs, each with the number of its last change.
/// Clients are shipped with a copy of the table, and need only the rows that differ from this copy.
class ChangedRows {
public:
    /// `file`: name of the table in answers/. `key`: path of the shipped copy below the client's assets.
    ChangedRows(const ServerOptions& options, const std::string& file, const std::string& key)
        : m_live(options, file) {
        const Json shipped = Json::parse(ReadFile(options.contentFolder / "assets" / key), nullptr, false);
        for (const Json& row : shipped) {
            if (const std::string id = IdOf(row); !id.empty()) m_rows[id] = {row, 0};
        }
    }

    struct Row {
        Json json;
        /// Number of the row's last change; 0 if the row is as it was shipped.
        int64_t record = 0;
    };

    const std::map<std::string, Row>& Rows() {
        // Take the time as the change's number, so that numbers keep growing after a restart. Clients
        // remember the last number that they have seen.
        const int64_t record = std::max<int64_t>(m_last + 1, std::time(nullptr));
        for (const Json& json : m_live.Read()) {
            const std::string id = IdOf(json);
            if (id.empty() || m_rows[id].json == json) continue;
            m_rows[id] = {json, record};
            m_last = record;
        }
        return m_rows;
    }

    int64_t LastRecord() const { return m_last; }

private:
    LiveFile m_live;
    std::map<std::string, Row> m_rows;
    int64_t m_last = 0;
};

/// Adds two routes for a table: one lists the rows that have changed since the change with a given number,
/// the other returns a single row. `kind` is "task" or "activity".
void AddTableRoutes(LocalServer& server, const std::string& kind, const std::string& file,
                    const std::string& key) {
    const auto changed = std::make_shared<ChangedRows>(server.Options(), file, key);
    const std::string files = "/tables/" + kind + "/";
    server.Route(
        "GET", "/ostrel/api/v2/vr/client/" + kind + "/record/query",
        [=, &server](const Request& request, Reply reply) {
            const int64_t after = std::atoll(request.Query("record_id").c_str());
            Json list = Json::array();
            for (const auto& [id, row] : changed->Rows()) {
                if (row.record <= after) continue;
                list.push_back({{kind + "_id", row.json.at("id")},
                                {kind + "_config_url", server.Url(files + id + ".json")}});
            }
            Send(reply, {{"code", 0}, {"data", {{"max_record_id", changed->LastRecord()}, {"list", list}}}});
        });
    server.Route("GET", files + "*", [=](const Request& request, Reply reply) {
        const std::string id = std::filesystem::path(request.path).stem();
        const auto& rows = changed->Rows();
        const auto found = rows.find(id);
        if (found == rows.end()) return reply.Status(404).Send("");
        Send(reply, {{"items", Json::array({found->second.json})}});
    });
}

/// Adds the routes that describe items which the client's own table doesn't have.
void AddItems(LocalServer& server) {
    const auto items = std::make_shared<LiveFile>(server.Options(), "items.json");
    const auto answer = [items](const Reply& reply, const std::function<bool(const Json& item)>& wanted) {
        for (const Json& item : items->Read()) {
            if (item.is_object() && wanted(item)) return Send(reply, {{"code", 0}, {"data", item}});
        }
        Send(reply, {{"code", 404}, {"message", "no such item"}});
    };
    const std::string path = "/ostrel/api/v2/vr/client/client_svc/static_item/";
    server.Route("GET", path + "get", [answer](const Request& request, Reply reply) {
        const std::string id = request.Query("id");
        answer(reply, [&](const Json& item) { return IdOf(item) == id; });
    });
    server.Route("GET", path + "get_by_component_id", [answer](const Request& request, Reply reply) {
        const std::string id = request.Query("id");
        answer(reply, [&](const Json& item) { return item.value("component_id", "") == id; });
    });
}

/// Adds the routes that list digital collectibles, page by page. All users own the same ones.
void AddCollectibles(LocalServer& server) {
    const auto all = std::make_shared<LiveFile>(server.Options(), "collectibles.json");
    const auto sendPage = [all](const Reply& reply, size_t page) {
        constexpr size_t Size = 10;
        const Json& items = all->Read();
        const size_t last = std::max<size_t>(1, (items.size() + Size - 1) / Size);
        page = std::clamp<size_t>(page, 1, last);
        Json some = Json::array();
        for (size_t i = (page - 1) * Size; i < std::min(page * Size, items.size()); ++i)
            some.push_back(items[i]);
        Send(reply, {{"message", "success"},
                     {"data", {{"list", {{"current_page", page}, {"last_page", last}, {"data", some}}}}}});
    };
    server.Route("GET", "/api/assets/list", [=](const Request&, Reply reply) { sendPage(reply, 1); });
    server.Route("GET", "/api/assets/prop", [=](const Request& request, Reply reply) {
        sendPage(reply, std::strtoul(request.Query("page").c_str(), nullptr, 10));
    });
}

}  // namespace

/// Adds the routes from which running clients update their tables.
void AddTables(LocalServer& server) {
    AddTableRoutes(server, "task", "tasks.json", "cfg/TaskConfig.json");
    AddTableRoutes(server, "activity", "activities.json", "cfg/TaskActivityConfig.json");
    AddItems(server);
    AddCollectibles(server);
}

}  // namespace outside
