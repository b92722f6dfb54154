#pragma once

#include "client/venue/seats/Seats.h"
#include "content/generators/plaza/Prop.h"

namespace content {

/// Everybody's place in the theatre.
///
/// The stage's middle is the origin. The audience sits around it in rings, most of it towards z < 0, and the
/// house opens to the lake in the north. From the stage outwards: the parterre with its chairs, then near
/// stands, ring stands and high stands. Each part is drawn by another crowd, and every crowd finds its seats
/// here.
struct House {
    /// A row of steps around the stage: its middle, and the height of its floor.
    struct Row {
        float radius, floor;
    };
    /// Blocks of high stands that stand beside each other. People are anywhere on the slope.
    struct Tier {
        float from, to, foot, top;
    };
    /// Where a block of the hall's seats is put; see CustomSeats::mapSeatToCurveSpace.
    struct Block {
        Vector3 position;
        float turn;
        Vector3 scale;
    };

    /// On chairs, and after them on the steps of the near stands. Positions are at people's feet.
    std::vector<StandPlace> chairs, steps;
    /// Users get these, neighbours one after the other: numbers of chairs, from 0.
    std::vector<size_t> users;
    std::vector<Row> nearRows, ringRows;
    stSeats ring;
    std::vector<Tier> tiers;
    std::vector<Block> blocks;

    House();

    /// The ground before the stage is level, and rises from here on to the back of the parterre.
    static constexpr float SlopeFrom = 12.6f, SlopeTo = 31, Slope = 0.165f;
    static float GroundAt(float radius) {
        return Slope * (std::min(std::max(radius, SlopeFrom), SlopeTo) - SlopeFrom);
    }
    /// In the middle of the audience, in degrees from x towards z.
    static constexpr float Middle = 270;
    /// The stands reach so far to both sides of it; a sector ends with an aisle.
    static constexpr float StandsHalf = 120, Sector = 15, Aisle = 1.8f;
    /// How deep a row of steps is.
    static constexpr float NearDepth = 0.85f, RingDepth = 0.8f;
    static constexpr int Tiers = 3, BlocksInTier = 16;
    /// People in a block.
    static constexpr int People = 417;

    /// At a distance from the middle, in a direction as above.
    static Vector3 At(float radius, float degrees, float height = 0);

private:
    void AddParterre();
    void AddNearStands();
    void AddRingStands();
    void AddHighStands();
};

}  // namespace content
