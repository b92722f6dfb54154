#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/world/Residents.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

namespace outside {

using nlohmann::json;

/// Fixture with a temporary content folder, which describes a town square. Two residents (characters that the
/// server controls) stand on this square, and the others walk.
class ResidentsTest : public testing::Test {
protected:
    ResidentsTest() {
        std::string pattern = testing::TempDir() + "ostrel-square-XXXXXX";
        folder = mkdtemp(pattern.data());
        std::filesystem::create_directories(folder / "scenes");
        std::filesystem::create_directories(folder / "portraits");
        WriteFile(folder / "scenes/Plaza.places.json",
                  R"({"starts":[],"places":[[0,0,0],[9,0,0]],"paths":[[0,1]],
            "standing":[{"position":[1,0,2],"turn":100,"woman":true},{"position":[2,0,2],"turn":250,"woman":false}]})");
        WriteFile(folder / "portraits/woman_0.png", "a picture");
    }
    ~ResidentsTest() override { std::filesystem::remove_all(folder); }

    std::filesystem::path folder;
};

TEST_F(ResidentsTest, SomeStandTogetherAndAllHaveNames) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), 500);
    const auto places = [&] {
        std::map<std::string, world::Vector> all;
        for (const auto& [id, being] : town.entities) {
            if (being.role) all.emplace(being.role->name, being.position);
        }
        return all;
    };
    auto before = places();
    for (int i = 0; i < 4; ++i) residents.Update();
    auto after = places();
    EXPECT_EQ(town.roles.size(), 502u);
    EXPECT_NE(after["阿澈"], before["阿澈"]);
    // The same two residents always stand, no matter how many others walk.
    EXPECT_EQ(after["若溪"], (world::Vector{1, 0, 2}));
    EXPECT_EQ(after["云舟"], (world::Vector{2, 0, 2}));

    std::set<std::string> names;
    for (const auto& [id, role] : town.roles) {
        EXPECT_FALSE(role.name.empty());
        names.insert(role.name);
    }
    // In a crowd, some people may have the same name.
    EXPECT_GT(names.size(), 450u);
    EXPECT_EQ(town.roles.begin()->second.staticId, 100u);
}

TEST_F(ResidentsTest, NobodyStopsOrWalksWhereSomebodyStands) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), 1);
    const uint64_t walker = town.roles.begin()->first;
    town.Add({.id = town.NewId(), .position = {9, 0, 0}, .copy = world::SpaceWithScene("Plaza").CopyId()});
    int stops[2] = {};
    for (int i = 0; i < 2000; ++i) {
        const world::Vector before = town.entities[walker].position;
        residents.Update();
        const world::Vector& after = town.entities[walker].position;
        if (after == before) ++stops[before[0] > 4];
        ASSERT_GT(std::hypot(after[0] - 9, after[2]), 0.5f);
    }
    EXPECT_GT(stops[0], 0);
    EXPECT_EQ(stops[1], 0);
}

/// Twice a second, clients get a resident's next position and move the resident there at a constant speed. So
/// no step may be shorter than usual, or the resident would stop for a moment.
TEST_F(ResidentsTest, WhoWalksOnDoesNotHaltAtCorners) {
    WriteFile(folder / "scenes/Plaza.places.json",
              R"({"places":[[0,0,0],[3.8,0,0],[3.8,0,4.3],[9,0,7]],"paths":[[0,1],[1,2],[2,0],[2,3]]})");
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), 1);
    const uint64_t walker = town.roles.begin()->first;
    float last = 1;
    for (int i = 0; i < 1000; ++i) {
        const world::Vector before = town.entities[walker].position;
        residents.Update();
        const world::Vector& after = town.entities[walker].position;
        const float way = std::hypot(after[0] - before[0], after[2] - before[2]);
        ASSERT_TRUE(last > 0.99f || way == 0 || last == 0) << "no rest after a short step";
        ASSERT_LT(way, 1.1f);
        last = way;
    }
}

TEST_F(ResidentsTest, WhoIsTalkedToStopsAndTurnsToTheUserForAWhile) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), 1);
    const uint64_t walker = town.roles.begin()->first, stands = town.callableResident;
    const world::Role& user = town.AddRole("7", "me", 0);
    const world::Vector here{1, 0, 5};
    town.Add({.id = user.id, .position = here, .copy = world::SpaceWithScene("Plaza").CopyId()});
    const auto looksAtUser = [&](uint64_t id) {
        const world::Entity& entity = town.entities[id];
        const float way = std::atan2(here[0] - entity.position[0], here[2] - entity.position[2]) * 57.29578f;
        return std::abs(std::remainder(way - entity.direction[1], 360.0f)) < 10;
    };
    for (const uint64_t id : {walker, stands}) {
        EXPECT_FALSE(looksAtUser(id));
        town.StartTalk(user, id, 4);
        residents.Update();
        const world::Vector place = town.entities[id].position;
        for (int i = 0; i < 3; ++i) residents.Update();
        EXPECT_EQ(town.entities[id].position, place);
        EXPECT_TRUE(looksAtUser(id));
        for (int i = 0; i < 4; ++i) residents.Update();
        EXPECT_FALSE(looksAtUser(id));
    }

    // During a call, the resident keeps looking at the caller, even if other users write or come near.
    const world::Role& other = town.AddRole("8", "you", 0);
    town.Add({.id = other.id, .position = {-9, 0, -3}, .copy = world::SpaceWithScene("Plaza").CopyId()});
    town.StartTalk(user, stands, 100);
    town.StartTalk(user, stands);
    town.StartTalk(other, stands);
    for (int i = 0; i < 40; ++i) {
        residents.Update();
        ASSERT_TRUE(looksAtUser(stands)) << i;
    }
    // If the caller goes far away, the resident turns to `other`, who writes next.
    town.entities[user.id].position[0] = 100;
    town.StartTalk(other, stands);
    const world::Vector before = town.entities[stands].direction;
    residents.Update();
    EXPECT_NE(town.entities[stands].direction, before);
}

