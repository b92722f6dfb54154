#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>

#include "client/venue/seats/CodeBook.h"
#include "client/venue/seats/CustomSeats.h"
#include "client/venue/seats/HeadCounts.h"
#include "client/venue/seats/HeatMapProcessor.h"
#include "client/venue/seats/RegionMapProcessor.h"
#include "engine/base/Log.h"

using testing::ElementsAre;

namespace {

/// How many people of a stand are in each HumanState. All others are away.
struct Audience {
    int coming = 0, sitting = 0, clapping = 0, leaving = 0;

    bool operator==(const Audience&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Audience& a) {
        return out << a.coming << " coming, " << a.sitting << " sitting, " << a.clapping << " clapping, "
                   << a.leaving << " leaving";
    }
};

/// Each test starts with an empty stand. It has two regions, with ten and five seats. Nothing is logged.
struct Stand : testing::Test {
    Stand() {
        engine::Logger::Shared().SetEnabled(false);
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
    ~Stand() override { engine::Logger::Shared().SetEnabled(true); }

    /// Sets how many people each of the two regions should have, and how many of them should clap.
    void SetHeadCounts(std::vector<int32_t> headCounts, std::vector<int32_t> clapping = {0, 0}) {
        stand.receiveHeatmap(headCounts, clapping);
    }
    /// Fills the empty stand with the first audience.
    Audience BeginWith(std::vector<int32_t> headCounts) {
        SetHeadCounts(std::move(headCounts));
        return ChooseStates(/*isFirstUpdate=*/true);
    }
    /// Lets everybody choose their next state.
    Audience UpdatePeople() { return ChooseStates(/*isFirstUpdate=*/false); }
    Audience ChooseStates(bool isFirstUpdate) {
        for (size_t i = 0; i < people.size(); ++i) stand.updateAction(people[i], poses[i], isFirstUpdate);
        const auto count = [&](HumanState state) {
            return static_cast<int>(std::ranges::count(people, state, &animatorStatus::curState));
        };
        const Audience audience{.coming = count(HumanState::Enter),
                                .sitting = count(HumanState::Sitting),
                                .clapping = count(HumanState::Applaud),
                                .leaving = count(HumanState::GoOut)};
        const int notAway = audience.coming + audience.sitting + audience.clapping + audience.leaving;
        EXPECT_EQ(count(HumanState::Empty), static_cast<int>(people.size()) - notAway);
        return audience;
    }

    RegionMapProcessor::RegionMapProcessor stand;
    std::vector<animatorStatus> people;
    std::vector<PositionInfo> poses;
};

}  // namespace

TEST_F(Stand, PeopleComeClapAndLeaveUntilHeadCountsAreReached) {
    // The first people sit at once, and later ones walk to their seats.
    EXPECT_EQ(BeginWith({4, 1}), (Audience{.sitting = 5}));
    SetHeadCounts({6, 1}, /*clapping=*/{3, 0});
    EXPECT_EQ(UpdatePeople(), (Audience{.coming = 2, .sitting = 2, .clapping = 3}));
    EXPECT_EQ(UpdatePeople(), (Audience{.sitting = 7}));

    SetHeadCounts({1, 1});
    EXPECT_EQ(UpdatePeople(), (Audience{.sitting = 2, .leaving = 5}));
    EXPECT_EQ(UpdatePeople(), (Audience{.sitting = 2}));

    // Only the latest head counts apply.
    SetHeadCounts({9, 0});
    SetHeadCounts({1, 1});
    EXPECT_EQ(UpdatePeople(), (Audience{.sitting = 2}));
}

TEST_F(Stand, HeadCountsAreLimitedToTheSeats) {
    // The first region has ten seats.
    BeginWith({1, 1});
    SetHeadCounts({99, -3});
    EXPECT_EQ(UpdatePeople(), (Audience{.coming = 9, .sitting = 1, .leaving = 1}));
}

TEST_F(Stand, InvalidDataChangesNothing) {
    BeginWith({2, 2});
    SetHeadCounts({9});  // nothing for the second region
    stand.SetSeatFromString("{\"length\":1,\"seats\":[{\"id\":");
    EXPECT_EQ(UpdatePeople(), (Audience{.sitting = 4}));

    animatorStatus personWithoutSeat;
    personWithoutSeat.seatId = 77;  // there are only 15 seats
    stand.updateAction(personWithoutSeat, poses[0], /*isFirstUpdate=*/false);
    EXPECT_EQ(personWithoutSeat.curState, HumanState::Empty);

    RegionMapProcessor::RegionMapProcessor standWithoutSeats;
    standWithoutSeats.receiveHeatmap(std::vector<int32_t>(9), std::vector<int32_t>(9));
    EXPECT_FALSE(standWithoutSeats.HasHeatMap());
}

TEST_F(Stand, PeopleWithUnknownTimeGroupLeaveLikeAllOthers) {
    BeginWith({2, 2});
    for (animatorStatus& person : people) person.timegroup = 7;
    SetHeadCounts({0, 0});
    EXPECT_EQ(UpdatePeople(), (Audience{.leaving = 4}));
}

TEST(Seats, HallHandsOutEachSeatOfBlockOnceInRandomOrder) {
    constexpr int Blocks = 48, SeatsPerBlock = 2116, LastBlock = 47;
    RegionMapProcessor::RegionMapProcessor hall;
    hall.init();
    EXPECT_EQ(hall.length, Blocks);
    ASSERT_EQ(hall.seats.size(), 101568u);  // 48 * 2116

    std::vector<int32_t> seats;
    for (int i = 0; i < SeatsPerBlock; ++i) seats.push_back(hall.GetASeat(LastBlock, i)->id);
    EXPECT_FALSE(std::ranges::is_sorted(seats));
    std::ranges::sort(seats);
    for (int i = 0; i < SeatsPerBlock; ++i)
        ASSERT_EQ(seats[static_cast<size_t>(i)], LastBlock * SeatsPerBlock + i);

    // There are no more seats and no more blocks.
    EXPECT_FALSE(hall.GetASeat(LastBlock, SeatsPerBlock));
    EXPECT_FALSE(hall.GetASeat(Blocks, 0));
}

namespace {

/// Returns two bands of rings. Each is divided into sectors of 40 degrees, with aisles of 5 degrees between
/// them.
stSeats MakeRings() {
    stSeats rings;
    rings.seats = CustomSeats::generateCircleSeats(
        /*radii=*/{20, 24, 30, 31}, /*ringDistance=*/1, /*seatSize=*/0.8f, /*heights=*/{0, 2, 5, 6},
        /*sectorAngle=*/40, /*aisleAngle=*/5, rings.length);
    return rings;
}

}  // namespace

TEST(Seats, NobodySitsInAislesBetweenSectors) {
    // A sector begins every 45 degrees. It has seats on 40 degrees, and an aisle on the other 5.
    const stSeats rings = MakeRings();
    EXPECT_EQ(rings.length, 16);  // two bands with eight sectors each
    for (const stSeat& seat : rings.seats) {
        const float angle = std::atan2(seat.pos.z, seat.pos.x) * engine::RadiansToDegrees;
        const float angleInSector = std::fmod(angle + 360.01f, 45.0f);
        EXPECT_LE(angleInSector, 40.1f);
        ASSERT_GT(seat.dirToCenter.SquaredLength(), 0.99f) << "a seat has no direction to the centre";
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
    EXPECT_EQ(rings.length, 16);  // the number of regions
    rings.length = 19;
    RegionMapProcessor::RegionMapProcessor stand;
    stand.SetSeatFromString(rings.toJson());
    EXPECT_EQ(stand.length, 19);
}

namespace {

/// Fixture with an empty floor of 10 x 10 cells. Each cell is ten metres wide.
struct OpenFloor : testing::Test {
    using Floor = HeatMapProcessor::HeatMapProcessor;

    OpenFloor() { floor.init(); }
    /// Returns how many people have to get into this cell in this way.
    int32_t CountMoves(int row, int column, Floor::Action way) const {
        return floor.flows[static_cast<size_t>((row * 10 + column) * Floor::Actions + way)];
    }

    Floor floor;
};

}  // namespace

TEST_F(OpenFloor, FirstPeopleAreNewcomersAroundTheCamera) {
    // The camera is above row 5 and column 5. There is one person in each of the nine cells around it.
    floor.SetCameraPose(55, 55);
    floor.receiveHeatmap(std::vector<int32_t>(9, 1), /*columns=*/3, /*rows=*/3);
    for (int row = 4; row <= 6; ++row) {
        for (int column = 4; column <= 6; ++column) EXPECT_EQ(CountMoves(row, column, Floor::Newcomer), 1);
    }
    EXPECT_EQ(std::accumulate(floor.flows.begin(), floor.flows.end(), 0), 9);
}

TEST_F(OpenFloor, LaterPeopleComeFromNeighbouringCells) {
    // Four people are in row 0 and column 0. Later, there are four in column 1 instead.
    floor.SetCameraPose(10, 10);
    floor.receiveHeatmap({4, 0, 0, 0}, /*columns=*/2, /*rows=*/2);
    floor.cycleHeatmap();
    floor.receiveHeatmap({0, 4, 0, 0}, /*columns=*/2, /*rows=*/2);

    // The four people who are missing in column 0 are taken from the cells on the right and below.
    EXPECT_EQ(CountMoves(0, 0, Floor::FromRight), 2);
    EXPECT_EQ(CountMoves(0, 0, Floor::FromBelow), 2);
    // After that, column 1 has two people more than before. They go on to the right and downwards.
    EXPECT_EQ(CountMoves(0, 2, Floor::FromLeft), 1);
    EXPECT_EQ(CountMoves(1, 1, Floor::FromAbove), 1);
    for (int row = 0; row < 10; ++row) {
        for (int column = 0; column < 10; ++column) EXPECT_EQ(CountMoves(row, column, Floor::Newcomer), 0);
    }
}

TEST(HeadCounts, RequestedPartsAreReadWithinTheValidRange) {
    // Part 49 isn't mentioned, so it has 0 people.
    EXPECT_THAT(ReadHeadCounts(R"({"0":120,"48":7,"50":3,"51":9,"-1":4})", /*first=*/48, /*parts=*/3),
                ElementsAre(7, 0, 3));
    EXPECT_THAT(ReadHeadCounts(R"({"0":-5,"1":99999999999})", /*first=*/0, /*parts=*/2),
                ElementsAre(0, INT32_MAX));
}

TEST(HeadCounts, DamagedTextIsRefused) {
    for (const char* damaged : {"", "hello", R"({"48":"many"})", R"({"ring":5})", "[1,2]"})
        EXPECT_THROW(ReadHeadCounts(damaged, /*first=*/48, /*parts=*/3), engine::JsonError) << damaged;
}

namespace {

/// Returns the code book for concerts. It has three keyframes for walks of one cycle, and three for longer
/// ones: their frame numbers, and how much of the way is covered then.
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

/// Where a person is on a walk of one or more cycles. `frame`: the frame in the current cycle.
struct Walk {
    int32_t frame = 0, cycles = 1, finishedCycles = 0;
};

/// Returns how much of the way to the seat is covered, from 0 to 1.
float CoveredWay(const CodeBook::CodeBook& book, Walk walk) {
    return book.PoseAnimator(walk.frame, /*action=*/0, /*cycleLength=*/80, /*repetitions=*/walk.cycles - 1,
                             walk.finishedCycles);
}

/// Returns the column and the row of the picture for a person in this state.
std::pair<int32_t, int32_t> FindPicture(const CodeBook::CodeBook& book, int32_t state,
                                        CodeBook::TURNFLAG direction) {
    int32_t column = -1, row = -1;
    book.getAction(/*status=*/0, state, column, row, direction);
    return {column, row};
}

}  // namespace

TEST(ConcertCodeBook, DirectionFollowsFromAngleBetweenViewAndSeat) {
    using CodeBook::TURNFLAG;
    const CodeBook::CodeBook book = MakeConcertBook();
    // `cosine`: of the angle between the player's view and the direction in which the person faces. `side`:
    // above 0 if the person is on the left.
    const struct {
        float cosine, side;
        TURNFLAG direction;
    } cases[] = {
        // From people who face the player to those who face away.
        {-1, 1, TURNFLAG::Up},
        {-0.5f, 1, TURNFLAG::LeftUp},
        {-0.5f, 0, TURNFLAG::RightUp},
        {0, 1, TURNFLAG::Left},
        {0, -1, TURNFLAG::Right},
        {0.5f, 1, TURNFLAG::LeftDown},
        {1, 1, TURNFLAG::Down},
        // The angle is unknown.
        {NAN, 1, TURNFLAG::Up},
    };
    for (const auto& each : cases) {
        const engine::Vector3 cross{0, each.side, 0};
        EXPECT_EQ(book.CacTurnFlag(/*sin=*/0, /*cos=*/0, each.cosine, cross), each.direction);
    }
}

TEST(ConcertCodeBook, PictureIsInColumnOfStateAndRowOfDirection) {
    constexpr int32_t Applaud = 2, LastOfEightDirections = 7;
    EXPECT_EQ(FindPicture(MakeConcertBook(), Applaud, CodeBook::TURNFLAG::RightUp),
              std::pair(Applaud, LastOfEightDirections));
}

TEST(ConcertCodeBook, WalkFollowsItsKeyframes) {
    // Half of the way is covered at frame 15, and all of it at frame 29.
    const CodeBook::CodeBook book = MakeConcertBook();
    EXPECT_FLOAT_EQ(CoveredWay(book, {.frame = 15}), 0.5f);
    EXPECT_FLOAT_EQ(CoveredWay(book, {.frame = 22}), 0.75f);
    EXPECT_FLOAT_EQ(CoveredWay(book, {.frame = 29}), 1);
    EXPECT_FLOAT_EQ(CoveredWay(book, {.frame = 80}), 1);

    // The second of two cycles is half over: a cycle has 80 frames.
    EXPECT_FLOAT_EQ(CoveredWay(book, {.frame = 40, .cycles = 2, .finishedCycles = 1}), 0.75f);
    // The walk hasn't begun.
    EXPECT_EQ(CoveredWay(book, {.frame = -1, .cycles = 4, .finishedCycles = 2}), 0);
}

TEST(ConcertCodeBook, RepeatedCycleBeginsAtFrameOfItsAction) {
    // MakeConcertBook() sets frame 0 for action 0, and frame 5 for action 1. There is no action 9.
    const CodeBook::CodeBook book = MakeConcertBook();
    EXPECT_EQ(book.GetStackActionPtr(1), 5);
    EXPECT_EQ(book.GetStackActionPtr(9), 0);
}

TEST(DefaultCodeBook, DirectionFollowsFromSineAndCosine) {
    using CodeBook::TURNFLAG;
    const CodeBook::CodeBook book = MakeDefaultBook();
    // Sine and cosine of the direction from the camera to the person.
    const auto findDirection = [&](float sin, float cos) {
        return book.CacTurnFlag(sin, cos, /*dot=*/0, /*cross=*/{});
    };
    EXPECT_EQ(findDirection(0, -1), TURNFLAG::TURNAROUND);
    EXPECT_EQ(findDirection(0.8f, 0), TURNFLAG::TURNLEFT);
    EXPECT_EQ(findDirection(0.5f, 0.86f), TURNFLAG::STAY);
}

TEST(DefaultCodeBook, StepToTheSideLooksLikeStepForwardFromTheRight) {
    // The columns 0 to 3 show steps in the four directions, one after the other in a circle.
    constexpr int32_t StepForward = 0, StepToTheSide = 1;
    EXPECT_EQ(FindPicture(MakeDefaultBook(), StepToTheSide, CodeBook::TURNFLAG::TURNRIGHT).first,
              StepForward);
}

TEST(DefaultCodeBook, EachCycleMovesThePersonBetweenFrames5And73) {
    const CodeBook::CodeBook book = MakeDefaultBook();
    EXPECT_EQ(CoveredWay(book, {.frame = 5}), 0);
    EXPECT_FLOAT_EQ(CoveredWay(book, {.frame = 39}), 0.5f);
    EXPECT_EQ(CoveredWay(book, {.frame = 73}), 1);
    EXPECT_FLOAT_EQ(CoveredWay(book, {.frame = 39, .cycles = 2, .finishedCycles = 1}), 0.75f);
}

TEST(OtherCodeBook, BookOfUnknownKindHasNoLayoutAndOneDirection) {
    CodeBook::CodeBook other(R"({"codebookname":"unknown","bookID":7})");
    EXPECT_EQ(other.getHeader().cols, 0);
    for (const float cosine : {-1.0f, 1.0f})
        EXPECT_EQ(other.CacTurnFlag(/*sin=*/0, /*cos=*/cosine, /*dot=*/1, /*cross=*/{}),
                  CodeBook::TURNFLAG::Up);
}
