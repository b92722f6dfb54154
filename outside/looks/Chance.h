#pragma once

#include <array>
#include <cmath>
#include <cstdint>

namespace outside::looks {

/// Random numbers for one person. The same person always gets the same numbers.
class Chance {
public:
    /// The most noticeable traits of a person, in which TraitValue() makes people differ.
    enum Trait { HairStyle, HairColour, Skin, TopItem, TopColour, BottomItem, BottomColour, Build, Extras };

    explicit Chance(uint64_t person) : m_person(person), m_state(person) {}

    /// Returns a value from 0 to 1 for a trait. The values of people with consecutive numbers are spread
    /// evenly over this range, so that these people look different.
    double TraitValue(Trait trait) const {
        // Each person's value is one step higher than that of the person before. Beyond 1, it starts again at
        // 0. The steps are irrational numbers that are hard to approximate by fractions: this spreads the
        // values evenly.
        constexpr std::array<double, 9> Steps{0.6180340, 0.4142136, 0.7320508, 0.2360680, 0.6457513,
                                              0.3166248, 0.3851648, 0.7958315, 0.4494897};
        // Calculate with integers, which stand for fractions of 2^64. Whole parts overflow and are lost.
        const auto step = static_cast<uint64_t>(std::ldexp(Steps[trait], 64));
        const uint64_t start = uint64_t{trait} << 60;  // different for each trait
        return ToShare(m_person * step + start);
    }
    /// Returns a random number from 0 to 1.
    double Next() {
        // The algorithm SplitMix64.
        uint64_t bits = m_state += 0x9e3779b97f4a7c15;
        bits = (bits ^ bits >> 30) * 0xbf58476d1ce4e5b9;
        bits = (bits ^ bits >> 27) * 0x94d049bb133111eb;
        return ToShare(bits ^ bits >> 31);
    }
    /// Returns a random number from -1 to 1, usually close to 0.
    double NearZero() { return Next() + Next() - 1; }
    /// Returns a random number from -1 to 1, usually far from 0. Use it for features by which people are told
    /// apart.
    double FarFromZero() { return FarFromZero(Next()); }
    /// Maps a number from 0 to 1 to a number from -1 to 1, so that most results are far from 0.
    static double FarFromZero(double share) {
        const double number = 2 * share - 1;
        // An exponent below 1 moves the number away from 0.
        return std::copysign(std::pow(std::abs(number), 0.45), number);
    }

private:
    /// Converts a fraction of 2^64 to a number from 0 to 1. Uses only 53 bits, which fit into a double.
    static double ToShare(uint64_t bits) { return std::ldexp(static_cast<double>(bits >> 11), -53); }

    uint64_t m_person, m_state;
};

}  // namespace outside::looks
