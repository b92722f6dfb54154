#include "client/venue/seats/CustomSeats.h"

#include <algorithm>
#include <cmath>

using engine::DegreesToRadians;
using engine::Vector3;

namespace {

/// Distance that people walk in one cycle of the animation.
constexpr float MetresPerWalkCycle = 1.8f;

/// A row of seats on a circle around the venue's vertical axis.
struct SeatRing {
    float radius, height;

    /// Returns the point on the ring at an angle in radians.
    Vector3 At(float angle) const { return {radius * std::cos(angle), height, radius * std::sin(angle)}; }
};

/// Returns how many rings there are from one radius to another.
int CountRings(float innerRadius, float outerRadius, float distance) {
    int rings = 0;
    for (float radius = innerRadius; radius <= outerRadius; radius += distance) ++rings;
    return rings;
}

/// Appends a seat that faces the venue's vertical axis. `i` and `j`: its column and row in the region or, in
/// fans and rings, its row and column. The way to and from the seat has no length, unless the caller
/// changes `posEn` or `posEx`.
stSeat& AddSeat(std::vector<stSeat>& seats, int region, int i, int j, const Vector3& position) {
    stSeat seat;
    seat.id = static_cast<int32_t>(seats.size());
    seat.rid = region;
    seat.i = i;
    seat.j = j;
    seat.pos = seat.posEn = seat.posEx = position;
    seat.dirToCenter = (-position.Horizontal()).Normalised();
    return seats.emplace_back(seat);
}

/// How seats are distributed along a ring. Sectors and aisles take turns: a sector begins at angle 0, and an
/// aisle follows it. Angles are in radians.
struct RingLayout {
    int sectors;
    float sectorWidth, sectorAndAisleWidth;
    /// Distance between two seats in metres.
    float seatSize;
};

/// Appends the seats of a ring. Its sectors belong to the regions from `firstRegion` on.
void AddRingSeats(std::vector<stSeat>& seats, const SeatRing& ring, int row, int firstRegion,
                  const RingLayout& layout) {
    const int seatCount = static_cast<int>(layout.sectorWidth * static_cast<float>(layout.sectors) *
                                           ring.radius / layout.seatSize);
    // Go around the ring, from seat to seat. Leave out the aisles.
    float angle = 0;
    for (int column = 0; column < seatCount; ++column) {
        angle += layout.seatSize / ring.radius;
        int sector = static_cast<int>(angle / layout.sectorAndAisleWidth);
        float sectorBegin = layout.sectorAndAisleWidth * static_cast<float>(sector);

        const bool isInAisle = angle > sectorBegin + layout.sectorWidth;
        if (isInAisle) {
            // Move the seat to the start of the next sector.
            ++sector;
            sectorBegin = layout.sectorAndAisleWidth * static_cast<float>(sector);
            angle = sectorBegin;
        }

        stSeat& seat = AddSeat(seats, firstRegion + sector, row, column, ring.At(angle));
        // People come by the aisle at one end of the sector, and leave by the aisle at the other end.
        seat.posEn = ring.At(sectorBegin);
        seat.posEx = ring.At(sectorBegin + layout.sectorWidth);
        // On longer ways, the walk cycle is repeated.
        seat.ncycleEn = static_cast<int32_t>(Distance(seat.pos, seat.posEn) / MetresPerWalkCycle);
        seat.ncycleEx = static_cast<int32_t>(Distance(seat.pos, seat.posEx) / MetresPerWalkCycle);
    }
}

}  // namespace

Vector3 CustomSeats::mapSeatToCurveSpace(float x, float y) {
    // In the flat layout, 500 units to the side are 15 degrees around the stage. 300 units to the back are
    // 24.4 m in that direction, and 8.9 m upwards.
    constexpr float FrontRadius = 166.568f;
    const float angle = x * 0.2617994f / 500;
    const float radius = y * 24.432f / 300 + FrontRadius;
    return {radius * std::sin(angle), radius * std::cos(angle) - FrontRadius, y * 8.8925f / 300};
}

std::vector<stSeat> CustomSeats::generateSeatsNewConference(int blocks, int rows, int columns,
                                                            float seatSpacing) {
    std::vector<stSeat> seats;
    seats.reserve(static_cast<size_t>(std::max(blocks * rows * columns, 0)));
    for (int block = 0; block < blocks; ++block) {
        for (int row = 0; row < rows; ++row) {
            // Shift each row sideways by a different distance, up to 200 units of the flat layout.
            const float shift = 200 * std::sin(10.1f * static_cast<float>(row));
            const float y = (static_cast<float>(row) + 0.5f) * seatSpacing - HalfBlockWidth;
            for (int column = 0; column < columns; ++column) {
                // Like HalfBlockWidth above, 151 - 450 = -299 puts the block's middle at the origin.
                const float x = (static_cast<float>(column) + 0.5f) * seatSpacing + 151 - 450 + shift;
                AddSeat(seats, block, column, row, mapSeatToCurveSpace(x, y));
            }
        }
    }
    return seats;
}

