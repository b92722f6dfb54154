#include "outside/server/File.h"
#include "outside/server/world/Venue.h"

#include <gtest/gtest.h>
#include <thread>

namespace outside::world {

/// Fixture with an empty theatre. It has two seats, number 8 and 9, and a starting position for visitors
/// without a seat. A test that creates a Venue adds the object that describes the theatre to clients.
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

    /// Adds a visitor, and returns the number of the visitor's seat, or NoSeat.
    uint32_t AddVisitor(uint64_t id) {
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

    static constexpr uint32_t NoSeat = 0;
    /// Variables of VenueObject().
    static constexpr const char *Films = "usr.media.uri", *HeadCounts = "npc.meeting.area_hot_msg",
                                *ShowBeginning = "npc.show.began";
    static constexpr const Space& House = SpaceWithScene("Theatre");
    std::filesystem::path folder;
    std::optional<Town> town;
};

TEST_F(TheatreTest, EachVisitorGetsAFreeSeatWhileThereAreAny) {
    // The theatre has two seats, with the numbers 8 and 9.
    EXPECT_EQ(AddVisitor(1), 8u);
    EXPECT_EQ(AddVisitor(2), 9u);

    // Now all seats are taken, so the next visitor begins at the starting position.
    EXPECT_EQ(AddVisitor(3), NoSeat);
    EXPECT_EQ(town->FindSpawnPoint(House).position, (Vector{0, 0, -9}));

    // The first visitor leaves, and that seat is free again.
    town->Remove(1);
    EXPECT_EQ(AddVisitor(4), 8u);
}

TEST_F(TheatreTest, SquareHasNoSeats) {
    EXPECT_EQ(town->FindSpawnPoint(SpaceWithScene("Plaza")).number, NoSeat);
}

TEST_F(TheatreTest, FilmsFileIsSentWithTheServersAddress) {
    WriteFile(folder / "screen.json", R"({"Single": {"original": {"2048*1024": "{server}/a.mp4"}}})");
    const LocalServer server({.answersFolder = folder});
    Venue venue(*town, server);

    venue.Update();

    EXPECT_EQ(VenueObject().texts[Films],
              R"({"Single":{"original":{"2048*1024":")" + server.Url("/a.mp4") + "\"}}}");
}

TEST_F(TheatreTest, HeadCountsFollowTheirFileUnlessItIsDamaged) {
    const auto writeCounts = [&](const char* text) { WriteFile(folder / "audience.json", text); };
    const LocalServer server({.answersFolder = folder});
    // 12 people are in stand 0, and 3 in stand 5.
    writeCounts(R"({"0": 12, "5": 3})");
    Venue venue(*town, server);
    venue.Update();
    const std::string& counts = VenueObject().texts[HeadCounts];
    EXPECT_EQ(counts, R"({"0":12,"5":3})");

    // The file is cut off, empty, or has a list.
    for (const char* damaged : {R"({"0": 1)", "", "[1, 2]"}) {
        writeCounts(damaged);
        venue.Update();
        EXPECT_EQ(counts, R"({"0":12,"5":3})") << "with the file: " << damaged;
    }

    writeCounts(R"({"0": 7})");
    venue.Update();
    EXPECT_EQ(counts, R"({"0":7})");
}

TEST_F(TheatreTest, GongBeginsAShowUnlessOneIsRunning) {
    const LocalServer server({.answersFolder = folder});
    Venue venue(*town, server);
    const std::string& beginning = VenueObject().texts[ShowBeginning];

    VenueObject().onCommand("#clap");
    EXPECT_EQ(beginning, "") << "only the gong may begin a show";
    VenueObject().onCommand("#gong");
    const std::string first = beginning;
    EXPECT_NE(first, "");

    // Another show would have a later time, which is in milliseconds.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    VenueObject().onCommand("#gong");
    venue.Update();
    EXPECT_EQ(beginning, first);
}

}  // namespace outside::world
