#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>
#include <set>

#include "client/venue/seats/CodeBook.h"
#include "client/venue/seats/CustomSeats.h"
#include "client/venue/seats/HeadCounts.h"
#include "client/venue/seats/HeatMapProcessor.h"
#include "client/venue/seats/RegionMapProcessor.h"
#include "engine/base/Log.h"

using testing::ElementsAre;

namespace {

/// How many people of a stand are in each HumanState.
struct Audience {
    int away = 0, coming = 0, sitting = 0, clapping = 0, leaving = 0;

    bool operator==(const Audience&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Audience& a) {
        return out << a.away << " away, " << a.coming << " coming, " << a.sitting << " sitting, "
                   << a.clapping << " clapping, " << a.leaving << " leaving";
    }
};

/// Each test starts with an empty stand. It has two regions, with ten and five seats.
struct Stand : testing::Test {
    Stand() {
        std::vector<stSeat> seats(15);
        for (size_t i = 0; i < seats.size(); ++i) {
            seats[i].rid = i % 3 == 2 ? 1 : 0;
            seats[i].pos = {static_cast<float>(i), 0, 0};
            seats[i].posEn = {0, 0, -1};
            seats[i].posEx = {0, 0, 1};
        }
        stand.SetSeats(seats);
        for (const int32_t seat : stand.ShuffledSeats()) {
            people.emplace_back().seatId = seat;
            poses.emplace_back();
        }
    }

    /// Lets everybody choose their next state. In the first update, newcomers sit at once.
    Audience UpdatePeople(bool isFirstUpdate = false) {
        for (size_t i = 0; i < people.size(); ++i) stand.updateAction(people[i], poses[i], isFirstUpdate);
        const auto count = [&](HumanState state) {
            return static_cast<int>(std::ranges::count(people, state, &animatorStatus::curState));
        };
        return {.away = count(HumanState::Empty),
                .coming = count(HumanState::Enter),
                .sitting = count(HumanState::Sitting),
                .clapping = count(HumanState::Applaud),
                .leaving = count(HumanState::GoOut)};
    }
    /// Sets how many people each of the two regions should have, and how many of them should clap.
    void SetHeadCounts(std::vector<int32_t> headCounts, std::vector<int32_t> clapping = {0, 0}) {
        stand.receiveHeatmap(headCounts, clapping);
    }

    static constexpr bool FirstUpdate = true;
    RegionMapProcessor::RegionMapProcessor stand;
    std::vector<animatorStatus> people;
    std::vector<PositionInfo> poses;
};

}  // namespace

TEST_F(Stand, PeopleComeClapAndLeaveUntilHeadCountsAreReached) {
    // Four people in the first region, and one in the second. At the start, they are on their seats at once.
    SetHeadCounts({4, 1});
    EXPECT_EQ(UpdatePeople(FirstUpdate), (Audience{.away = 10, .sitting = 5}));

    // Two more come to the first region. Only people who sit there already can clap.
    SetHeadCounts({6, 1}, {3, 0});
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 8, .coming = 2, .sitting = 2, .clapping = 3}));
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 8, .sitting = 7}));

    // Five leave the first region. After that, their seats are free.
    SetHeadCounts({1, 1});
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 8, .sitting = 2, .leaving = 5}));
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 13, .sitting = 2}));

    // New head counts replace those before.
    SetHeadCounts({9, 0});
    SetHeadCounts({1, 1});
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 13, .sitting = 2}));

    // The first region has ten seats, so only nine more people come. The only person in the second one
    // leaves.
    SetHeadCounts({99, -3});
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 4, .coming = 9, .sitting = 1, .leaving = 1}));
}

