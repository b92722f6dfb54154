#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/world/Residents.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

namespace outside {

using nlohmann::json;

/// Content with a square on which two stand and the others walk.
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
    world::Residents residents(town, world::SpaceWith("Plaza"), 500);
    const auto places = [&] {
        std::map<std::string, world::Vector> all;
        for (const auto& [id, being] : town.beings) {
            if (being.role) all.emplace(being.role->name, being.position);
        }
        return all;
    };
    auto before = places();
    for (int i = 0; i < 4; ++i) residents.Step();
    auto after = places();
    EXPECT_EQ(town.roles.size(), 502u);
    EXPECT_NE(after["阿澈"], before["阿澈"]);
    // The same people, however many walk.
    EXPECT_EQ(after["若溪"], (world::Vector{1, 0, 2}));
    EXPECT_EQ(after["云舟"], (world::Vector{2, 0, 2}));

    std::set<std::string> names;
    for (const auto& [id, role] : town.roles) {
        EXPECT_FALSE(role.name.empty());
        names.insert(role.name);
    }
    // A crowd may have a few of one name.
    EXPECT_GT(names.size(), 450u);
    EXPECT_EQ(town.roles.begin()->second.staticId, 100u);
}

TEST_F(ResidentsTest, NobodyStopsOrWalksWhereSomebodyStands) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWith("Plaza"), 1);
    const uint64_t walker = town.roles.begin()->first;
    town.Enter({.id = town.NewId(), .position = {9, 0, 0}, .copy = world::SpaceWith("Plaza").Copy()});
    int stops[2] = {};
    for (int i = 0; i < 2000; ++i) {
        const world::Vector before = town.beings[walker].position;
        residents.Step();
        const world::Vector& after = town.beings[walker].position;
        if (after == before) ++stops[before[0] > 4];
        ASSERT_GT(std::hypot(after[0] - 9, after[2]), 0.5f);
    }
    EXPECT_GT(stops[0], 0);
    EXPECT_EQ(stops[1], 0);
}

/// Clients show each half second's way at one pace: whoever went less far would halt before the next.
TEST_F(ResidentsTest, WhoWalksOnDoesNotHaltAtCorners) {
    WriteFile(folder / "scenes/Plaza.places.json",
              R"({"places":[[0,0,0],[3.8,0,0],[3.8,0,4.3],[9,0,7]],"paths":[[0,1],[1,2],[2,0],[2,3]]})");
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWith("Plaza"), 1);
    const uint64_t walker = town.roles.begin()->first;
    float last = 1;
    for (int i = 0; i < 1000; ++i) {
        const world::Vector before = town.beings[walker].position;
        residents.Step();
        const world::Vector& after = town.beings[walker].position;
        const float way = std::hypot(after[0] - before[0], after[2] - before[2]);
        ASSERT_TRUE(last > 0.99f || way == 0 || last == 0) << "no rest after a short step";
        ASSERT_LT(way, 1.1f);
        last = way;
    }
}

TEST_F(ResidentsTest, WhoIsTalkedToStopsAndTurnsToTheUserForAWhile) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWith("Plaza"), 1);
    const uint64_t walker = town.roles.begin()->first, stands = town.answersCalls;
    const world::Role& user = town.AddRole("7", "me", 0);
    const world::Vector here{1, 0, 5};
    town.Enter({.id = user.id, .position = here, .copy = world::SpaceWith("Plaza").Copy()});
    const auto looksAtUser = [&](uint64_t id) {
        const world::Being& being = town.beings[id];
        const float way = std::atan2(here[0] - being.position[0], here[2] - being.position[2]) * 57.29578f;
        return std::abs(std::remainder(way - being.direction[1], 360.0f)) < 10;
    };
    for (const uint64_t id : {walker, stands}) {
        EXPECT_FALSE(looksAtUser(id));
        town.Address(user, id, 4);
        residents.Step();
        const world::Vector place = town.beings[id].position;
        for (int i = 0; i < 3; ++i) residents.Step();
        EXPECT_EQ(town.beings[id].position, place);
        EXPECT_TRUE(looksAtUser(id));
        for (int i = 0; i < 4; ++i) residents.Step();
        EXPECT_FALSE(looksAtUser(id));
    }

    // During a call, whatever is written, and whoever else comes.
    const world::Role& other = town.AddRole("8", "you", 0);
    town.Enter({.id = other.id, .position = {-9, 0, -3}, .copy = world::SpaceWith("Plaza").Copy()});
    town.Address(user, stands, 100);
    town.Address(user, stands);
    town.Address(other, stands);
    for (int i = 0; i < 40; ++i) {
        residents.Step();
        ASSERT_TRUE(looksAtUser(stands)) << i;
    }
    // Who calls from elsewhere doesn't see it.
    town.beings[user.id].position[0] = 100;
    town.Address(other, stands);
    const world::Vector before = town.beings[stands].direction;
    residents.Step();
    EXPECT_NE(town.beings[stands].direction, before);
}

TEST_F(ResidentsTest, EverybodyHasAPortraitAndUsersKeepTheirs) {
    const std::string path = "/ostrel/api/v2/vr/client/avatar/";
    ServerOptions options{.contentFolder = folder, .portraits = folder / "kept.json", .residents = 3};
    options.accounts->Set("7", "token");
    const auto portraitOf = [&](const LocalServer& server, const std::string& user) {
        const Got got = Fetch(server.Url(path + "query?use_default=True&user_id=" + user));
        return json::parse(got.body).at("data").at("avatar").get<std::string>();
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
    ServerOptions options{.contentFolder = folder, .portraits = folder / "kept.json", .residents = 0};
    options.accounts->Set("7", "token");
    const auto post = [](const LocalServer& server, const std::string& path, const std::string& body,
                         const std::string& token = "token") {
        const std::string cookie = "Cookie: vr-account-id=7;X-telvovr-auth-token=" + token;
        return Fetch(server.Url(path), {.headers = {cookie}, .body = body});
    };
    const std::string upload = "/ostrel/api/v2/vr/photo/upload", png = "\x89PNG\r\n\x1a\n";
    const auto shown = [&](const LocalServer& server) {
        const Got got = Fetch(server.Url(avatar + "query?user_id=7"));
        return Fetch(json::parse(got.body).at("data").at("avatar").get<std::string>()).body;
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
            // Others see the one before until this one is set.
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
