#pragma once

#include <cstdint>

/// A seat as the world counts them: from 1, and 0 is none.
struct SeatNumber {
    explicit constexpr SeatNumber(int32_t number) : number(number) {}

    int32_t number;
};

/// A seat as a SeatsPool counts them: from 0, the line of its file. A SeatNumber becomes the right one by
/// itself.
struct SeatId {
    explicit constexpr SeatId(int32_t id) : id(id) {}
    constexpr SeatId(SeatNumber seat) : id(seat.number - 1) {}
    bool operator==(const SeatId&) const = default;

    int32_t id;
};
