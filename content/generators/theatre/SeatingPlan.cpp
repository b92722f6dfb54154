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

/// Rounds a position to millimetres.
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

HallBlock MeasureHallBlock() {
    const Vector3 end = CustomSeats::mapSeatToCurveSpace(CustomSeats::HalfBlockWidth, 0),
                  back = CustomSeats::mapSeatToCurveSpace(0, CustomSeats::HalfBlockWidth);
    // The block's middle row is an arc around the stage, with its middle at the origin and with `end` at one
    // end.
    const float halfAngle = 2 * std::atan2(-end.y, end.x);
    return {end.x / std::sin(halfAngle), 2 * halfAngle, back.y, back.z};
}

}  // namespace

Vector3 SeatingPlan::FromPolar(float radius, float degrees, float height) {
    return {std::cos(degrees * engine::DegreesToRadians) * radius, height,
            std::sin(degrees * engine::DegreesToRadians) * radius};
}

float SeatingPlan::GroundAt(float radius, float side) {
    return GroundAt(radius) * (1 - SmoothStep(80, 104, std::fabs(side)));
}

SeatingPlan::SeatingPlan() {
    AddParterre();
    AddNearStands();
    AddRingStands();
    AddHighStands();
}

void SeatingPlan::AddParterre() {
    constexpr int Rows = 18, Sections = 5;
    // `First`: radius of the first row. `Depth`: depth of a row. `Wide`: width of a seat. All are in metres.
    constexpr float First = 13.2f, Depth = 0.95f, Wide = 0.62f;
    // `Section`: angle of a section with its aisle, in degrees. `HalfAisle`: half an aisle's width, in
    // metres.
    constexpr float Section = 31.2f, HalfAisle = 0.65f;
    for (int row = 0; row < Rows; ++row) {
        const float radius = First + Depth * static_cast<float>(row);
        for (int section = 0; section < Sections; ++section) {
            const float middle =
                AudienceDirection + Section * (static_cast<float>(section) - (Sections - 1) / 2.0f);
            const float length = radius * Section * engine::DegreesToRadians - 2 * HalfAisle;
            // Rows have alternately an even and an odd number of seats, so that people look between those in
            // front of them.
            int count = static_cast<int>(length / Wide);
            if (count % 2 != row % 2) --count;
            for (int i = 0; i < count; ++i) {
                const float along = Wide * (static_cast<float>(i) - 0.5f * static_cast<float>(count - 1));
                // Users sit in the middle section, in the three middle rows.
                const bool isForUsers = section == Sections / 2 && row >= Rows / 2 - 1 && row <= Rows / 2 + 1;
                if (isForUsers) userChairs.push_back(chairs.size());
                chairs.push_back(SeatFacingStage(
                    FromPolar(radius, middle + along / radius / engine::DegreesToRadians, GroundAt(radius))));
            }
        }
    }
    // Sort the seats for users: first the middle row, from its middle outwards, then the two rows next to it
    // together, also from the middle outwards.
    const float middleRow = First + Depth * (Rows / 2);
    const auto rank = [&](size_t chair) {
        const Vector3 position = chairs[chair].position;
        const float rowsAway = std::round(std::fabs(std::hypot(position.x, position.z) - middleRow));
        // The small offset decides between two seats that are equally far from the middle.
        return 100 * rowsAway + std::fabs(position.x + 0.01f);
    };
    std::sort(userChairs.begin(), userChairs.end(), [&](size_t a, size_t b) { return rank(a) < rank(b); });
}

void SeatingPlan::AddNearStands() {
    constexpr int Rows = 7;
    // Radius and height of the first row, height of a step, and width of a seat, in metres.
    constexpr float First = 33.2f, Foot = 3.3f, Rise = 0.40f, Wide = 0.6f;
    for (int row = 0; row < Rows; ++row) {
        const float radius = First + NearDepth * static_cast<float>(row),
                    floor = Foot + Rise * static_cast<float>(row);
        nearRows.push_back({radius, floor});
        for (float sector = AudienceDirection - StandsHalf; sector < AudienceDirection + StandsHalf;
             sector += Sector) {
            const float length = radius * (Sector - Aisle) * engine::DegreesToRadians;
            const int count = static_cast<int>(length / Wide);
            for (int i = 0; i < count; ++i) {
                const float along = Wide * (static_cast<float>(i) + 0.5f);
                steps.push_back(SeatFacingStage(
                    FromPolar(radius, sector + along / radius / engine::DegreesToRadians, floor)));
            }
        }
    }
}

