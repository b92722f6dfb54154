#include "outside/server/File.h"
#include "outside/server/LocalServer.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

namespace {

using namespace outside;
using nlohmann::json;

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
    json Get(const std::string& url) {
        return json::parse(Fetch(url.find("://") == url.npos ? server.Url(url) : url).body);
    }
    json Changes(int64_t after) {
        return Get("/ostrel/api/v2/vr/client/task/record/query?record_id=" + std::to_string(after))
            .at("data");
    }

    const std::filesystem::path folder = [] {
        std::string pattern = testing::TempDir() + "ostrel-tables-XXXXXX";
        return std::filesystem::path(mkdtemp(pattern.data()));
    }();
    LocalServer server{{.contentFolder = folder, .answersFolder = folder}};
};

TEST_F(TablesTest, AnEditedRowIsAChangeForThoseWhoHaveNotSeenIt) {
    EXPECT_EQ(Changes(0).at("list"), json::array());
    Write("tasks.json", R"([{"id":1,"task_name":"a"},{"id":2,"task_name":"new"}])");
    const json changes = Changes(0);
    ASSERT_EQ(changes.at("list").size(), 1u);
    EXPECT_EQ(changes["list"][0]["task_id"], 2);
    EXPECT_EQ(Get(changes["list"][0]["task_config_url"]),
              json::parse(R"({"items":[{"id":2,"task_name":"new"}]})"));

    const int64_t seen = changes["max_record_id"];
    EXPECT_EQ(Changes(seen).at("list"), json::array());
    Write("tasks.json", "[{");
    EXPECT_EQ(Changes(seen).at("list"), json::array());
    Write("tasks.json", R"([{"id":3,"task_name":"c"}])");
    EXPECT_EQ(Changes(seen)["list"][0]["task_id"], 3);
    EXPECT_EQ(Changes(0)["list"].size(), 2u);
}

TEST_F(TablesTest, ItemsAndCollectiblesComeFromTheirFiles) {
    const std::string item = "/ostrel/api/v2/vr/client/client_svc/static_item/get";
    EXPECT_NE(Get(item + "?id=7")["code"], 0);
    Write("items.json", R"([{"id":7,"ItemName":"x","component_id":"c"}])");
    EXPECT_EQ(Get(item + "?id=7&business_id=b")["data"]["ItemName"], "x");
    EXPECT_EQ(Get(item + "_by_component_id?id=c")["data"]["id"], 7);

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

TEST_F(TablesTest, WhatIsBeingWrittenTakesNothingFromASpace) {
    std::filesystem::create_directories(folder / "scenes");
    Write("scenes/10101.json", R"({"components":["{server}"]})");
    const json there = {{"components", json::array({server.Url("")})}};
    EXPECT_EQ(Get("/scenes/10101.json"), there);
    Write("scenes/10101.json", R"({"components":[)");
    EXPECT_EQ(Get("/scenes/10101.json"), there);

    Write("components.json", R"([{"id":"a"},{"id":"a","version":1.1},{"id":"b","version":"1.0.0"}])");
    const json known = Get("/ostrel/api/v2/vr/client/component/query?ids=a,b")["data"]["list"];
    ASSERT_EQ(known.size(), 1u);
    EXPECT_EQ(known[0]["id"], "b");
}

}  // namespace
