#pragma once

#include <vector>

#include "client/venue/seats/Seats.h"

/// Generates layouts of seats. Angles are in degrees. Lengths are in metres, except in the flat layout that
/// mapSeatToCurveSpace() converts.
struct CustomSeats {
    /// Maps a position from a flat layout (x across, y from front to back) to a hall that is curved around
    /// its stage and rises towards the back. In the result, x points to the side, y to the back and z
    /// upwards.
    static engine::Vector3 mapSeatToCurveSpace(float x, float y);

    /// Returns the seats of a hall with `num` identical blocks. `seatSpacing` is the distance between two
    /// seats in the flat layout. Positions are relative to the block, so callers must move each block to its
    /// position in the hall.
    static std::vector<stSeat> generateSeatsNewConference(int num, int rows, int cols, float seatSpacing);

    /// Returns the seats of `num` identical blocks in the shape of a fan. A block reaches from angle `theta0`
    /// to `theta1`, from radius `R1` to `R2`, and from height `Y1` to `Y2`. Positions are relative to the
    /// middle of the block.
    static std::vector<stSeat> generateSeatsNewVask(int num, int rows, int cols, float theta0, float theta1,
                                                    float R1, float R2, float Y1, float Y2);

    /// Returns rings of seats, which aisles divide into sectors. `regionTheta` is the angle of a sector,
    /// `thetaseg` that of an aisle. People enter by the aisle at one end of their sector and leave by the
    /// aisle at the other end.
    ///
    /// The rings form one or more bands. `Rs` and `Ys` contain the radius and the height at which each band
    /// begins and ends. Each sector of each band is a region; `flowlength` is set to the number of regions.
    static std::vector<stSeat> generateCircleSeats(const std::vector<float>& Rs, float dR, float seatSize,
                                                   const std::vector<float>& Ys, float regionTheta,
                                                   float thetaseg, int& flowlength);

    /// Returns rings of seats without aisles, divided into regions of `regionTheta` degrees.
    static std::vector<stSeat> generateCircleSeats(float R1, float R2, float dR, float seatSize, float Y1,
                                                   float Y2, float regionTheta);
};
