#include "outside/server/File.h"
#include "outside/server/world/Audience.h"

#include <gtest/gtest.h>

namespace outside::world {

/// A theatre with two seats, and somebody who says how many people sit in the stands.
class TheatreTest : public testing::Test {
protected:
    TheatreTest() {
        std::string pattern = testing::TempDir() + "ostrel-theatre-XXXXXX";
        folder = mkdtemp(pattern.data());
        std::filesystem::create_directories(folder / "scenes");
        WriteFile(folder / "scenes/theatre.places.json",
                  R"({"starts":[{"position":[0,0,-9],"turn":0}],
                      "seats":[{"position":[1,0,-20],"turn":3,"number":8},{"position":[2,0,-20],"turn":6,"number":9}]})");
        town.emplace(folder);
    }
    ~TheatreTest() override { std::filesystem::remove_all(folder); }

    uint32_t Arrive(uint64_t id) {
        Being guest;
        guest.id = id;
        guest.copy = Town::Theatre.copy;
        guest.seat = town->FindPlace(Town::Theatre).number;
        town->Enter(guest);
        return guest.seat;
    }
    /// What the world says of the audience.
    std::string HeadCounts() const {
        for (const auto& [id, being] : town->beings) {
            const auto counts = being.texts.find("npc.meeting.area_hot_msg");
            if (counts != being.texts.end()) return counts->second;
        }
        return "nothing";
    }

    std::filesystem::path folder;
    std::optional<Town> town;
};

TEST_F(TheatreTest, EverybodyHasASeatOfTheirOwnUntilTheyLeave) {
    EXPECT_EQ(Arrive(1), 8u);
    EXPECT_EQ(Arrive(2), 9u);
    EXPECT_EQ(Arrive(3), 0u) << "all seats are taken";
    EXPECT_EQ(town->FindPlace(Town::Theatre).position, (Vector{0, 0, -9}));
    town->Leave(1);
    EXPECT_EQ(Arrive(4), 8u);
    EXPECT_EQ(town->FindPlace(Town::Spaces[0]).number, 0u) << "nobody sits on the square";
}

TEST_F(TheatreTest, HeadCountsFollowTheirFileUnlessItIsDamaged) {
    const auto write = [&](const char* text) { WriteFile(folder / "audience.json", text); };
    write(R"({"0": 12, "5": 3})");
    Audience audience(*town, {.answers = folder});
    EXPECT_EQ(HeadCounts(), R"({"0":12,"5":3})");
    for (const char* damaged : {R"({"0": 1)", "", "[1, 2]"}) {
        write(damaged);
        audience.Step();
        EXPECT_EQ(HeadCounts(), R"({"0":12,"5":3})") << damaged;
    }
    write(R"({"0": 7})");
    audience.Step();
    EXPECT_EQ(HeadCounts(), R"({"0":7})");
}

}  // namespace outside::world