TEST_F(ResidentsTest, EverybodyHasAPortraitAndUsersKeepTheirs) {
    const std::string path = "/ostrel/api/v2/vr/client/avatar/";
    ServerOptions options{.contentFolder = folder, .portraitsFile = folder / "kept.json", .residents = 3};
    options.accounts->Set("7", "token");
    const auto portraitOf = [&](const LocalServer& server, const std::string& user) {
        const Response response = Fetch(server.Url(path + "query?use_default=True&user_id=" + user));
        return json::parse(response.body).at("data").at("avatar").get<std::string>();
    };
    {
        LocalServer server(options);
        AddRoutes(server);
        server.Start();
        EXPECT_EQ(portraitOf(server, "100001"), R"({"LocalPath":"head_1"})");
        const std::string portrait = portraitOf(server, "100002");
        EXPECT_EQ(Fetch(portrait).body, "a picture");
        last_write_time(folder / "portraits/woman_0.png",
                        std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
        EXPECT_NE(portraitOf(server, "100002"), portrait) << "clients keep that one for ever";
        EXPECT_EQ(portraitOf(server, "7"), "");
        const auto set = [&](const std::string& token, const std::string& body) {
            const std::string cookie = "Cookie: vr-account-id=7;X-telvovr-auth-token=" + token;
            return Fetch(server.Url(path + "set"), {.headers = {cookie}, .body = body}).status;
        };
        EXPECT_EQ(set("guess", R"({"avatar":"http://other"})"), 401);
        EXPECT_EQ(set("token", R"({"avatar":7})"), 400);
        EXPECT_EQ(set("token", R"({"avatar":"http://me"})"), 200);
        EXPECT_EQ(portraitOf(server, "7"), "http://me");
    }
    LocalServer server(options);
    AddRoutes(server);
    server.Start();
    EXPECT_EQ(portraitOf(server, "7"), "http://me");
}

TEST_F(ResidentsTest, APictureThatAUserSendsOutlivesTheServersPort) {
    const std::string avatar = "/ostrel/api/v2/vr/client/avatar/";
    ServerOptions options{.contentFolder = folder, .portraitsFile = folder / "kept.json", .residents = 0};
    options.accounts->Set("7", "token");
    const auto post = [](const LocalServer& server, const std::string& path, const std::string& body,
                         const std::string& token = "token") {
        const std::string cookie = "Cookie: vr-account-id=7;X-telvovr-auth-token=" + token;
        return Fetch(server.Url(path), {.headers = {cookie}, .body = body});
    };
    const std::string upload = "/ostrel/api/v2/vr/photo/upload", png = "\x89PNG\r\n\x1a\n";
    const auto shown = [&](const LocalServer& server) {
        const Response response = Fetch(server.Url(avatar + "query?user_id=7"));
        return Fetch(json::parse(response.body).at("data").at("avatar").get<std::string>()).body;
    };
    {
        LocalServer server(options);
        AddRoutes(server);
        server.Start();
        EXPECT_EQ(post(server, upload, png, "guess").status, 401);
        EXPECT_EQ(post(server, upload, "<svg/>").status, 400);
        EXPECT_EQ(post(server, upload, png + std::string(256 << 10, ' ')).status, 400);
        std::vector<std::string> pictures;
        for (const char* look : {"one", "two", "three"}) {
            const json answer = json::parse(post(server, upload, png + look).body);
            pictures.push_back(answer.at("data").at("thumb_img_url"));
            // Other users see the previous portrait until the new one has been set.
            if (pictures.size() > 1) {
                EXPECT_EQ(Fetch(pictures[pictures.size() - 2]).status, 200);
            }
            post(server, avatar + "set", json{{"avatar", pictures.back() + "#" + look}}.dump());
            EXPECT_EQ(shown(server), png + look);
        }
        EXPECT_EQ(Fetch(pictures[0]).status, 404);
    }
    LocalServer server(options);
    AddRoutes(server);
    server.Start();
    EXPECT_EQ(shown(server), png + "three");
}

}  // namespace outside
