#include "outside/server/File.h"
#include "outside/server/world/Venue.h"

#include <gtest/gtest.h>
#include <thread>

namespace outside::world {

/// A theatre with two seats, and with the object that tells clients how many people are in the stands.
class TheatreTest : public testing::Test {
protected:
    TheatreTest() {
        std::string pattern = testing::TempDir() + "ostrel-theatre-XXXXXX";
        folder = mkdtemp(pattern.data());
        std::filesystem::create_directories(folder / "scenes");
        WriteFile(folder / "scenes/Theatre.places.json",
                  R"({"starts":[{"position":[0,0,-9],"turn":0}],
                      "seats":[{"position":[1,0,-20],"turn":3,"number":8},{"position":[2,0,-20],"turn":6,"number":9}]})");
        town.emplace(folder);
    }
    ~TheatreTest() override { std::filesystem::remove_all(folder); }

    uint32_t Arrive(uint64_t id) {
        Entity guest;
        guest.id = id;
        guest.copy = House.CopyId();
        guest.seat = town->FindSpawnPoint(House).number;
        town->Add(guest);
        return guest.seat;
    }
    /// Returns the object whose variables describe the theatre to clients.
    Entity& VenueObject() {
        for (auto& [id, being] : town->entities) {
            if (being.staticId == 201) return being;
        }
        throw std::runtime_error("there is no theatre");
    }

    static constexpr const Space& House = SpaceWithScene("Theatre");
    std::filesystem::path folder;
    std::optional<Town> town;
};

TEST_F(TheatreTest, EverybodyHasASeatOfTheirOwnUntilTheyLeave) {
    EXPECT_EQ(Arrive(1), 8u);
    EXPECT_EQ(Arrive(2), 9u);
    EXPECT_EQ(Arrive(3), 0u) << "all seats are taken";
    EXPECT_EQ(town->FindSpawnPoint(House).position, (Vector{0, 0, -9}));
    town->Remove(1);
    EXPECT_EQ(Arrive(4), 8u);
    EXPECT_EQ(town->FindSpawnPoint(SpaceWithScene("Plaza")).number, 0u) << "nobody sits on the square";
}

TEST_F(TheatreTest, StandsAndScreenFollowTheirFilesUnlessTheseAreDamaged) {
    const auto write = [&](const char* text) { WriteFile(folder / "audience.json", text); };
    write(R"({"0": 12, "5": 3})");
    WriteFile(folder / "screen.json", R"({"Single": {"original": {"2048*1024": "{server}/a.mp4"}}})");
    const LocalServer server({.answersFolder = folder});
    Venue venue(*town, server);
    venue.Update();
    const std::string& counts = VenueObject().texts["npc.meeting.area_hot_msg"];
    EXPECT_EQ(counts, R"({"0":12,"5":3})");
    EXPECT_EQ(VenueObject().texts["usr.media.uri"],
              R"({"Single":{"original":{"2048*1024":")" + server.Url("/a.mp4") + "\"}}}");
    for (const char* damaged : {R"({"0": 1)", "", "[1, 2]"}) {
        write(damaged);
        venue.Update();
        EXPECT_EQ(counts, R"({"0":12,"5":3})") << damaged;
    }
    write(R"({"0": 7})");
    venue.Update();
    EXPECT_EQ(counts, R"({"0":7})");
}

TEST_F(TheatreTest, AGongBeginsAShowForAllUnlessOneRuns) {
    const LocalServer server({.answersFolder = folder});
    Venue venue(*town, server);
    const std::string& began = VenueObject().texts["npc.show.began"];
    VenueObject().onCommand("#clap");
    EXPECT_EQ(began, "");
    VenueObject().onCommand("#gong");
    const std::string first = began;
    EXPECT_NE(first, "");
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    VenueObject().onCommand("#gong");
    venue.Update();
    EXPECT_EQ(began, first);
}

}  // namespace outside::world