std::vector<stSeat> CustomSeats::generateSeatsNewVask(int blocks, int rows, int columns, float firstAngle,
                                                      float lastAngle, float frontRadius, float backRadius,
                                                      float frontHeight, float backHeight) {
    const float startAngle = firstAngle * DegreesToRadians;
    const float anglePerColumn = (lastAngle - firstAngle) * DegreesToRadians / static_cast<float>(columns);
    const float radiusPerRow = (backRadius - frontRadius) / static_cast<float>(rows);
    const float heightPerRow = (backHeight - frontHeight) / static_cast<float>(rows);
    const float middleRadius = (frontRadius + backRadius) / 2, middleHeight = (frontHeight + backHeight) / 2;

    std::vector<stSeat> seats;
    for (int block = 0; block < blocks; ++block) {
        for (int column = 0; column < columns; ++column) {
            const float angle = startAngle + anglePerColumn * static_cast<float>(column);
            for (int row = 0; row < rows; ++row) {
                const float radius = frontRadius + radiusPerRow * static_cast<float>(row);
                // Put the middle of the block at the origin. This assumes that the middle is at angle 0, on
                // the x axis.
                const Vector3 position{std::cos(angle) * radius - middleRadius,
                                       heightPerRow * static_cast<float>(row) + frontHeight - middleHeight,
                                       std::sin(angle) * radius};
                AddSeat(seats, block, row, column, position);
            }
        }
    }
    return seats;
}

std::vector<stSeat> CustomSeats::generateCircleSeats(const std::vector<float>& radii, float ringDistance,
                                                     float seatSize, const std::vector<float>& heights,
                                                     float sectorAngle, float aisleAngle, int& regionCount) {
    regionCount = 1;
    std::vector<stSeat> seats;
    const bool hasBands = radii.size() >= 2 && heights.size() >= radii.size();
    if (!hasBands || ringDistance <= 0 || seatSize <= 0 || sectorAngle + aisleAngle <= 0) return seats;
    const RingLayout layout{.sectors = static_cast<int>(360 / (sectorAngle + aisleAngle)),
                            .sectorWidth = sectorAngle * DegreesToRadians,
                            .sectorAndAisleWidth = (sectorAngle + aisleAngle) * DegreesToRadians,
                            .seatSize = seatSize};

    // Two neighbouring values of `radii` and `heights` belong to each band: its inner and its outer edge.
    for (size_t inner = 0; inner + 1 < radii.size(); inner += 2) {
        const size_t outer = inner + 1;
        const int band = static_cast<int>(inner) / 2;
        const int rings = CountRings(radii[inner], radii[outer], ringDistance);
        const float heightPerRing =
            rings > 0 ? (heights[outer] - heights[inner]) / static_cast<float>(rings) : 0;
        int row = 0;
        for (float radius = radii[inner]; radius <= radii[outer]; radius += ringDistance, ++row) {
            const SeatRing ring{.radius = radius,
                                .height = heights[inner] + heightPerRing * static_cast<float>(row)};
            AddRingSeats(seats, ring, row, layout.sectors * band, layout);
        }
    }
    for (const stSeat& seat : seats) regionCount = std::max(regionCount, seat.rid + 1);
    return seats;
}

std::vector<stSeat> CustomSeats::generateCircleSeats(float innerRadius, float outerRadius, float ringDistance,
                                                     float seatSize, float innerHeight, float outerHeight,
                                                     float regionAngle) {
    std::vector<stSeat> seats;
    if (innerRadius <= 0 || ringDistance <= 0 || seatSize <= 0 || regionAngle <= 0) return seats;

    const int rings = CountRings(innerRadius, outerRadius, ringDistance);
    const float regionWidth = regionAngle * DegreesToRadians;
    int row = 0;
    for (float radius = innerRadius; radius <= outerRadius; radius += ringDistance, ++row) {
        const float height =
            innerHeight + static_cast<float>(row) * (outerHeight - innerHeight) / static_cast<float>(rings);
        const SeatRing ring{.radius = radius, .height = height};
        const int seatCount = static_cast<int>(2 * static_cast<float>(M_PI) * radius / seatSize);
        float angle = 0;
        for (int column = 0; column < seatCount; ++column) {
            angle += seatSize / radius;
            const int region = static_cast<int>(angle / regionWidth);
            stSeat& seat = AddSeat(seats, region, row, column, ring.At(angle));
            // People walk along the ring for one walk cycle: they come from one side of their seat, and leave
            // to the other.
            seat.posEn = ring.At(angle - MetresPerWalkCycle / radius);
            seat.posEx = ring.At(angle + MetresPerWalkCycle / radius);
            // In this layout, seats face the origin itself, not only the vertical axis as AddSeat() lets
            // them.
            seat.dirToCenter = (-seat.pos).Normalised();
        }
    }
    return seats;
}