TEST_F(Stand, InvalidDataChangesNothing) {
    SetHeadCounts({2, 2});
    UpdatePeople(FirstUpdate);
    engine::Logger::Shared().SetEnabled(false);

    // Head counts for one region only, and a list of seats that ends too early.
    SetHeadCounts({9});
    stand.SetSeatFromString("{\"length\":1,\"seats\":[{\"id\":");

    // A person whose seat doesn't exist.
    animatorStatus nowhere;
    nowhere.seatId = 77;
    stand.updateAction(nowhere, poses[0], false);
    EXPECT_EQ(nowhere.curState, HumanState::Empty);

    // A stand that has no seats yet.
    RegionMapProcessor::RegionMapProcessor none;
    none.receiveHeatmap(std::vector<int32_t>(9), std::vector<int32_t>(9));

    engine::Logger::Shared().SetEnabled(true);
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 11, .sitting = 4}));

    // A person with an unknown time group, since there is only group 0. They leave like all others.
    people[0].timegroup = 7;
    SetHeadCounts({0, 0});
    EXPECT_EQ(UpdatePeople(), (Audience{.away = 11, .leaving = 4}));
}

TEST(Seats, HallHandsOutEachSeatOfBlockOnceInRandomOrder) {
    constexpr int Blocks = 48, SeatsPerBlock = 2116, LastBlock = 47;  // 46 rows of 46 seats
    RegionMapProcessor::RegionMapProcessor hall;
    hall.init();
    EXPECT_EQ(hall.length, Blocks);
    ASSERT_EQ(hall.seats.size(), 101568u);  // 48 * 2116

    std::set<int32_t> given;
    for (int i = 0; i < SeatsPerBlock; ++i) given.insert(hall.GetASeat(LastBlock, i)->id);
    EXPECT_EQ(given.size(), 2116u);
    EXPECT_EQ(*given.begin(), LastBlock * SeatsPerBlock);

    // There are no more seats and no more blocks.
    EXPECT_FALSE(hall.GetASeat(LastBlock, SeatsPerBlock));
    EXPECT_FALSE(hall.GetASeat(Blocks, 0));

    // The seats are shuffled. Otherwise, the list would begin with 0, 1 and 2.
    EXPECT_NE(hall.ShuffledSeats()[0] + hall.ShuffledSeats()[1] + hall.ShuffledSeats()[2], 3);
}

namespace {

/// Returns two bands of rings. Each is divided into sectors of 40 degrees, with aisles of 5 degrees between
/// them.
stSeats MakeRings() {
    stSeats rings;
    rings.seats =
        CustomSeats::generateCircleSeats({20, 24, 30, 31}, 1, 0.8f, {0, 2, 5, 6}, 40, 5, rings.length);
    return rings;
}

}  // namespace

TEST(Seats, NobodySitsInAislesBetweenSectors) {
    const stSeats rings = MakeRings();
    EXPECT_EQ(rings.length, 16);  // two bands with eight sectors each
    for (const stSeat& seat : rings.seats) {
        // The angle within sector and aisle, which begin every 45 degrees.
        const float angle = std::atan2(seat.pos.z, seat.pos.x) * engine::RadiansToDegrees;
        EXPECT_LE(std::fmod(angle + 360.01f, 45.0f), 40.1f);
        ASSERT_GT(seat.dirToCenter.SquaredLength(), 0.99f);
    }
}

TEST(Seats, ListOfSeatsIsTheSameAfterWritingAndReading) {
    const stSeats rings = MakeRings();
    const stSeats read = stSeats::CreateFromJSON(rings.toJson());
    EXPECT_EQ(read.length, rings.length);
    ASSERT_EQ(read.seats.size(), rings.seats.size());
    EXPECT_EQ(read.seats.back().posEx, rings.seats.back().posEx);
    EXPECT_THAT(rings.toJson(), testing::HasSubstr(R"("pos":{"x":)"));
}

TEST(Seats, RegionsWithoutSeatsAtEndOfListAreKept) {
    stSeats rings = MakeRings();
    const int32_t regionsWithSeats = rings.length;
    rings.length += 3;
    RegionMapProcessor::RegionMapProcessor stand;
    stand.SetSeatFromString(rings.toJson());
    EXPECT_EQ(stand.length, regionsWithSeats + 3);
}

// An open floor has 10 x 10 cells, numbered row by row. Each cell is ten metres wide.

