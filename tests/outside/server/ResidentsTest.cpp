#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/world/Residents.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

namespace outside {

using nlohmann::json;

/// Fixture with a temporary content folder, which describes a town square. Two residents (characters that the
/// server controls) stand on this square, 若溪 at 1, 0, 2 and 云舟 at 2, 0, 2. The others walk between the
/// waypoints 0, 0, 0 and 9, 0, 0. Of the residents' portraits, only the first woman's exists.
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

TEST_F(ResidentsTest, TwoResidentsStandWhileTheOthersWalk) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), /*walking=*/500);
    const auto positionOf = [&](const std::string& name) {
        for (const auto& [id, being] : town.entities) {
            if (being.role && being.role->name == name) return being.position;
        }
        throw std::invalid_argument(name);
    };

    const world::Vector start = positionOf("阿澈");
    for (int i = 0; i < 4; ++i) residents.Update();

    EXPECT_NE(positionOf("阿澈"), start);
    // It's always these two who stand, no matter how many others walk.
    EXPECT_EQ(positionOf("若溪"), (world::Vector{1, 0, 2}));
    EXPECT_EQ(positionOf("云舟"), (world::Vector{2, 0, 2}));
}

TEST_F(ResidentsTest, NearlyAllResidentsOfACrowdHaveDifferentNames) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), /*walking=*/500);

    // Besides the 500 who walk, two stand.
    EXPECT_EQ(town.roles.size(), 502u);
    std::set<std::string> names;
    for (const auto& [id, role] : town.roles) {
        EXPECT_FALSE(role.name.empty());
        names.insert(role.name);
    }
    EXPECT_GT(names.size(), 450u);

    constexpr uint64_t Man = 100;
    EXPECT_EQ(town.roles.begin()->second.staticId, Man) << "the first resident, 阿澈, must be a man";
}

TEST_F(ResidentsTest, WalkerStopsOnlyAtFreeWaypoints) {
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), /*walking=*/1);
    const uint64_t walker = town.roles.begin()->first;
    // The walker goes to and fro between x = 0 and x = 9. Somebody stands at x = 9.
    town.Add({.id = town.NewId(), .position = {9, 0, 0}, .copy = world::SpaceWithScene("Plaza").CopyId()});

    int stopsAtFreeWaypoint = 0, stopsAtOccupiedWaypoint = 0;
    for (int i = 0; i < 2000; ++i) {
        const world::Vector before = town.entities[walker].position;
        residents.Update();
        const world::Vector& after = town.entities[walker].position;
        if (after == before) ++(before[0] > 4 ? stopsAtOccupiedWaypoint : stopsAtFreeWaypoint);
        ASSERT_GT(std::hypot(after[0] - 9, after[2]), 0.5f)
            << "the walker must not walk through the other one";
    }

    EXPECT_GT(stopsAtFreeWaypoint, 0);
    EXPECT_EQ(stopsAtOccupiedWaypoint, 0);
}

/// Clients show each step at the walker's speed, so the walker pauses after a short one.
TEST_F(ResidentsTest, OnlyTheLastStepBeforeARestIsShort) {
    // Three waypoints form a triangle, so there are corners. The fourth is a dead end.
    WriteFile(folder / "scenes/Plaza.places.json",
              R"({"places":[[0,0,0],[3.8,0,0],[3.8,0,4.3],[9,0,7]],"paths":[[0,1],[1,2],[2,0],[2,3]]})");
    world::Town town(folder);
    world::Residents residents(town, world::SpaceWithScene("Plaza"), /*walking=*/1);
    const uint64_t walker = town.roles.begin()->first;

    constexpr float UsualStep = 1;
    float lastStep = UsualStep;
    for (int i = 0; i < 1000; ++i) {
        const world::Vector before = town.entities[walker].position;
        residents.Update();
        const world::Vector& after = town.entities[walker].position;
        const float step = std::hypot(after[0] - before[0], after[2] - before[2]);
        ASSERT_LT(step, UsualStep + 0.1f);
        const bool wasShort = lastStep > 0 && lastStep <= UsualStep - 0.01f;
        ASSERT_TRUE(!wasShort || step == 0) << "the walker must rest after a short step";
        lastStep = step;
    }
}

/// Fixture with one walker, the standing resident 若溪, and a user who is near both.
class ResidentTalkTest : public ResidentsTest {
protected:
    ResidentTalkTest() { AddUser(user, {1, 0, 5}); }

    void AddUser(const world::Role& role, const world::Vector& position) {
        town.Add({.id = role.id, .position = position, .copy = world::SpaceWithScene("Plaza").CopyId()});
    }
    void Update(int steps) {
        while (steps-- > 0) residents.Update();
    }
    /// Returns whether a resident looks in the user's direction, with a tolerance of 10 degrees.
    bool LooksAtUser(uint64_t resident) {
        const world::Entity &entity = town.entities[resident], &there = town.entities[user.id];
        const float x = there.position[0] - entity.position[0], z = there.position[2] - entity.position[2];
        const float degrees = std::atan2(x, z) * 57.29578f;
        return std::abs(std::remainder(degrees - entity.direction[1], 360.0f)) < 10;
    }

    world::Town town{folder};
    world::Residents residents{town, world::SpaceWithScene("Plaza"), /*walking=*/1};
    const uint64_t walker = town.roles.begin()->first, standing = town.callableResident;
    const world::Role& user = town.AddRole("7", "me", 0);
};

