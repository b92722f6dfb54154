#include "outside/server/File.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

namespace {

using namespace outside;
using nlohmann::json;

/// Fixture with a server and the table of tasks, which has the rows 1 and 2. The clients are shipped with the
/// same rows (TaskConfig.json). The server reads the folder's files again when they are edited.
class TablesTest : public testing::Test {
protected:
    TablesTest() {
        std::filesystem::create_directories(folder / "assets/cfg");
        Write("assets/cfg/TaskConfig.json", R"([{"id":1,"task_name":"a"},{"id":2,"task_name":"b"}])");
        Write("tasks.json", R"([{"id":2,"task_name":"b"},{"id":1,"task_name":"a"}])");
        AddRoutes(server);
        server.Start();
    }
    ~TablesTest() override { std::filesystem::remove_all(folder); }

    void Write(const std::string& name, const std::string& text) { WriteFile(folder / name, text); }
    /// Fetches JSON from a path of the server, or from a whole address.
    json Get(const std::string& url) {
        return json::parse(Fetch(url.find("://") == url.npos ? server.Url(url) : url).body);
    }
    /// Returns the tasks that have changed since the change with this number, and the number of the last
    /// change.
    json ChangesSince(int64_t lastSeen) {
        return Get("/ostrel/api/v2/vr/client/task/record/query?record_id=" + std::to_string(lastSeen))
            .at("data");
    }

    /// Number of the last change for a client that has only the rows with which it was shipped.
    static constexpr int64_t AsShipped = 0;
    const std::filesystem::path folder = [] {
        std::string pattern = testing::TempDir() + "ostrel-tables-XXXXXX";
        return std::filesystem::path(mkdtemp(pattern.data()));
    }();
    LocalServer server{{.contentFolder = folder, .answersFolder = folder}};
};

TEST_F(TablesTest, EditedRowIsListedUntilTheClientHasSeenIt) {
    EXPECT_EQ(ChangesSince(AsShipped).at("list"), json::array());

    Write("tasks.json", R"([{"id":1,"task_name":"a"},{"id":2,"task_name":"edited"}])");
    const json changes = ChangesSince(AsShipped);
    ASSERT_EQ(changes.at("list").size(), 1u);
    EXPECT_EQ(changes["list"][0]["task_id"], 2);
    EXPECT_EQ(Get(changes["list"][0]["task_config_url"]),
              json::parse(R"({"items":[{"id":2,"task_name":"edited"}]})"));

    const int64_t lastSeen = changes["max_record_id"];
    EXPECT_EQ(ChangesSince(lastSeen).at("list"), json::array());
}

TEST_F(TablesTest, DamagedTableChangesNothingUntilItIsRepaired) {
    Write("tasks.json", R"([{"id":1,"task_name":"a"},{"id":2,"task_name":"edited"}])");
    const int64_t lastSeen = ChangesSince(AsShipped)["max_record_id"];

    Write("tasks.json", "[{");
    EXPECT_EQ(ChangesSince(lastSeen).at("list"), json::array());

    // The repaired table has a new row. Clients that haven't seen the edited row 2 get both.
    Write("tasks.json", R"([{"id":3,"task_name":"new"}])");
    EXPECT_EQ(ChangesSince(lastSeen)["list"][0]["task_id"], 3);
    EXPECT_EQ(ChangesSince(AsShipped)["list"].size(), 2u);
}

TEST_F(TablesTest, ItemIsFoundByItsIdOrItsComponent) {
    const std::string path = "/ostrel/api/v2/vr/client/client_svc/static_item/get";
    EXPECT_NE(Get(path + "?id=7")["code"], 0) << "there must be no items yet";

    Write("items.json", R"([{"id":7,"ItemName":"lamp","component_id":"light"}])");
    EXPECT_EQ(Get(path + "?id=7")["data"]["ItemName"], "lamp");
    EXPECT_EQ(Get(path + "_by_component_id?id=light")["data"]["id"], 7);
}

TEST_F(TablesTest, CollectiblesComeInPagesOfTen) {
    // Clients get the first page from /api/assets/list, and all others from /api/assets/prop.
    json all;
    for (int i = 0; i < 11; ++i) all.push_back({{"goods_name", i}});
    Write("collectibles.json", all.dump());

    json page = Get("/api/assets/list")["data"]["list"];
    EXPECT_EQ(page["current_page"], 1);
    EXPECT_EQ(page["last_page"], 2);
    EXPECT_EQ(page["data"].size(), 10u);

    page = Get("/api/assets/prop?page=2")["data"]["list"];
    EXPECT_EQ(page["current_page"], 2);
    EXPECT_EQ(page["data"], json::parse(R"([{"goods_name":10}])"));
}

TEST_F(TablesTest, HalfWrittenSceneKeepsItsLastVersion) {
    std::filesystem::create_directories(folder / "scenes");
    Write("scenes/10101.json", R"({"components":["{server}"]})");
    const json complete = {{"components", json::array({server.Url("")})}};
    EXPECT_EQ(Get("/scenes/10101.json"), complete);

    Write("scenes/10101.json", R"({"components":[)");
    EXPECT_EQ(Get("/scenes/10101.json"), complete);
}

TEST_F(TablesTest, ComponentWithoutAValidVersionIsSkipped) {
    // The lamp has no version, or a number in place of a text.
    Write("components.json",
          R"([{"id":"lamp"},{"id":"lamp","version":1.1},{"id":"chair","version":"1.0.0"}])");
    const json found = Get("/ostrel/api/v2/vr/client/component/query?ids=lamp,chair")["data"]["list"];
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0]["id"], "chair");
}

}  // namespace
