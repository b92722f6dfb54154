#include <gmock/gmock.h>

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

/// Fixture with the seats of a stand. They are in two regions, with ten and five seats.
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

    /// Updates all people once. Returns how many of them are in each HumanState, from Empty to GoOut.
    std::vector<int> Step(bool first = false) {
        std::vector<int> counts(5);
        for (size_t i = 0; i < people.size(); ++i) {
            stand.updateAction(people[i], poses[i], first);
            ++counts[static_cast<size_t>(people[i].curState) + 1];
        }
        return counts;
    }
    void SetHeadCounts(std::vector<int32_t> people, std::vector<int32_t> clapping = {0, 0}) {
        stand.receiveHeatmap(people, clapping);
    }

    RegionMapProcessor::RegionMapProcessor stand;
    std::vector<animatorStatus> people;
    std::vector<PositionInfo> poses;
};

}  // namespace

TEST_F(Stand, PeopleComeGoAndClapAsTheHeadCountsSay) {
    SetHeadCounts({4, 1});
    EXPECT_THAT(Step(true), ElementsAre(10, 0, 5, 0, 0)) << "at the start they sit at once";
    SetHeadCounts({6, 1}, {3, 0});
    EXPECT_THAT(Step(), ElementsAre(8, 2, 0 + 2, 3, 0)) << "who is just coming doesn't clap";
    EXPECT_THAT(Step(), ElementsAre(8, 0, 7, 0, 0));
    SetHeadCounts({1, 1});
    EXPECT_THAT(Step(), ElementsAre(8, 0, 2, 0, 5));
    EXPECT_THAT(Step(), ElementsAre(13, 0, 2, 0, 0)) << "their seats are free";

    SetHeadCounts({9, 0});
    SetHeadCounts({1, 1});
    EXPECT_THAT(Step(), ElementsAre(13, 0, 2, 0, 0)) << "only the last heat map counts";
    SetHeadCounts({99, -3});
    EXPECT_THAT(Step(), ElementsAre(4, 9, 1, 0, 1)) << "no more than there are seats for";
}

TEST_F(Stand, WhatCantBeUsedChangesNothing) {
    SetHeadCounts({2, 2});
    Step(true);
    engine::Logger::Shared().SetEnabled(false);
    SetHeadCounts({9});
    stand.SetSeatFromString("{\"length\":1,\"seats\":[{\"id\":");
    animatorStatus nowhere;
    nowhere.seatId = 77;
    stand.updateAction(nowhere, poses[0], false);
    RegionMapProcessor::RegionMapProcessor none;
    none.receiveHeatmap(std::vector<int32_t>(9), std::vector<int32_t>(9));
    engine::Logger::Shared().SetEnabled(true);
    EXPECT_EQ(nowhere.curState, HumanState::Empty);
    EXPECT_THAT(Step(), ElementsAre(11, 0, 4, 0, 0));
    people[0].timegroup = 7;
    SetHeadCounts({0, 0});
    EXPECT_THAT(Step(), ElementsAre(11, 0, 0, 0, 4)) << "every time group has tokens";
}

TEST(Seats, TheHallHandsOutEachSeatOnce) {
    RegionMapProcessor::RegionMapProcessor hall;
    hall.init();
    EXPECT_EQ(hall.length, 48);
    ASSERT_EQ(hall.seats.size(), 101568u);
    std::set<int32_t> given;
    for (int i = 0; i < 2116; ++i) given.insert(hall.GetASeat(47, i)->id);
    EXPECT_EQ(given.size(), 2116u);
    EXPECT_EQ(*given.begin(), 47 * 2116);
    EXPECT_FALSE(hall.GetASeat(47, 2116));
    EXPECT_FALSE(hall.GetASeat(48, 0));
    EXPECT_NE(hall.ShuffledSeats()[0] + hall.ShuffledSeats()[1] + hall.ShuffledSeats()[2], 3) << "shuffled";
}

TEST(Seats, RingsHaveAislesAndSurviveTheirText) {
    int regions = 0;
    const auto rings =
        CustomSeats::generateCircleSeats({20, 24, 30, 31}, 1, 0.8f, {0, 2, 5, 6}, 40, 5, regions);
    EXPECT_EQ(regions, 16);
    for (const stSeat& seat : rings) {
        const float angle = std::atan2(seat.pos.z, seat.pos.x) * engine::RadiansToDegrees;
        EXPECT_LE(std::fmod(angle + 360.01f, 45.0f), 40.1f) << "nobody sits in an aisle";
        ASSERT_GT(seat.dirToCenter.SquaredLength(), 0.99f);
    }
    stSeats list{regions, rings};
    const stSeats read = stSeats::CreateFromJSON(list.toJson());
    EXPECT_EQ(read.length, regions);
    ASSERT_EQ(read.seats.size(), rings.size());
    EXPECT_EQ(read.seats.back().posEx, rings.back().posEx);
    EXPECT_THAT(list.toJson(), testing::HasSubstr(R"("pos":{"x":)"));
    list.length += 3;
    RegionMapProcessor::RegionMapProcessor stand;
    stand.SetSeatFromString(list.toJson());
    EXPECT_EQ(stand.length, regions + 3) << "nobody sits in the last";
}

