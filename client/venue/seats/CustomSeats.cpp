#include "client/venue/seats/CustomSeats.h"

#include <algorithm>
#include <cmath>

using engine::DegreesToRadians;
using engine::Vector3;

namespace {

/// Distance that people walk in one cycle of the animation, in metres.
constexpr float WalkCycle = 1.8f;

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

}  // namespace

Vector3 CustomSeats::mapSeatToCurveSpace(float x, float y) {
    constexpr float FrontRadius = 166.568f;
    const float angle = x * 0.2617994f / 500;
    const float radius = y * 24.432f / 300 + FrontRadius;
    return {radius * std::sin(angle), radius * std::cos(angle) - FrontRadius, y * 8.8925f / 300};
}

std::vector<stSeat> CustomSeats::generateSeatsNewConference(int num, int rows, int cols, float seatSpacing) {
    std::vector<stSeat> seats;
    seats.reserve(static_cast<size_t>(std::max(num * rows * cols, 0)));
    for (int region = 0; region < num; ++region) {
        for (int row = 0; row < rows; ++row) {
            const float shift = 200 * std::sin(10.1f * static_cast<float>(row));
            const float y = (static_cast<float>(row) + 0.5f) * seatSpacing - 299;
            for (int column = 0; column < cols; ++column) {
                const float x = (static_cast<float>(column) + 0.5f) * seatSpacing + 151 - 450 + shift;
                AddSeat(seats, region, column, row, mapSeatToCurveSpace(x, y));
            }
        }
    }
    return seats;
}

std::vector<stSeat> CustomSeats::generateSeatsNewVask(int num, int rows, int cols, float theta0, float theta1,
                                                      float R1, float R2, float Y1, float Y2) {
    const float start = theta0 * DegreesToRadians;
    const float turn = (theta1 - theta0) * DegreesToRadians / static_cast<float>(cols);
    const float depth = (R2 - R1) / static_cast<float>(rows), rise = (Y2 - Y1) / static_cast<float>(rows);
    const float middle = (R1 + R2) / 2, level = (Y1 + Y2) / 2;
    std::vector<stSeat> seats;
    for (int region = 0; region < num; ++region) {
        for (int column = 0; column < cols; ++column) {
            const float angle = start + turn * static_cast<float>(column);
            for (int row = 0; row < rows; ++row) {
                const float radius = R1 + depth * static_cast<float>(row);
                AddSeat(seats, region, row, column,
                        {std::cos(angle) * radius - middle, rise * static_cast<float>(row) + Y1 - level,
                         std::sin(angle) * radius});
            }
        }
    }
    return seats;
}

std::vector<stSeat> CustomSeats::generateCircleSeats(const std::vector<float>& Rs, float dR, float seatSize,
                                                     const std::vector<float>& Ys, float regionTheta,
                                                     float thetaseg, int& flowlength) {
    flowlength = 1;
    std::vector<stSeat> seats;
    if (Rs.size() < 2 || Ys.size() < Rs.size() || dR <= 0 || seatSize <= 0 || regionTheta + thetaseg <= 0)
        return seats;
    const int sectors = static_cast<int>(360 / (regionTheta + thetaseg));
    const float sector = regionTheta * DegreesToRadians, span = (regionTheta + thetaseg) * DegreesToRadians;

    for (size_t band = 0; band + 1 < Rs.size(); band += 2) {
        int rows = 0;
        for (float radius = Rs[band]; radius <= Rs[band + 1]; radius += dR) ++rows;
        const float rise = rows > 0 ? (Ys[band + 1] - Ys[band]) / static_cast<float>(rows) : 0;
        int row = 0;
        for (float radius = Rs[band]; radius <= Rs[band + 1]; radius += dR, ++row) {
            const float height = Ys[band] + rise * static_cast<float>(row);
            const auto at = [&](float angle) {
                return Vector3{radius * std::cos(angle), height, radius * std::sin(angle)};
            };
            const int count = static_cast<int>(sector * static_cast<float>(sectors) * radius / seatSize);
            float angle = 0;
            for (int k = 0; k < count; ++k) {
                angle += seatSize / radius;
                int s = static_cast<int>(angle / span);
                float begin = span * static_cast<float>(s);
                // If this seat would be in an aisle, move it to the start of the next sector.
                if (angle > begin + sector) angle = begin = span * static_cast<float>(++s);
                stSeat& seat = AddSeat(seats, s + sectors * (static_cast<int>(band) / 2), row, k, at(angle));
                seat.posEn = at(begin);
                seat.posEx = at(begin + sector);
                seat.ncycleEn = static_cast<int32_t>(Distance(seat.pos, seat.posEn) / WalkCycle);
                seat.ncycleEx = static_cast<int32_t>(Distance(seat.pos, seat.posEx) / WalkCycle);
                flowlength = std::max(flowlength, seat.rid + 1);
            }
        }
    }
    return seats;
}

std::vector<stSeat> CustomSeats::generateCircleSeats(float R1, float R2, float dR, float seatSize, float Y1,
                                                     float Y2, float regionTheta) {
    std::vector<stSeat> seats;
    if (R1 <= 0 || dR <= 0 || seatSize <= 0 || regionTheta <= 0) return seats;
    int rings = 0;
    for (float radius = R1; radius <= R2; radius += dR) ++rings;
    const float region = regionTheta * DegreesToRadians;
    int ring = 0;
    for (float radius = R1; radius <= R2; radius += dR, ++ring) {
        const float height = Y1 + static_cast<float>(ring) * (Y2 - Y1) / static_cast<float>(rings);
        const auto at = [&](float angle) {
            return Vector3{radius * std::cos(angle), height, radius * std::sin(angle)};
        };
        const int count = static_cast<int>(2 * static_cast<float>(M_PI) * radius / seatSize);
        float angle = 0;
        for (int k = 0; k < count; ++k) {
            angle += seatSize / radius;
            stSeat& seat = AddSeat(seats, static_cast<int>(angle / region), ring, k, at(angle));
            seat.posEn = at(angle - WalkCycle / radius);
            seat.posEx = at(angle + WalkCycle / radius);
            seat.dirToCenter = (-seat.pos).Normalised();
        }
    }
    return seats;
}
