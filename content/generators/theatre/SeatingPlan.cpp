#include "content/generators/theatre/SeatingPlan.h"

#include <algorithm>
#include <cmath>

#include "client/venue/seats/CustomSeats.h"
#include "outside/looks/Chance.h"

namespace content {

namespace {

/// Returns a seat that faces the middle of the stage.
PlaceAndTurn SeatFacingStage(Vector3 position) {
    return {position, std::atan2(-position.x, -position.z) / engine::DegreesToRadians};
}

Vector3 Rounded(Vector3 v) {
    const auto part = [](float value) { return std::round(value * 1000) / 1000; };
    return {part(v.x), part(v.y), part(v.z)};
}

}  // namespace

Vector3 SeatingPlan::FromPolar(float radius, float degrees, float height) {
    return {std::cos(degrees * engine::DegreesToRadians) * radius, height,
            std::sin(degrees * engine::DegreesToRadians) * radius};
}

SeatingPlan::SeatingPlan() {
    AddParterre();
    AddNearStands();
    AddRingStands();
    AddHighStands();
}

void SeatingPlan::AddParterre() {
    constexpr int Rows = 18, Sections = 5;
    constexpr float First = 13.2f, Depth = 0.95f, Wide = 0.62f, Section = 31.2f, HalfAisle = 0.65f;
    std::vector<size_t> best;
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
                if (section == Sections / 2 && row >= Rows / 2 - 1 && row <= Rows / 2 + 1)
                    best.push_back(chairs.size());
                chairs.push_back(SeatFacingStage(
                    FromPolar(radius, middle + along / radius / engine::DegreesToRadians, GroundAt(radius))));
            }
        }
    }
    // Sort the seats for users: first the middle row, from its middle outwards, then the two rows next to it
    // together, also from the middle outwards.
    const float row = First + Depth * (Rows / 2);
    const auto rank = [&](size_t chair) {
        const Vector3 place = chairs[chair].position;
        return 100 * std::round(std::fabs(std::hypot(place.x, place.z) - row)) + std::fabs(place.x + 0.01f);
    };
    std::sort(best.begin(), best.end(), [&](size_t a, size_t b) { return rank(a) < rank(b); });
    userChairs = std::move(best);
}

void SeatingPlan::AddNearStands() {
    constexpr int Rows = 7;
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
    constexpr float Wide = 0.5f, Span = Sector;
    const std::vector<float> radii{40.0f, 50.4f, 52.4f, 62.8f}, heights{6.7f, 10.9f, 11.5f, 15.7f};
    const int all = static_cast<int>(360 / Span), kept = static_cast<int>(2 * StandsHalf / Span);
    const int first = static_cast<int>((AudienceDirection - StandsHalf) / Span);
    int length = 0;
    float last = 0;
    for (stSeat seat :
         CustomSeats::generateCircleSeats(radii, RingDepth, Wide, heights, Sector - Aisle, Aisle, length)) {
        const float radius = std::hypot(seat.pos.x, seat.pos.z);
        if (std::fabs(radius - last) > RingDepth / 2) ringRows.push_back({radius, seat.pos.y});
        last = radius;
        const int band = radius > radii[1] + RingDepth ? 1 : 0, sector = seat.rid - band * all;
        // generateCircleSeats() continues beyond a full circle. Skip the seats that overlap others, and those
        // on the side of the lake.
        const int place = (sector - first + all) % all;
        if (sector >= all || place >= kept) continue;
        seat.rid = band * kept + place;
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
        const auto other =
            static_cast<float>(std::floor(8 * outside::looks::Chance(static_cast<uint64_t>(seat.id)).Next()));
        seat.dirToCenter = Rounded(Quaternion::Euler({0, 45 * other, 0}) * way.Horizontal().Normalised());
    }
    ring.length = 2 * kept;
}

/// Adds the high stands, which consist of blocks. CustomSeats arranges the people of a block as in a larger
/// hall: in 46 rows on a slope, which curve around that hall's stage. This function scales the blocks, so
/// that the rows curve around this theatre's stage, and continue from block to block.
void SeatingPlan::AddHighStands() {
    constexpr float HalfWidth = 13 * 46 * 0.5f, Gap = 1.6f, Steep = 0.27f;
    const Vector3 side = CustomSeats::mapSeatToCurveSpace(HalfWidth, 0),
                  back = CustomSeats::mapSeatToCurveSpace(0, HalfWidth);
    // Dimensions of a block before scaling. `bend`: distance from the stage to the middle of the block.
    // `blockAngle`: angle of the block as seen from the stage, in radians.
    const float half = 2 * std::atan2(-side.y, side.x), bend = side.x / std::sin(half), blockAngle = 2 * half;
    const float wanted = 2 * (StandsHalf + 2.5f) / BlocksInTier * engine::DegreesToRadians;
    const float depth = back.y / bend, narrower = wanted / blockAngle;
    float from = 64.4f, foot = 16.4f;
    for (int tier = 0; tier < Tiers; ++tier) {
        // If a block gets narrower by a factor, its depth must shrink by the square of that factor.
        // Otherwise, its rows would no longer be arcs around the stage.
        const float inward = depth * narrower * narrower, distance = from / (1 - inward);
        const float deep = distance / bend * narrower * narrower, wide = distance / bend * narrower;
        const float rise = 2 * inward * distance * Steep, high = rise / (2 * back.z);
        tiers.push_back({from, distance * (1 + inward), foot, foot + rise});
        for (int i = 0; i < BlocksInTier; ++i) {
            const float middle = AudienceDirection + wanted / engine::DegreesToRadians *
                                                         (static_cast<float>(i) - (BlocksInTier - 1) / 2.0f);
            blocks.push_back({FromPolar(distance, middle, foot + rise / 2), -middle, {deep, high, wide}});
        }
        from = tiers.back().to + Gap;
        foot = tiers.back().top + 0.6f;
    }
}

}  // namespace content
