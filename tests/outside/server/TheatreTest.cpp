#include "outside/server/File.h"
#include "outside/server/world/Venue.h"

#include <gtest/gtest.h>
#include <thread>

namespace outside::world {

/// A theatre with two seats, and somebody who says how many people sit in the stands.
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
        Being guest;
        guest.id = id;
        guest.copy = House.Copy();
        guest.seat = town->FindPlace(House).number;
        town->Enter(guest);
        return guest.seat;
    }
    /// What the world says of the theatre.
    Being& Told() {
        for (auto& [id, being] : town->beings) {
            if (being.staticId == 201) return being;
        }
        throw std::runtime_error("there is no theatre");
    }

    static constexpr const Space& House = SpaceWith("Theatre");
    std::filesystem::path folder;
    std::optional<Town> town;
};

TEST_F(TheatreTest, EverybodyHasASeatOfTheirOwnUntilTheyLeave) {
    EXPECT_EQ(Arrive(1), 8u);
    EXPECT_EQ(Arrive(2), 9u);
    EXPECT_EQ(Arrive(3), 0u) << "all seats are taken";
    EXPECT_EQ(town->FindPlace(House).position, (Vector{0, 0, -9}));
    town->Leave(1);
    EXPECT_EQ(Arrive(4), 8u);
    EXPECT_EQ(town->FindPlace(SpaceWith("Plaza")).number, 0u) << "nobody sits on the square";
}

TEST_F(TheatreTest, StandsAndScreenFollowTheirFilesUnlessTheseAreDamaged) {
    const auto write = [&](const char* text) { WriteFile(folder / "audience.json", text); };
    write(R"({"0": 12, "5": 3})");
    WriteFile(folder / "screen.json", R"({"Single": {"original": {"2048*1024": "{server}/a.mp4"}}})");
    const LocalServer server({.answers = folder});
    Venue venue(*town, server);
    venue.Step();
    const std::string& counts = Told().texts["npc.meeting.area_hot_msg"];
    EXPECT_EQ(counts, R"({"0":12,"5":3})");
    EXPECT_EQ(Told().texts["usr.media.uri"],
              R"({"Single":{"original":{"2048*1024":")" + server.Url("/a.mp4") + "\"}}}");
    for (const char* damaged : {R"({"0": 1)", "", "[1, 2]"}) {
        write(damaged);
        venue.Step();
        EXPECT_EQ(counts, R"({"0":12,"5":3})") << damaged;
    }
    write(R"({"0": 7})");
    venue.Step();
    EXPECT_EQ(counts, R"({"0":7})");
}

TEST_F(TheatreTest, AGongBeginsAShowForAllUnlessOneRuns) {
    const LocalServer server({.answers = folder});
    Venue venue(*town, server);
    const std::string& began = Told().texts["npc.show.began"];
    Told().obey("#clap");
    EXPECT_EQ(began, "");
    Told().obey("#gong");
    const std::string first = began;
    EXPECT_NE(first, "");
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    Told().obey("#gong");
    venue.Step();
    EXPECT_EQ(began, first);
}

}  // namespace outside::world
