#pragma once

#include <map>
#include <string>

#include "outside/looks/Chance.h"
#include "outside/looks/Person.h"

namespace outside::looks {

/// Chooses what goes together: skin, hair and eyes as they are found in people, and clothes with one strong
/// colour at most, which something else may repeat.
class Colours {
public:
    /// The materials of what is worn begin like this.
    static constexpr const char* OfClothes = "Wear_";

    explicit Colours(Chance& chance);

    /// Of a material on somebody's body, or on what is worn on `part`. Empty for those that keep their own
    /// colour.
    std::string Of(const std::string& material, int part) const;

private:
    struct Rgb {
        double r, g, b;
    };
    template <size_t N>
    static Rgb Among(const Rgb (&ramp)[N], double place);
    void ChooseClothes(Chance& chance);

    Rgb m_skin, m_hair, m_brows, m_eyes, m_lips;
    std::map<int, Rgb> m_clothes;
    /// Jeans have their own blue.
    Rgb m_denim;
};

}  // namespace outside::looks