void SeatingPlan::AddRingStands() {
    constexpr float Wide = 0.5f;
    // The ring stands have two bands. Radii and heights at which each of them begins and ends:
    const std::vector<float> radii{40.0f, 50.4f, 52.4f, 62.8f}, heights{6.7f, 10.9f, 11.5f, 15.7f};
    // Numbers of sectors in a full circle and in the stands, and the sector at which the stands begin.
    const int sectorsInCircle = static_cast<int>(360 / Sector);
    const int sectorsInStands = static_cast<int>(2 * StandsHalf / Sector);
    const int firstSector = static_cast<int>((AudienceDirection - StandsHalf) / Sector);

    int regionCount = 0;  // set by generateCircleSeats(), but not needed
    float lastRadius = 0;
    for (stSeat seat : CustomSeats::generateCircleSeats(radii, RingDepth, Wide, heights, Sector - Aisle,
                                                        Aisle, regionCount)) {
        const float radius = std::hypot(seat.pos.x, seat.pos.z);
        const bool beginsRow = std::fabs(radius - lastRadius) > RingDepth / 2;
        if (beginsRow) ringRows.push_back({radius, seat.pos.y});
        lastRadius = radius;

        // `rid` counts the sectors of both bands, those of the lower band first.
        const int band = radius > radii[1] + RingDepth ? 1 : 0;
        const int sector = seat.rid - band * sectorsInCircle;
        // generateCircleSeats() continues beyond a full circle. Skip the seats that overlap others, and those
        // on the side of the lake.
        const int sectorInStands = (sector - firstSector + sectorsInCircle) % sectorsInCircle;
        if (sector >= sectorsInCircle || sectorInStands >= sectorsInStands) continue;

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
        // RenderQuads, which draws these people, chooses a row of the sprite sheet by the direction of the
        // seat. Each row shows a different person; see WriteSheets(). So turn the seats by random eighths of
        // a circle: neighbours then look different.
        const Vector3 way = chairs[userChairs.front()].position - seat.pos;
        const auto eighths =
            static_cast<float>(std::floor(8 * outside::looks::Chance(static_cast<uint64_t>(seat.id)).Next()));
        seat.dirToCenter = Rounded(Quaternion::Euler({0, 45 * eighths, 0}) * way.Horizontal().Normalised());
    }
    ring.length = 2 * sectorsInStands;
}

/// Adds the high stands, which consist of blocks. CustomSeats arranges the people of a block as in a larger
/// hall: in 46 rows on a slope, which curve around that hall's stage. This function scales the blocks, so
/// that the rows curve around this theatre's stage, and continue from block to block.
void SeatingPlan::AddHighStands() {
    // `Gap`: distance between two tiers, in metres. `Steep`: how many metres the stands rise per metre.
    constexpr float Gap = 1.6f, Steep = 0.27f;
    const HallBlock hall = MeasureHallBlock();
    // The angle that a block gets in this theatre, in radians, and the factor by which it gets narrower.
    const float angle = 2 * (StandsHalf + 2.5f) / BlocksInTier * engine::DegreesToRadians;
    const float narrowing = angle / hall.angle;
    // Half the depth of a block, as a part of its distance from the stage. If a block gets narrower by a
    // factor, its depth must shrink by the square of that factor. Otherwise, its rows would no longer be arcs
    // around the stage.
    const float halfDepth = hall.halfDepth / hall.distance * narrowing * narrowing;

    // Radius and height of the lower edge of the tier.
    float from = 64.4f, foot = 16.4f;
    for (int tier = 0; tier < Tiers; ++tier) {
        // Distance from the stage to the middle of the tier.
        const float distance = from / (1 - halfDepth);
        const float rise = 2 * halfDepth * distance * Steep;
        tiers.push_back({from, distance * (1 + halfDepth), foot, foot + rise});

        // The block's x points away from the stage, y upwards, and z along the rows.
        const float size = distance / hall.distance;
        const Vector3 scale{size * narrowing * narrowing, rise / (2 * hall.halfRise), size * narrowing};
        for (int i = 0; i < BlocksInTier; ++i) {
            const float middle = AudienceDirection + angle / engine::DegreesToRadians *
                                                         (static_cast<float>(i) - (BlocksInTier - 1) / 2.0f);
            blocks.push_back({FromPolar(distance, middle, foot + rise / 2), -middle, scale});
        }
        from = tiers.back().to + Gap;
        foot = tiers.back().top + 0.6f;
    }
}

}  // namespace content
