#pragma once

#include <array>
#include <cmath>
#include <cstdint>

namespace outside::looks {

/// Numbers between 0 and 1 that belong to one person: always the same for the same number.
class Chance {
public:
    /// What one notices first of all.
    enum Trait { HairStyle, HairColour, Skin, TopItem, TopColour, BottomItem, BottomColour, Build, Extras };

    explicit Chance(uint64_t person) : m_person(person), m_state(person) {}

    /// People whose numbers follow each other are spread evenly over it, so that neighbours differ.
    double Spread(Trait trait) const {
        // Irrational steps, none near to a simple fraction.
        constexpr std::array<double, 9> Steps{0.6180340, 0.4142136, 0.7320508, 0.2360680, 0.6457513,
                                              0.3166248, 0.3851648, 0.7958315, 0.4494897};
        const auto step = static_cast<uint64_t>(std::ldexp(Steps[trait], 64));
        return ToShare(m_person * step + (uint64_t{trait} << 60));
    }
    double Next() {
        uint64_t bits = m_state += 0x9e3779b97f4a7c15;
        bits = (bits ^ bits >> 30) * 0xbf58476d1ce4e5b9;
        bits = (bits ^ bits >> 27) * 0x94d049bb133111eb;
        return ToShare(bits ^ bits >> 31);
    }
    /// From -1 to 1, mostly near 0.
    double Near() { return Next() + Next() - 1; }
    /// From -1 to 1, mostly far from 0: what tells people apart.
    double Far() { return Far(Next()); }
    /// The same, of a number between 0 and 1.
    static double Far(double share) {
        const double way = 2 * share - 1;
        return std::copysign(std::pow(std::abs(way), 0.45), way);
    }

private:
    static double ToShare(uint64_t bits) { return std::ldexp(static_cast<double>(bits >> 11), -53); }

    uint64_t m_person, m_state;
};

}  // namespace outside::looks
