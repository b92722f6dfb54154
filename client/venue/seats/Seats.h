#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonMapping.h"
#include "engine/base/Vector.h"

// Records for the audience of a venue: its seats, and the state of each person. They are plain values in flat
// arrays, since there are up to a hundred thousand of them.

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
    /// Index in the list of all seats.
    int32_t id = 0;
    /// Index of the seat's region.
    int32_t rid = 0;
    /// `i`: column in the region. `j`: row in the region. In layouts with fans or rings, `i` is the row and
    /// `j` the column.
    int32_t i = 0, j = 0;
    engine::Vector3 pos;
    /// `posEn`: where the person's walk to the seat begins. `posEx`: where the walk out ends.
    engine::Vector3 posEn, posEx;
    /// Number of times that the walk cycle is repeated: `ncycleEn` on the way to the seat, `ncycleEx` on the
    /// way out.
    int32_t ncycleEn = 0, ncycleEx = 0;
    bool occupied = false;
    /// Direction in which the seat faces, usually towards the middle of the venue.
    engine::Vector3 dirToCenter;

    /// Returns a point a little behind and above the seat.
    engine::Vector3 TransformPos() const { return pos - dirToCenter * 0.4f + engine::Vector3{0, 0.333f, 0}; }
};
BOOST_DESCRIBE_STRUCT(stSeat, (),
                      (id, rid, i, j, pos, posEn, posEx, ncycleEn, ncycleEx, occupied, dirToCenter))

struct stSeats {
    /// The number of regions.
    int32_t length = 0;
    std::vector<stSeat> seats;

    /// Reads the seats from JSON. Throws a JsonError if the text is invalid.
    static stSeats CreateFromJSON(std::string_view jsonString);
    std::string toJson() const;
};
BOOST_DESCRIBE_STRUCT(stSeats, (), (length, seats))

/// State of one person in a crowd. Times are in update steps of that crowd.
struct animatorStatus {
    /// Passed to CodeBook::getAction(). Only the default code book uses it.
    int32_t status = 0;
    bool active = false;
    HumanState curState = HumanState::Empty;
    /// Current frame of the person's animation cycle; negative before the first cycle. At frame 0, the person
    /// gets the next state.
    int32_t progi = 0;
    /// Initial value of `progi`, the current frame. It differs between people, so that they don't all begin
    /// at once.
    int32_t progshift = 0;
    int32_t timegroup = 0;
    int32_t step = 0;
    /// The action that is drawn, or -1 to draw nobody.
    int32_t action = 0;
    /// `hstate` and `vstate` select a quarter of the sprite sheet: its column and its row, each 0 or 1.
    int32_t hstate = 0;
    float hstatef = 0;
    int32_t vstate = 0;
    /// Index of the cell with the person's picture. It's the same in each quarter of the sprite sheet.
    int32_t initSpriteIndex = 0;
    /// Repetitions of the walk cycle: `stack` in total, `stacki` remaining.
    int32_t stack = 0, stacki = 0;
    /// Whether the last walk cycle is played to its end. If not, it stops at frame `targetptr`, and the next
    /// cycle begins.
    bool playtoend = false;
    /// Frame at which the current cycle ends or, while `stacki` isn't 0, is repeated.
    int32_t targetptr = 0;
    int32_t object3DId = 0;
    int32_t seatId = 0;
};

struct PositionInfo {
    /// Only for RenderParticles. `initi`, `initj`: column and row of the person's seat in its block.
    /// `initPos`: where the person is drawn, in the axes of CrowdMesh::Place().
    int32_t initi = 0, initj = 0;
    engine::Vector3 initPos;
    /// Positions of the current move. `currPos`: where it starts, despite the name. `realtimePos`: where the
    /// person is now. `targetPos`: where it ends.
    engine::Vector3 currPos, realtimePos, targetPos;
    float initRadius = 0;
    /// Random factor of the person's size, from 0 to 1, so that people look different.
    float sizeScaleParameter = 0;
    /// Only for RenderParticles. `f1`: scale of the person. `f2`: how strongly the person grows and shrinks.
    float f1 = 0, f2 = 0;
};

/// Returns all counts in one line of text, for debugging.
std::string CountsLine(std::span<const int32_t> counts);