TEST(OpenFloor, FirstPeopleAreNewcomersAndLaterOnesComeFromNeighbouringCells) {
    using HeatMapProcessor::HeatMapProcessor;
    HeatMapProcessor floor;
    floor.init();
    // Each cell has a number for each of six actions.
    const auto readFlow = [&](int cell, int action) {
        return floor.flows[static_cast<size_t>(cell * 6 + action)];
    };

    // One person in each of the nine cells around the camera, which is in row 5 and column 5. The first of
    // these cells is in row 4 and column 4.
    floor.SetCameraPose(55, 55);
    floor.receiveHeatmap(std::vector<int32_t>(9, 1), 3, 3);
    EXPECT_EQ(std::accumulate(floor.flows.begin(), floor.flows.end(), 0), 9);
    EXPECT_EQ(readFlow(4 + 4 * 10, HeatMapProcessor::Newcomer), 1);

    // Four people were in cell 0, and now there are four in cell 1.
    floor.heatmap0.assign(100, 0);
    floor.heatmap0[0] = 4;
    floor.heatmap1.assign(100, 0);
    floor.SetCameraPose(10, 10);
    floor.receiveHeatmap({0, 4, 0, 0}, 2, 2);

    // Cell 0 exchanges half of the four people with cell 1, and half with cell 10 below it.
    EXPECT_EQ(readFlow(0, HeatMapProcessor::FromRight), 2);
    EXPECT_EQ(readFlow(0, HeatMapProcessor::FromBelow), 2);
    // Cell 1 has two people too many then. One goes to cell 2, and one to cell 11 below.
    EXPECT_EQ(readFlow(2, HeatMapProcessor::FromLeft), 1);
    EXPECT_EQ(readFlow(11, HeatMapProcessor::FromAbove), 1);
    // As many people as before, so nobody is new.
    for (int cell = 0; cell < 100; ++cell) EXPECT_EQ(readFlow(cell, HeatMapProcessor::Newcomer), 0);
}

TEST(HeadCounts, RequestedPartsAreReadWithinTheValidRange) {
    // Three parts from number 48 on. Part 49 isn't mentioned, so it has 0 people.
    EXPECT_THAT(ReadHeadCounts(R"({"0":120,"48":7,"50":3,"51":9,"-1":4})", HighStands, 3),
                ElementsAre(7, 0, 3));
    EXPECT_THAT(ReadHeadCounts(R"({"0":-5,"1":99999999999})", 0, 2), ElementsAre(0, INT32_MAX));
}

TEST(HeadCounts, DamagedTextIsRefused) {
    for (const char* damaged : {"", "hello", R"({"48":"many"})", R"({"ring":5})", "[1,2]"})
        EXPECT_THROW(ReadHeadCounts(damaged, HighStands, 3), engine::JsonError) << damaged;
}

namespace {

/// Returns the code book for concerts. It has data for two states, with three keyframes each: their frames,
/// and how much of the way is covered then. The second ones are for walks of several cycles.
CodeBook::CodeBook MakeConcertBook() {
    CodeBook::CodeBook book(
        R"({"codebookname":"bookName_concert","stackAtionPtr":[0,5],
            "animatorPoint0":[15,29,80],"progress0":[0.5,1,1],
            "animatorPoint1":[0,0,80],"progress1":[0,0,1]})");
    EXPECT_EQ(book.getHeader().colsLarge, 16);  // the default
    return book;
}

/// Returns the default code book. Its name decides about its kind, although the ID is that of concerts.
CodeBook::CodeBook MakeDefaultBook() {
    CodeBook::CodeBook book(R"({"codebookname":"bookName_default","bookID":1})");
    EXPECT_EQ(book.getHeader().rows, 0);  // only concerts have a layout
    return book;
}

}  // namespace

