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
    if (!row.is_object()) return "";
    const Json id = row.value("id", Json());
    if (id.is_string()) return id.get<std::string>();
    return id.is_number() ? id.dump() : "";
}

/// The rows of a table that can be edited while the server runs, each with the number of its last change.
/// Clients are shipped with a copy of the table, and need only the rows that differ from this copy.
class LiveTable {
public:
    /// Starts with the rows that clients are shipped with. `file`: name of the table in answers/.
    /// `shippedFile`: path of the clients' copy below their assets.
    LiveTable(const ServerOptions& options, const std::string& file, const std::string& shippedFile)
        : m_live(options, file) {
        const std::string text = ReadFile(options.contentFolder / "assets" / shippedFile);
        const Json shipped = Json::parse(text, /*callback=*/nullptr, /*allow_exceptions=*/false);
        for (const Json& row : shipped) {
            if (const std::string id = IdOf(row); !id.empty()) m_rows[id] = {row, /*changeNumber=*/0};
        }
    }

    struct Row {
        Json json;
        /// Number of the row's last change; 0 if the row is as it was shipped.
        int64_t changeNumber = 0;
    };

    /// Reads the table again if it was edited. Returns its rows by id.
    const std::map<std::string, Row>& ReadRows() {
        // Clients remember the number of the last change, and ask for rows with a higher one. So numbers must
        // keep growing after a restart of the server, as the time does.
        const int64_t changeNumber = std::max<int64_t>(m_lastChange + 1, std::time(nullptr));
        for (const Json& json : m_live.Read()) {
            const std::string id = IdOf(json);
            if (id.empty()) continue;
            Row& row = m_rows[id];
            if (row.json == json) continue;
            row = {json, changeNumber};
            m_lastChange = changeNumber;
        }
        return m_rows;
    }

    /// Returns the number of the last change in the whole table, or 0 if there was none.
    int64_t LastChange() const { return m_lastChange; }

private:
    LiveFile m_live;
    std::map<std::string, Row> m_rows;
    int64_t m_lastChange = 0;
};

/// Adds two routes with which clients update their copy of a table: one lists the rows that have changed
/// since a client last asked, the other returns a single row. `kind` is "task" or "activity".
void AddTableRoutes(LocalServer& server, const std::string& kind, const std::string& file,
                    const std::string& shippedFile) {
    const auto table = std::make_shared<LiveTable>(server.Options(), file, shippedFile);
    const std::string rowPath = "/tables/" + kind + "/";

    const auto sendChanges = [=, &server](const Request& request, Reply reply) {
        // The number of the last change that the client knows.
        const int64_t lastKnownChange = std::atoll(request.Query("record_id").c_str());
        Json list = Json::array();
        for (const auto& [id, row] : table->ReadRows()) {
            if (row.changeNumber <= lastKnownChange) continue;
            list.push_back({{kind + "_id", row.json.at("id")},
                            {kind + "_config_url", server.Url(rowPath + id + ".json")}});
        }
        Send(reply, {{"code", 0}, {"data", {{"max_record_id", table->LastChange()}, {"list", list}}}});
    };
    server.Route("GET", "/ostrel/api/v2/vr/client/" + kind + "/record/query", sendChanges);

    const auto sendRow = [table](const Request& request, Reply reply) {
        const std::string id = std::filesystem::path(request.path).stem();  // the path ends in "ID.json"
        const auto& rows = table->ReadRows();
        const auto found = rows.find(id);
        if (found == rows.end()) return reply.Status(404).Send("");
        Send(reply, {{"items", Json::array({found->second.json})}});
    };
    server.Route("GET", rowPath + "*", sendRow);
}

/// Adds the routes that describe items which the client's own table doesn't have.
void AddItems(LocalServer& server) {
    const auto items = std::make_shared<LiveFile>(server.Options(), "items.json");
    const auto sendFirst = [items](const Reply& reply, const std::function<bool(const Json&)>& isWanted) {
        for (const Json& item : items->Read()) {
            if (item.is_object() && isWanted(item)) return Send(reply, {{"code", 0}, {"data", item}});
        }
        Send(reply, {{"code", 404}, {"message", "no such item"}});
    };
    const std::string path = "/ostrel/api/v2/vr/client/client_svc/static_item/";
    server.Route("GET", path + "get", [sendFirst](const Request& request, Reply reply) {
        const std::string id = request.Query("id");
        sendFirst(reply, [&](const Json& item) { return IdOf(item) == id; });
    });
    server.Route("GET", path + "get_by_component_id", [sendFirst](const Request& request, Reply reply) {
        const std::string id = request.Query("id");
        sendFirst(reply, [&](const Json& item) { return item.value("component_id", "") == id; });
    });
}

/// Adds the routes that list digital collectibles: one for the first page, one for the others. All users own
/// the same collectibles.
void AddCollectibles(LocalServer& server) {
    const auto collectibles = std::make_shared<LiveFile>(server.Options(), "collectibles.json");
    // Pages are numbered from 1. There is always at least one, which may be empty.
    const auto sendPage = [collectibles](const Reply& reply, size_t page) {
        constexpr size_t PageSize = 10;
        const Json& items = collectibles->Read();
        const size_t lastPage = std::max<size_t>(1, (items.size() + PageSize - 1) / PageSize);
        page = std::clamp<size_t>(page, 1, lastPage);

        const size_t begin = (page - 1) * PageSize, end = std::min(page * PageSize, items.size());
        Json pageItems = Json::array();
        for (size_t i = begin; i < end; ++i) pageItems.push_back(items[i]);
        Send(reply,
             {{"message", "success"},
              {"data", {{"list", {{"current_page", page}, {"last_page", lastPage}, {"data", pageItems}}}}}});
    };
    server.Route("GET", "/api/assets/list", [=](const Request&, Reply reply) { sendPage(reply, 1); });
    server.Route("GET", "/api/assets/prop", [=](const Request& request, Reply reply) {
        sendPage(reply, std::strtoul(request.Query("page").c_str(), nullptr, 10));
    });
}

}  // namespace

/// Adds the routes with which running clients update their tables of tasks, activities, items and
/// collectibles.
void AddTables(LocalServer& server) {
    AddTableRoutes(server, "task", "tasks.json", "cfg/TaskConfig.json");
    AddTableRoutes(server, "activity", "activities.json", "cfg/TaskActivityConfig.json");
    AddItems(server);
    AddCollectibles(server);
}

}  // namespace outside
