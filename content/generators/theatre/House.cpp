#include "content/generators/theatre/House.h"

#include <algorithm>
#include <cmath>

#include "client/venue/seats/CustomSeats.h"
#include "outside/looks/Chance.h"

namespace content {

namespace {

/// Everybody looks at the stage's middle.
StandPlace Seat(Vector3 place) { return {place, std::atan2(-place.x, -place.z) / engine::DegreesToRadians}; }

Vector3 Rounded(Vector3 v) {
    const auto part = [](float value) { return std::round(value * 1000) / 1000; };
    return {part(v.x), part(v.y), part(v.z)};
}

}  // namespace

Vector3 House::At(float radius, float degrees, float height) {
    return {std::cos(degrees * engine::DegreesToRadians) * radius, height,
            std::sin(degrees * engine::DegreesToRadians) * radius};
}

House::House() {
    AddParterre();
    AddNearStands();
    AddRingStands();
    AddHighStands();
}

void House::AddParterre() {
    constexpr int Rows = 18, Sections = 5;
    constexpr float First = 13.2f, Depth = 0.95f, Wide = 0.62f, Section = 31.2f, HalfAisle = 0.65f;
    std::vector<size_t> best;
    for (int row = 0; row < Rows; ++row) {
        const float radius = First + Depth * static_cast<float>(row);
        for (int section = 0; section < Sections; ++section) {
            const float middle = Middle + Section * (static_cast<float>(section) - (Sections - 1) / 2.0f);
            const float length = radius * Section * engine::DegreesToRadians - 2 * HalfAisle;
            // Those behind look between those in front.
            int count = static_cast<int>(length / Wide);
            if (count % 2 != row % 2) --count;
            for (int i = 0; i < count; ++i) {
                const float along = Wide * (static_cast<float>(i) - 0.5f * static_cast<float>(count - 1));
                if (section == Sections / 2 && row >= Rows / 2 - 1 && row <= Rows / 2 + 1)
                    best.push_back(chairs.size());
                chairs.push_back(
                    Seat(At(radius, middle + along / radius / engine::DegreesToRadians, GroundAt(radius))));
            }
        }
    }
    // The middle row first, and in a row from the middle outwards.
    const float row = First + Depth * (Rows / 2);
    const auto rank = [&](size_t chair) {
        const Vector3 place = chairs[chair].position;
        return 100 * std::round(std::fabs(std::hypot(place.x, place.z) - row)) + std::fabs(place.x + 0.01f);
    };
    std::sort(best.begin(), best.end(), [&](size_t a, size_t b) { return rank(a) < rank(b); });
    users = std::move(best);
}

void House::AddNearStands() {
    constexpr int Rows = 7;
    constexpr float First = 33.2f, Foot = 3.3f, Rise = 0.40f, Wide = 0.6f;
    for (int row = 0; row < Rows; ++row) {
        const float radius = First + NearDepth * static_cast<float>(row),
                    floor = Foot + Rise * static_cast<float>(row);
        nearRows.push_back({radius, floor});
        for (float sector = Middle - StandsHalf; sector < Middle + StandsHalf; sector += Sector) {
            const float length = radius * (Sector - Aisle) * engine::DegreesToRadians;
            const int count = static_cast<int>(length / Wide);
            for (int i = 0; i < count; ++i) {
                const float along = Wide * (static_cast<float>(i) + 0.5f);
                steps.push_back(Seat(At(radius, sector + along / radius / engine::DegreesToRadians, floor)));
            }
        }
    }
}

void House::AddRingStands() {
    constexpr float Wide = 0.5f, Span = Sector;
    const std::vector<float> radii{40.0f, 50.4f, 52.4f, 62.8f}, heights{6.7f, 10.9f, 11.5f, 15.7f};
    const int all = static_cast<int>(360 / Span), kept = static_cast<int>(2 * StandsHalf / Span);
    const int first = static_cast<int>((Middle - StandsHalf) / Span);
    int length = 0;
    float last = 0;
    for (stSeat seat :
         CustomSeats::generateCircleSeats(radii, RingDepth, Wide, heights, Sector - Aisle, Aisle, length)) {
        const float radius = std::hypot(seat.pos.x, seat.pos.z);
        if (std::fabs(radius - last) > RingDepth / 2) ringRows.push_back({radius, seat.pos.y});
        last = radius;
        const int band = radius > radii[1] + RingDepth ? 1 : 0, sector = seat.rid - band * all;
        // Nobody sits before the lake, nor a second time where a ring closes.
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
        // Seats that face the users by eighths of a turn more or less show other people; see WriteSheets().
        const Vector3 way = chairs[users.front()].position - seat.pos;
        const auto other =
            static_cast<float>(std::floor(8 * outside::looks::Chance(static_cast<uint64_t>(seat.id)).Next()));
        seat.dirToCenter = Rounded(Quaternion::Euler({0, 45 * other, 0}) * way.Level().Normalised());
    }
    ring.length = 2 * kept;
}

/// The hall's blocks are 46 rows on a slope that bends around a stage at their own distance. Each is shrunk
/// so that its rows go on in the next block, and meet the stage of this house.
void House::AddHighStands() {
    constexpr float HalfWidth = 13 * 46 * 0.5f, Gap = 1.6f, Steep = 0.27f;
    const Vector3 side = CustomSeats::mapSeatToCurveSpace(HalfWidth, 0),
                  back = CustomSeats::mapSeatToCurveSpace(0, HalfWidth);
    // How far the hall's own stage is from the middle of a block, and what angle the block takes there.
    const float half = 2 * std::atan2(-side.y, side.x), bend = side.x / std::sin(half), blockAngle = 2 * half;
    const float wanted = 2 * (StandsHalf + 2.5f) / BlocksInTier * engine::DegreesToRadians;
    const float depth = back.y / bend, narrower = wanted / blockAngle;
    float from = 64.4f, foot = 16.4f;
    for (int tier = 0; tier < Tiers; ++tier) {
        // Rows stay at the same part of their distance from the stage when the depth shrinks with the square
        // of the angle.
        const float inward = depth * narrower * narrower, distance = from / (1 - inward);
        const float deep = distance / bend * narrower * narrower, wide = distance / bend * narrower;
        const float rise = 2 * inward * distance * Steep, high = rise / (2 * back.z);
        tiers.push_back({from, distance * (1 + inward), foot, foot + rise});
        for (int i = 0; i < BlocksInTier; ++i) {
            const float middle = Middle + wanted / engine::DegreesToRadians *
                                              (static_cast<float>(i) - (BlocksInTier - 1) / 2.0f);
            blocks.push_back({At(distance, middle, foot + rise / 2), -middle, {deep, high, wide}});
        }
        from = tiers.back().to + Gap;
        foot = tiers.back().top + 0.6f;
    }
}

}  // namespace content
