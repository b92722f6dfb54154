#pragma once

#include <cstdint>

/// A seat number as used by the world server: it counts from 1, and 0 means no seat.
struct SeatNumber {
    explicit constexpr SeatNumber(int32_t number) : number(number) {}

    int32_t number;
};

/// Index of a seat in a SeatsPool: the number of its line in the list of seats, counted from 0. A SeatNumber
/// is converted implicitly.
struct SeatId {
    explicit constexpr SeatId(int32_t id) : id(id) {}
    constexpr SeatId(SeatNumber seat) : id(seat.number - 1) {}
    bool operator==(const SeatId&) const = default;

    int32_t id;
};