TEST(Seats, PeopleOnAnOpenFloorWalkToTheNextCells) {
    using HeatMapProcessor::HeatMapProcessor;
    HeatMapProcessor floor;
    floor.init();
    floor.SetCameraPose(55, 55);
    floor.receiveHeatmap(std::vector<int32_t>(9, 1), 3, 3);
    EXPECT_EQ(std::accumulate(floor.flows.begin(), floor.flows.end(), 0), 9);
    EXPECT_EQ(floor.flows[(4 + 4 * 10) * 6 + HeatMapProcessor::Newcomer], 1);

    floor.heatmap0.assign(100, 0);
    floor.heatmap0[0] = 4;
    floor.heatmap1.assign(100, 0);
    floor.SetCameraPose(10, 10);
    floor.receiveHeatmap({0, 4, 0, 0}, 2, 2);
    const auto flow = [&](int cell, int kind) { return floor.flows[static_cast<size_t>(cell * 6 + kind)]; };
    EXPECT_EQ(flow(0, HeatMapProcessor::FromRight), 2);
    EXPECT_EQ(flow(0, HeatMapProcessor::FromBelow), 2);
    EXPECT_EQ(flow(2, HeatMapProcessor::FromLeft), 1);
    EXPECT_EQ(flow(11, HeatMapProcessor::FromAbove), 1);
    for (int cell = 0; cell < 100; ++cell) EXPECT_EQ(flow(cell, HeatMapProcessor::Newcomer), 0);
}

TEST(HeadCounts, OnlyNumbersCount) {
    EXPECT_THAT(ReadHeadCounts(R"({"0":120,"48":7,"50":3,"51":9,"-1":4})", HighStands, 3),
                ElementsAre(7, 0, 3));
    EXPECT_THAT(ReadHeadCounts(R"({"0":-5,"1":99999999999})", 0, 2), ElementsAre(0, INT32_MAX));
    for (const char* damaged : {"", "hello", R"({"48":"many"})", R"({"ring":5})", "[1,2]"})
        EXPECT_THROW(ReadHeadCounts(damaged, HighStands, 3), engine::JsonError) << damaged;
}

TEST(CodeBook, FindsTheViewAndTheWay) {
    using CodeBook::TURNFLAG;
    CodeBook::CodeBook concert(
        R"({"codebookname":"bookName_concert","stackAtionPtr":[0,5],"animatorPoint0":[15,29,80],
            "progress0":[0.5,1,1],"animatorPoint1":[0,0,80],"progress1":[0,0,1]})");
    EXPECT_EQ(concert.getHeader().colsLarge, 16);
    const struct {
        float dot, cross;
        TURNFLAG flag;
    } views[] = {{-1, 1, TURNFLAG::Up},         {1, 1, TURNFLAG::Down},       {0, 1, TURNFLAG::Left},
                 {0, -1, TURNFLAG::Right},      {-0.5f, 1, TURNFLAG::LeftUp}, {-0.5f, 0, TURNFLAG::RightUp},
                 {0.5f, 1, TURNFLAG::LeftDown}, {NAN, 1, TURNFLAG::Up}};
    for (const auto& view : views)
        EXPECT_EQ(concert.CacTurnFlag(0, 0, view.dot, {0, view.cross, 0}), view.flag);
    int32_t action = 0, row = 0;
    concert.getAction(0, 2, action, row, TURNFLAG::RightUp);
    EXPECT_EQ(action, 2);
    EXPECT_EQ(row, 7);
    EXPECT_FLOAT_EQ(concert.PoseAnimator(15, 0, 80, 0, 0), 0.5f);
    EXPECT_FLOAT_EQ(concert.PoseAnimator(22, 0, 80, 0, 0), 0.75f);
    EXPECT_FLOAT_EQ(concert.PoseAnimator(80, 0, 80, 0, 0), 1);
    EXPECT_FLOAT_EQ(concert.PoseAnimator(40, 0, 80, 1, 1), 0.75f) << "two points at one picture are a jump";
    EXPECT_EQ(concert.PoseAnimator(-1, 0, 80, 3, 2), 0);
    EXPECT_EQ(concert.GetStackActionPtr(1), 5);
    EXPECT_EQ(concert.GetStackActionPtr(9), 0);

    CodeBook::CodeBook standard(R"({"codebookname":"bookName_default","bookID":1})");
    EXPECT_EQ(standard.getHeader().rows, 0);
    EXPECT_EQ(standard.CacTurnFlag(0, -1, 0, {}), TURNFLAG::TURNAROUND);
    EXPECT_EQ(standard.CacTurnFlag(0.8f, 0, 0, {}), TURNFLAG::TURNLEFT);
    EXPECT_EQ(standard.CacTurnFlag(0.5f, 0.86f, 0, {}), TURNFLAG::STAY);
    standard.getAction(0, 1, action, row, TURNFLAG::TURNRIGHT);
    EXPECT_EQ(action, 0);
    EXPECT_FLOAT_EQ(standard.PoseAnimator(40, 0, 80, 1, 1), (1 + 35 / 68.0f) / 2);

    CodeBook::CodeBook other(R"({"codebookname":"x","bookID":7})");
    EXPECT_EQ(other.getHeader().cols, 0);
    EXPECT_EQ(other.CacTurnFlag(0, -1, 1, {}), TURNFLAG::Up);
}