TEST(ConcertCodeBook, DirectionFollowsFromAngleBetweenViewAndSeat) {
    using CodeBook::TURNFLAG;
    const CodeBook::CodeBook book = MakeConcertBook();
    // `dot`: cosine of the angle between the view and the seat's direction, or NAN if it's unknown.
    // `cross`: positive on the left side.
    const struct {
        float dot, cross;
        TURNFLAG direction;
    } views[] = {{-1, 1, TURNFLAG::Up},         {1, 1, TURNFLAG::Down},       {0, 1, TURNFLAG::Left},
                 {0, -1, TURNFLAG::Right},      {-0.5f, 1, TURNFLAG::LeftUp}, {-0.5f, 0, TURNFLAG::RightUp},
                 {0.5f, 1, TURNFLAG::LeftDown}, {NAN, 1, TURNFLAG::Up}};
    for (const auto& view : views)
        EXPECT_EQ(book.CacTurnFlag(0, 0, view.dot, {0, view.cross, 0}), view.direction);
}

TEST(ConcertCodeBook, PictureIsInColumnOfStateAndRowOfDirection) {
    int32_t column = 0, row = 0;
    MakeConcertBook().getAction(0, static_cast<int32_t>(HumanState::Applaud), column, row,
                                CodeBook::TURNFLAG::RightUp);
    EXPECT_EQ(column, 2);
    EXPECT_EQ(row, 7);  // the last of the eight directions
}

TEST(ConcertCodeBook, WalkFollowsItsKeyframes) {
    const CodeBook::CodeBook book = MakeConcertBook();
    // A single cycle: half of the way is covered at frame 15, and all of it at frame 29. The arguments are
    // the frame, the state, the length of a cycle (which has no effect), how often the cycle is repeated, and
    // how many cycles have ended.
    EXPECT_FLOAT_EQ(book.PoseAnimator(15, 0, 80, 0, 0), 0.5f);
    EXPECT_FLOAT_EQ(book.PoseAnimator(22, 0, 80, 0, 0), 0.75f);  // in the middle between frames 15 and 29
    EXPECT_FLOAT_EQ(book.PoseAnimator(80, 0, 80, 0, 0), 1);

    // The second of two cycles is half over. Its first two keyframes are at the same frame.
    EXPECT_FLOAT_EQ(book.PoseAnimator(40, 0, 80, 1, 1), 0.75f);

    // A negative frame means that the walk hasn't begun.
    EXPECT_EQ(book.PoseAnimator(-1, 0, 80, 3, 2), 0);
}

TEST(ConcertCodeBook, RepeatedCycleBeginsAtFrameOfItsAction) {
    const CodeBook::CodeBook book = MakeConcertBook();
    EXPECT_EQ(book.GetStackActionPtr(1), 5);
    EXPECT_EQ(book.GetStackActionPtr(9), 0);  // there is no such action
}

TEST(DefaultCodeBook, DirectionFollowsFromSineAndCosine) {
    using CodeBook::TURNFLAG;
    const CodeBook::CodeBook book = MakeDefaultBook();
    EXPECT_EQ(book.CacTurnFlag(0, -1, 0, {}), TURNFLAG::TURNAROUND);
    EXPECT_EQ(book.CacTurnFlag(0.8f, 0, 0, {}), TURNFLAG::TURNLEFT);
    EXPECT_EQ(book.CacTurnFlag(0.5f, 0.86f, 0, {}), TURNFLAG::STAY);
}

TEST(DefaultCodeBook, StepIsTurnedByDirection) {
    int32_t column = 2, row = 7;
    MakeDefaultBook().getAction(0, 1, column, row, CodeBook::TURNFLAG::TURNRIGHT);
    EXPECT_EQ(column, 0);  // step 1, seen from the right
}

TEST(DefaultCodeBook, WalkBeginsSomeFramesAfterItsCycle) {
    // Each cycle moves the person from frame 5 on, for 68 frames. This is frame 40 of the second of two
    // cycles.
    EXPECT_FLOAT_EQ(MakeDefaultBook().PoseAnimator(40, 0, 80, 1, 1), (1 + 35 / 68.0f) / 2);
}

TEST(OtherCodeBook, BookOfUnknownKindHasNoLayoutAndOneDirection) {
    CodeBook::CodeBook other(R"({"codebookname":"x","bookID":7})");
    EXPECT_EQ(other.getHeader().cols, 0);
    EXPECT_EQ(other.CacTurnFlag(0, -1, 1, {}), CodeBook::TURNFLAG::Up);
}
