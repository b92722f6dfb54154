#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonMapping.h"
#include "engine/base/Vector.h"

// The audience of a venue: its seats, and what is kept of everybody who may sit there. The records are plain
// values in flat arrays, since there are up to a hundred thousand of them.

enum class HumanState : int32_t {
    /// The seat is free.
    Empty = -1,
    /// On the way from the entry to the seat.
    Enter = 0,
    Sitting = 1,
    Applaud = 2,
    /// On the way from the seat to the exit.
    GoOut = 3,
};

struct stSeat {
    /// Its place in the list of all seats.
    int32_t id = 0;
    /// The region that it belongs to.
    int32_t rid = 0;
    /// Column and row in the region; row and column where seats stand in a fan.
    int32_t i = 0, j = 0;
    engine::Vector3 pos;
    /// Where somebody with this seat comes in and goes out.
    engine::Vector3 posEn, posEx;
    /// How often the walk is repeated on these ways.
    int32_t ncycleEn = 0, ncycleEx = 0;
    bool occupied = false;
    /// Towards the venue's upright axis.
    engine::Vector3 dirToCenter;

    /// A little behind and above the seat.
    engine::Vector3 TransformPos() const { return pos - dirToCenter * 0.4f + engine::Vector3{0, 0.333f, 0}; }
};
BOOST_DESCRIBE_STRUCT(stSeat, (),
                      (id, rid, i, j, pos, posEn, posEx, ncycleEn, ncycleEx, occupied, dirToCenter))

struct stSeats {
    /// The number of regions.
    int32_t length = 0;
    std::vector<stSeat> seats;

    /// Throws a JsonError.
    static stSeats CreateFromJSON(std::string_view jsonString);
    std::string toJson() const;
};
BOOST_DESCRIBE_STRUCT(stSeats, (), (length, seats))

/// What one person does. Times are counted in the steps of the crowd that the person belongs to.
struct animatorStatus {
    /// For the code book, beside curState.
    int32_t status = 0;
    bool active = false;
    HumanState curState = HumanState::Empty;
    /// Where the person is in the running cycle; at 0 comes the next state.
    int32_t progi = 0;
    /// What progi began with: people don't all begin at once.
    int32_t progshift = 0;
    int32_t timegroup = 0;
    int32_t step = 0;
    /// What is drawn; -1 draws nobody.
    int32_t action = 0;
    /// The half of the picture sheet, across and downwards.
    int32_t hstate = 0;
    float hstatef = 0;
    int32_t vstate = 0;
    /// The person's look: a cell of the sheet.
    int32_t initSpriteIndex = 0;
    /// Repetitions of the walk: all of them, and those to come.
    int32_t stack = 0, stacki = 0;
    /// The cycle runs to its last picture before the next begins.
    bool playtoend = false;
    /// Where the running cycle ends or branches.
    int32_t targetptr = 0;
    int32_t object3DId = 0;
    int32_t seatId = 0;
};

struct PositionInfo {
    int32_t initi = 0, initj = 0;
    engine::Vector3 initPos;
    /// The move that is under way: from, now, to.
    engine::Vector3 currPos, realtimePos, targetPos;
    float initRadius = 0;
    float sizeScaleParameter = 0;
    float f1 = 0, f2 = 0;
};

/// For dumps that people read: all counts in one line.
std::string CountsLine(std::span<const int32_t> counts);
