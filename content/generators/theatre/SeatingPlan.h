#pragma once

#include "client/venue/seats/Seats.h"
#include "content/generators/plaza/Prop.h"

namespace content {

/// All seats of the theatre.
///
/// The origin is the middle of the stage. The audience sits around it in rings, mostly on the side of z < 0.
/// On the side of z > 0, the theatre is open towards the lake. From the stage outwards, there are the
/// parterre with its chairs, the near stands, the ring stands and the high stands. SeatsPool draws the people
/// in the parterre and on the near stands, RenderQuads those on the ring stands, and RenderParticles those on
/// the high stands.
struct SeatingPlan {
    /// A row of people around the stage: its radius and the height of its floor, in metres.
    struct Row {
        float radius, floor;
    };
    /// A ring of blocks in the high stands. It is a slope without steps, on which people can be anywhere.
    /// `from` and `to` are its radii, `foot` and `top` the heights there.
    struct Tier {
        float from, to, foot, top;
    };
    /// Position, angle and scale of a block in the high stands. CustomSeats::mapSeatToCurveSpace() places the
    /// seats inside the block.
    struct Block {
        Vector3 position;
        float turn;
        Vector3 scale;
    };

    /// `chairs`: the seats in the parterre. `steps`: the seats on the steps of the near stands. All positions
    /// are those of people's feet.
    std::vector<PlaceAndTurn> chairs, steps;
    /// Indices in `chairs` of the seats for users, in the order in which users get them. Users who arrive
    /// together sit close to each other.
    std::vector<size_t> userChairs;
    /// Rows of the near stands and of the ring stands, from the stage outwards.
    std::vector<Row> nearRows, ringRows;
    /// The seats of the ring stands.
    stSeats ring;
    /// The high stands, from the stage outwards.
    std::vector<Tier> tiers;
    std::vector<Block> blocks;

    SeatingPlan();

    /// The ground is level near the stage. Between the radii `SlopeFrom` and `SlopeTo`, it rises by `Slope`
    /// metres per metre.
    static constexpr float SlopeFrom = 12.6f, SlopeTo = 31, Slope = 0.165f;
    static float GroundAt(float radius) {
        return Slope * (std::min(std::max(radius, SlopeFrom), SlopeTo) - SlopeFrom);
    }
    /// Returns the height of the ground in any direction. `side`: angle from the middle of the audience, in
    /// degrees. Up to 80 degrees, the height is GroundAt(radius). From there, it falls, and from 104 degrees
    /// on, beside and behind the stage, the ground is level.
    static float GroundAt(float radius, float side);
    /// Direction from the stage to the middle of the audience, in degrees from the x axis towards the z axis.
    static constexpr float AudienceDirection = 270;
    /// Angles in degrees. `StandsHalfAngle`: from the middle of the audience to each end of the near stands
    /// and the ring stands. `Sector`: a sector of the stands, with the aisle at its end. `Aisle`: the aisle
    /// alone.
    static constexpr float StandsHalfAngle = 120, Sector = 15, Aisle = 1.8f;
    /// Depth of a row in the near stands and in the ring stands, in metres.
    static constexpr float NearDepth = 0.85f, RingDepth = 0.8f;
    static constexpr int Tiers = 3, BlocksInTier = 16;
    /// Number of people in a block of the high stands.
    static constexpr int PeopleInBlock = 417;

    /// Returns the point `radius` metres from the stage's middle. `degrees` is the direction to the point,
    /// from the x axis towards the z axis.
    static Vector3 FromPolar(float radius, float degrees, float height = 0);

private:
    void AddParterre();
    void AddNearStands();
    void AddRingStands();
    void AddHighStands();
};

}  // namespace content
