#include "content/generators/theatre/SeatingPlan.h"

#include <algorithm>
#include <cmath>

#include "client/venue/seats/CustomSeats.h"
#include "content/generators/shape/Field.h"
#include "outside/looks/Chance.h"

namespace content {

namespace {

/// Returns a seat that faces the middle of the stage.
PlaceAndTurn SeatFacingStage(Vector3 position) {
    return {position, std::atan2(-position.x, -position.z) / engine::DegreesToRadians};
}

/// Returns the angle that an arc covers on a circle, in degrees. `length` and `radius` are in metres.
float ArcDegrees(float length, float radius) { return length / radius / engine::DegreesToRadians; }

/// Rounds a position to millimetres, so that the file with the seats gets shorter.
Vector3 Rounded(Vector3 v) {
    const auto part = [](float value) { return std::round(value * 1000) / 1000; };
    return {part(v.x), part(v.y), part(v.z)};
}

/// A block of the hall for which CustomSeats arranges people. This hall is larger than the theatre.
struct HallBlock {
    /// Distance from the hall's stage to the middle of the block, in metres.
    float distance;
    /// Angle of the block as seen from the hall's stage, in radians.
    float angle;
    /// Half the depth of the block, and half the height by which it rises, in metres.
    float halfDepth, halfRise;
};

/// Calculates the dimensions of a block from the positions of two of its seats. In these positions, x points
/// to the side, y to the back and z upwards, and the block's middle is at the origin.
HallBlock MeasureHallBlock() {
    const Vector3 rowEnd = CustomSeats::mapSeatToCurveSpace(CustomSeats::HalfBlockWidth, 0),
                  backRow = CustomSeats::mapSeatToCurveSpace(0, CustomSeats::HalfBlockWidth);
    // The block's middle row is an arc around the stage, from the origin to `rowEnd` on one side. A straight
    // line between these two points slopes by half the angle that this arc covers.
    const float halfAngle = 2 * std::atan2(-rowEnd.y, rowEnd.x);
    return {.distance = rowEnd.x / std::sin(halfAngle),
            .angle = 2 * halfAngle,
            .halfDepth = backRow.y,
            .halfRise = backRow.z};
}

}  // namespace

/// Returns the point `radius` metres from the stage's middle. `degrees` is the direction to the point, from
/// the x axis towards the z axis.
Vector3 SeatingPlan::FromPolar(float radius, float degrees, float height) {
    return {std::cos(degrees * engine::DegreesToRadians) * radius, height,
            std::sin(degrees * engine::DegreesToRadians) * radius};
}

/// Returns the height of the ground. `side`: angle from the middle of the audience, in degrees. Beside and
/// behind the stage, the ground is level.
float SeatingPlan::GroundAt(float radius, float side) {
    return GroundAt(radius) * (1 - SmoothStep(80, 104, std::fabs(side)));
}

SeatingPlan::SeatingPlan() {
    AddParterre();
    AddNearStands();
    AddRingStands();
    AddHighStands();
}

/// Adds the chairs in front of the stage, and chooses those for users.
void SeatingPlan::AddParterre() {
    constexpr int Rows = 18, Sections = 5;
    // All lengths are in metres.
    constexpr float FirstRadius = 13.2f, RowDepth = 0.95f, SeatWidth = 0.62f;
    // `SectionAngle`: angle of a section with its aisle, in degrees. `HalfAisle`: half an aisle's width, in
    // metres.
    constexpr float SectionAngle = 31.2f, HalfAisle = 0.65f;
    for (int row = 0; row < Rows; ++row) {
        const float radius = FirstRadius + RowDepth * static_cast<float>(row);
        for (int section = 0; section < Sections; ++section) {
            const float direction =
                AudienceDirection + SectionAngle * (static_cast<float>(section) - (Sections - 1) / 2.0f);
            const float rowLength = radius * SectionAngle * engine::DegreesToRadians - 2 * HalfAisle;
            // Rows have alternately an even and an odd number of seats, so that people look between those in
            // front of them.
            int count = static_cast<int>(rowLength / SeatWidth);
            if (count % 2 != row % 2) --count;
            for (int i = 0; i < count; ++i) {
                const float fromMiddle =
                    SeatWidth * (static_cast<float>(i) - 0.5f * static_cast<float>(count - 1));
                // Users sit in the middle section, in the three middle rows.
                const bool isForUsers = section == Sections / 2 && row >= Rows / 2 - 1 && row <= Rows / 2 + 1;
                if (isForUsers) userChairs.push_back(chairs.size());
                chairs.push_back(SeatFacingStage(
                    FromPolar(radius, direction + ArcDegrees(fromMiddle, radius), GroundAt(radius))));
            }
        }
    }
    // Sort the seats for users: first the middle row, from its middle outwards, then the two rows next to it
    // together, also from the middle outwards.
    const float middleRow = FirstRadius + RowDepth * (Rows / 2);
    const auto rank = [&](size_t chair) {
        const Vector3 position = chairs[chair].position;
        // Rows are about a metre apart, so the rounded distance in metres is the number of rows.
        const float rowsAway = std::round(std::fabs(std::hypot(position.x, position.z) - middleRow));
        // Of two seats that are equally far from the middle, the small offset puts the left one first.
        return 100 * rowsAway + std::fabs(position.x + 0.01f);
    };
    std::sort(userChairs.begin(), userChairs.end(), [&](size_t a, size_t b) { return rank(a) < rank(b); });
}

/// Adds the seats on the steps of the near stands, in sectors with an aisle at the end of each.
void SeatingPlan::AddNearStands() {
    constexpr int Rows = 7;
    // All lengths are in metres. `FirstRadius`, `FirstHeight`: position of the first row.
    constexpr float FirstRadius = 33.2f, FirstHeight = 3.3f, StepHeight = 0.40f, SeatWidth = 0.6f;
    for (int row = 0; row < Rows; ++row) {
        const float radius = FirstRadius + NearDepth * static_cast<float>(row),
                    floor = FirstHeight + StepHeight * static_cast<float>(row);
        nearRows.push_back({radius, floor});
        for (float sectorStart = AudienceDirection - StandsHalfAngle;
             sectorStart < AudienceDirection + StandsHalfAngle; sectorStart += Sector) {
            const float rowLength = radius * (Sector - Aisle) * engine::DegreesToRadians;
            const int count = static_cast<int>(rowLength / SeatWidth);
            for (int i = 0; i < count; ++i) {
                const float fromStart = SeatWidth * (static_cast<float>(i) + 0.5f);
                steps.push_back(
                    SeatFacingStage(FromPolar(radius, sectorStart + ArcDegrees(fromStart, radius), floor)));
            }
        }
    }
}

/// Adds the seats of the ring stands. CustomSeats arranges them in a full circle, of which only a part is
/// used.
void SeatingPlan::AddRingStands() {
    constexpr float SeatWidth = 0.5f;
    // The ring stands have two bands. Radii and heights at which each of them begins and ends:
    const std::vector<float> radii{40.0f, 50.4f, 52.4f, 62.8f}, heights{6.7f, 10.9f, 11.5f, 15.7f};
    // Numbers of sectors in a full circle and in the stands, and the sector at which the stands begin.
    const int sectorsInCircle = static_cast<int>(360 / Sector);
    const int sectorsInStands = static_cast<int>(2 * StandsHalfAngle / Sector);
    const int firstSector = static_cast<int>((AudienceDirection - StandsHalfAngle) / Sector);

    int regionCount = 0;  // set by generateCircleSeats(), but not needed
    float lastRadius = 0;
    for (stSeat seat : CustomSeats::generateCircleSeats(radii, RingDepth, SeatWidth, heights, Sector - Aisle,
                                                        Aisle, regionCount)) {
        const float radius = std::hypot(seat.pos.x, seat.pos.z);
        const bool beginsRow = std::fabs(radius - lastRadius) > RingDepth / 2;
        if (beginsRow) ringRows.push_back({radius, seat.pos.y});
        lastRadius = radius;

        // `rid` is the seat's region: a sector of one band. Those of the lower band come first.
        const bool isInUpperBand = radius > radii[1] + RingDepth;
        const int band = isInUpperBand ? 1 : 0;
        const int sector = seat.rid - band * sectorsInCircle;
        // generateCircleSeats() continues beyond a full circle. Skip the seats that overlap others, and those
        // on the side of the lake.
        const int sectorInStands = (sector - firstSector + sectorsInCircle) % sectorsInCircle;
        if (sector >= sectorsInCircle || sectorInStands >= sectorsInStands) continue;

        // Number the regions again, without those that were skipped.
        seat.rid = band * sectorsInStands + sectorInStands;
        for (Vector3* point : {&seat.pos, &seat.posEn, &seat.posEx, &seat.dirToCenter})
            *point = Rounded(*point);
        ring.seats.push_back(seat);
    }
    std::stable_sort(ring.seats.begin(), ring.seats.end(),
                     [](const stSeat& a, const stSeat& b) { return a.rid < b.rid; });
    for (size_t i = 0; i < ring.seats.size(); ++i) {
        stSeat& seat = ring.seats[i];
        seat.id = static_cast<int32_t>(i);
        // RenderQuads draws these people. The direction of a seat decides which of the eight rows of the
        // sprite sheet it uses, and each row shows a different person; see WriteQuadSheet(). So turn the
        // seats by random eighths of a circle, and neighbours look different.
        const Vector3 toUsers = chairs[userChairs.front()].position - seat.pos;
        const auto eighths =
            static_cast<float>(std::floor(8 * outside::looks::Chance(static_cast<uint64_t>(seat.id)).Next()));
        seat.dirToCenter =
            Rounded(Quaternion::Euler({0, 45 * eighths, 0}) * toUsers.Horizontal().Normalised());
    }
    ring.length = 2 * sectorsInStands;  // the number of regions
}

/// Adds the high stands, which consist of blocks. CustomSeats arranges the people of a block as in a larger
/// hall: in 46 rows on a slope, which curve around that hall's stage. This function scales the blocks, so
/// that the rows curve around this theatre's stage, and continue from block to block.
void SeatingPlan::AddHighStands() {
    // `TierGap`, `TierStep`: distance and difference in height between two tiers, in metres. `Steepness`: how
    // many metres a tier rises per metre. `HalfAngle`: angle from the middle of the audience to the end
    // of the last block on each side, in degrees.
    constexpr float TierGap = 1.6f, TierStep = 0.6f, Steepness = 0.27f, HalfAngle = StandsHalfAngle + 2.5f;
    const HallBlock hall = MeasureHallBlock();
    // The angle that a block gets in this theatre, in radians, and the factor by which it gets narrower.
    const float blockAngle = 2 * HalfAngle / BlocksInTier * engine::DegreesToRadians;
    const float narrowing = blockAngle / hall.angle;
    // Half the depth of a block, as a part of its distance from the stage. If a block gets narrower by a
    // factor, its depth must shrink by the square of that factor. Otherwise, its rows would no longer be arcs
    // around the stage.
    const float relativeHalfDepth = hall.halfDepth / hall.distance * narrowing * narrowing;

    // Radius and height of the tier's lower edge. The first tier begins just behind the ring stands.
    float from = 64.4f, foot = 16.4f;
    for (int tier = 0; tier < Tiers; ++tier) {
        // Distance from the stage to the middle of the tier.
        const float distance = from / (1 - relativeHalfDepth);
        const float rise = 2 * relativeHalfDepth * distance * Steepness;
        tiers.push_back({from, distance * (1 + relativeHalfDepth), foot, foot + rise});

        // The block's x points away from the stage, y upwards, and z along the rows.
        const float enlargement = distance / hall.distance;
        const Vector3 scale{enlargement * narrowing * narrowing, rise / (2 * hall.halfRise),
                            enlargement * narrowing};
        for (int i = 0; i < BlocksInTier; ++i) {
            const float direction =
                AudienceDirection +
                blockAngle / engine::DegreesToRadians * (static_cast<float>(i) - (BlocksInTier - 1) / 2.0f);
            // The angle of a turn grows clockwise, seen from above, that of a direction the other way round.
            blocks.push_back({.position = FromPolar(distance, direction, foot + rise / 2),
                              .turn = -direction,
                              .scale = scale});
        }
        from = tiers.back().to + TierGap;
        foot = tiers.back().top + TierStep;
    }
}

}  // namespace content
