#pragma once

#include <map>
#include <string>

#include "outside/looks/Chance.h"
#include "outside/looks/Person.h"

namespace outside::looks {

/// Chooses matching colours for a person: natural combinations of skin, hair and eyes, and clothes with at
/// most one strong colour, which several pieces may share.
class Colours {
public:
    /// Names of the materials of worn items begin with this prefix.
    static constexpr const char* ClothesPrefix = "Wear_";

    explicit Colours(Chance& chance);

    /// Returns the colour of a material as "#aabbcc", or an empty string if the material keeps its own
    /// colour. `part`: the Part on which the item with this material is worn, or 0 for the body itself.
    std::string MaterialColour(const std::string& material, int part) const;

private:
    struct Rgb {
        double r, g, b;
    };
    template <size_t N>
    static Rgb Interpolate(const Rgb (&colours)[N], double position);
    void ChooseClothesColours(Chance& chance);

    Rgb m_skin, m_hair, m_brows, m_eyes, m_lips;
    /// Colours of clothes, by the Part on which they're worn. `OtherParts`: for parts without an entry.
    std::map<int, Rgb> m_clothes;
    static constexpr int OtherParts = 0;
    /// Colour of jeans. Other clothes have the colours in `m_clothes`.
    Rgb m_denim;
};

}  // namespace outside::looks
