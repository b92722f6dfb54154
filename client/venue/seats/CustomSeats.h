#pragma once

#include <vector>

#include "client/venue/seats/Seats.h"

/// Layouts of seats. Angles are in degrees, lengths in the units of the layout.
struct CustomSeats {
    /// From a flat sheet (x across, y from front to back) to a hall that is bent around its stage and rises
    /// to the back: across, backwards, upwards.
    static engine::Vector3 mapSeatToCurveSpace(float x, float y);

    /// A hall of `num` blocks, all alike and each in its own coordinates: whoever draws one puts it in place.
    static std::vector<stSeat> generateSeatsNewConference(int num, int rows, int cols, float seatSpacing);

    /// Blocks in the shape of a fan, around their own middle.
    static std::vector<stSeat> generateSeatsNewVask(int num, int rows, int cols, float theta0, float theta1,
                                                    float R1, float R2, float Y1, float Y2);

    /// Rings with aisles, in one or more bands: `Rs` and `Ys` hold the radii and heights at which each begins
    /// and ends. People come by the aisle at one end of their sector and leave by the other.
    static std::vector<stSeat> generateCircleSeats(const std::vector<float>& Rs, float dR, float seatSize,
                                                   const std::vector<float>& Ys, float regionTheta,
                                                   float thetaseg, int& flowlength);

    /// Rings without aisles.
    static std::vector<stSeat> generateCircleSeats(float R1, float R2, float dR, float seatSize, float Y1,
                                                   float Y2, float regionTheta);
};