TEST_F(ResidentTalkTest, ResidentStopsAndLooksAtTheUserDuringATalk) {
    for (const uint64_t resident : {walker, standing}) {
        SCOPED_TRACE(resident == walker ? "walker" : "standing resident");
        EXPECT_FALSE(LooksAtUser(resident));

        constexpr int TalkSteps = 4;
        town.StartTalk(user, resident, TalkSteps);
        Update(1);
        const world::Vector position = town.entities[resident].position;
        Update(TalkSteps - 1);
        EXPECT_EQ(town.entities[resident].position, position);
        EXPECT_TRUE(LooksAtUser(resident));

        // The talk is over.
        Update(4);
        EXPECT_FALSE(LooksAtUser(resident));
    }
}

TEST_F(ResidentTalkTest, ResidentLooksAtTheCallerUntilTheCallerIsFarAway) {
    const world::Role& writer = town.AddRole("8", "you", 0);
    AddUser(writer, {-9, 0, -3});

    // The user calls the resident for 100 steps. Meanwhile, both users write, which counts as a talk of 30
    // steps.
    town.StartTalk(user, standing, /*steps=*/100);
    town.StartTalk(user, standing);
    town.StartTalk(writer, standing);
    for (int i = 0; i < 40; ++i) {
        Update(1);
        ASSERT_TRUE(LooksAtUser(standing)) << "in step " << i;
    }

    // The caller goes far away, so the resident turns to the other user, who writes again.
    town.entities[user.id].position[0] = 100;
    town.StartTalk(writer, standing);
    const world::Vector before = town.entities[standing].direction;
    Update(1);
    EXPECT_NE(town.entities[standing].direction, before);
}

/// Fixture with a server that has three residents, and the user 7, who is signed in and has no portrait yet.
class PortraitTest : public ResidentsTest {
protected:
    PortraitTest() {
        options.accounts->Set("7", "token");
        Restart();
    }

    /// Starts a server with the same files as the last one. It has another port.
    void Restart() {
        server.reset();
        server.emplace(options);
        AddRoutes(*server);
        server->Start();
    }
    /// Returns a user's or a resident's portrait, as the client gets it.
    std::string PortraitOf(const std::string& id) {
        const Response response = Fetch(server->Url(Path + "query?user_id=" + id + "&use_default=True"));
        return json::parse(response.body).at("data").at("avatar").get<std::string>();
    }
    /// Sends a request from user 7.
    Response Post(const std::string& path, const std::string& body, const std::string& token = "token") {
        const std::string cookie = "Cookie: vr-account-id=7;X-telvovr-auth-token=" + token;
        return Fetch(server->Url(path), {.headers = {cookie}, .body = body});
    }

    const std::string Path = "/ostrel/api/v2/vr/client/avatar/",
                      UploadPath = "/ostrel/api/v2/vr/photo/upload";
    /// The first bytes of each PNG file. The server checks no others.
    const std::string PngHeader = "\x89PNG\r\n\x1a\n";
    ServerOptions options{.contentFolder = folder, .portraitsFile = folder / "kept.json", .residents = 3};
    std::optional<LocalServer> server;
};

TEST_F(PortraitTest, ResidentHasAPictureOrElseAnIcon) {
    const std::string firstMan = "100001", firstWoman = "100002";
    EXPECT_EQ(PortraitOf(firstMan), R"({"LocalPath":"head_1"})");
    const std::string address = PortraitOf(firstWoman);
    EXPECT_EQ(Fetch(address).body, "a picture");

    // Clients keep a picture for ever, so an edited one needs another address.
    last_write_time(folder / "portraits/woman_0.png",
                    std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_NE(PortraitOf(firstWoman), address);
}

TEST_F(PortraitTest, UserSetsAPortraitThatSurvivesARestart) {
    EXPECT_EQ(Post(Path + "set", R"({"avatar":"http://other"})", /*token=*/"guess").status, 401);
    EXPECT_EQ(Post(Path + "set", R"({"avatar":7})").status, 400);
    EXPECT_EQ(PortraitOf("7"), "") << "there must be no portrait yet";

    EXPECT_EQ(Post(Path + "set", R"({"avatar":"http://me"})").status, 200);
    EXPECT_EQ(PortraitOf("7"), "http://me");
    Restart();
    EXPECT_EQ(PortraitOf("7"), "http://me");
}

TEST_F(PortraitTest, UploadedPortraitReplacesTheLastOneAndSurvivesARestart) {
    const auto shownPicture = [&] { return Fetch(PortraitOf("7")).body; };
    // The token is wrong, the picture is no PNG, or it's larger than 256 kB.
    EXPECT_EQ(Post(UploadPath, PngHeader, /*token=*/"guess").status, 401);
    EXPECT_EQ(Post(UploadPath, "<svg/>").status, 400);
    EXPECT_EQ(Post(UploadPath, PngHeader + std::string(256 << 10, ' ')).status, 400);

    std::vector<std::string> addresses;
    for (const char* look : {"one", "two", "three"}) {
        const json answer = json::parse(Post(UploadPath, PngHeader + look).body);
        if (!addresses.empty()) {
            EXPECT_EQ(Fetch(addresses.back()).status, 200) << "the last picture must still be shown";
        }
        addresses.push_back(answer.at("data").at("thumb_img_url"));
        // The client appends a code for the user's look to the address.
        Post(Path + "set", json{{"avatar", addresses.back() + "#" + look}}.dump());
        EXPECT_EQ(shownPicture(), PngHeader + look);
    }
    EXPECT_EQ(Fetch(addresses[0]).status, 404) << "the first picture must be deleted";

    Restart();
    EXPECT_EQ(shownPicture(), PngHeader + "three");
}

}  // namespace outside
