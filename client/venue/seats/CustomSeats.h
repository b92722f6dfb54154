#pragma once

#include <vector>

#include "client/venue/seats/Seats.h"

/// Generates layouts of seats. Angles are in degrees. Lengths are in metres, except in the flat layout that
/// mapSeatToCurveSpace() converts.
struct CustomSeats {
    /// Half the width and depth of a block of the conference hall in the flat layout: 46 seats at a distance
    /// of 13. Subtracted from a seat's position in its block, it puts the block's middle at the origin.
    static constexpr float HalfBlockWidth = 299;

    /// Maps a position from a flat layout (x across, y from front to back) to a hall that is curved around
    /// its stage and rises towards the back. In the result, x points to the side, y to the back and z
    /// upwards, unlike in scenes, where y points upwards.
    static engine::Vector3 mapSeatToCurveSpace(float x, float y);

    /// Returns the seats of identical blocks in a hall that is curved around its stage. `seatSpacing` is the
    /// distance between two seats in the flat layout. Positions are relative to the block, so callers must
    /// move each block to its position in the hall.
    static std::vector<stSeat> generateSeatsNewConference(int blocks, int rows, int columns,
                                                          float seatSpacing);

    /// Returns the seats of identical blocks in the shape of a fan. A block reaches from `firstAngle` to
    /// `lastAngle`, from the front row's radius and height to those of the back. Positions are relative to
    /// the middle of the block.
    static std::vector<stSeat> generateSeatsNewVask(int blocks, int rows, int columns, float firstAngle,
                                                    float lastAngle, float frontRadius, float backRadius,
                                                    float frontHeight, float backHeight);

    /// Returns rings of seats, which aisles divide into sectors. People enter by the aisle at one end of
    /// their sector and leave by the aisle at the other end.
    ///
    /// The rings form one or more bands. `radii` and `heights` contain the radius and the height at which
    /// each band begins and ends. Each sector of each band is a region; `regionCount` is set to their number,
    /// or to 1 if there are no seats.
    static std::vector<stSeat> generateCircleSeats(const std::vector<float>& radii, float ringDistance,
                                                   float seatSize, const std::vector<float>& heights,
                                                   float sectorAngle, float aisleAngle, int& regionCount);

    /// Returns rings of seats without aisles, divided into regions of `regionAngle` degrees.
    static std::vector<stSeat> generateCircleSeats(float innerRadius, float outerRadius, float ringDistance,
                                                   float seatSize, float innerHeight, float outerHeight,
                                                   float regionAngle);
};
