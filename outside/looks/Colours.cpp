#include "outside/looks/Colours.h"

#include <algorithm>
#include <cstdio>

namespace outside::looks {

/// Returns the colour at a position in a list of colours: 0 is the first one, 1 the last one. Blends the two
/// nearest ones.
template <size_t N>
Colours::Rgb Colours::Interpolate(const Rgb (&colours)[N], double position) {
    const double exactIndex = std::clamp(position, 0.0, 1.0) * (N - 1);
    const size_t index = std::min(static_cast<size_t>(exactIndex), N - 2);
    const double share = exactIndex - static_cast<double>(index);
    const Rgb &a = colours[index], &b = colours[index + 1];
    return {a.r + (b.r - a.r) * share, a.g + (b.g - a.g) * share, a.b + (b.b - a.b) * share};
}

Colours::Colours(Chance& chance) {
    // Tints for the skin's texture, which is light. They go from light to dark.
    constexpr Rgb Skins[] = {{1, 1, 1},          {0.97, 0.95, 0.93}, {0.92, 0.89, 0.87}, {0.83, 0.80, 0.78},
                             {0.70, 0.67, 0.66}, {0.55, 0.53, 0.53}, {0.43, 0.42, 0.43}};
    // The exponent makes light skin more frequent than dark skin.
    const double darkness = std::pow(chance.TraitValue(Chance::Skin), 2.2);
    m_skin = Interpolate(Skins, darkness);
    m_lips = {m_skin.r, m_skin.g * 0.94, m_skin.b * 0.94};  // a little redder

    constexpr Rgb Hairs[] = {{0.13, 0.12, 0.12}, {0.17, 0.15, 0.15}, {0.24, 0.18, 0.15}, {0.32, 0.24, 0.19},
                             {0.40, 0.29, 0.22}, {0.46, 0.31, 0.23}, {0.62, 0.46, 0.31}, {0.84, 0.67, 0.45}};
    // Make the hair darker for darker skin, since light hair only looks natural with light skin.
    const double hairTrait = chance.TraitValue(Chance::HairColour);
    const double lightness = std::pow(hairTrait, 1.2) * std::clamp(1.25 - 1.5 * darkness, 0.15, 1.0);
    m_hair = Interpolate(Hairs, lightness);
    // Some people have grey hair.
    constexpr double GreyFrom = 0.96;
    if (hairTrait > GreyFrom) m_hair = {0.60, 0.58, 0.56};
    m_brows = {m_hair.r * 0.8, m_hair.g * 0.8, m_hair.b * 0.8};

    constexpr Rgb Brown[] = {{0.30, 0.18, 0.11}, {0.46, 0.28, 0.16}, {0.62, 0.38, 0.19}},
                  GreenToBlue[] = {
                      {0.44, 0.44, 0.24}, {0.34, 0.48, 0.36}, {0.40, 0.52, 0.58}, {0.32, 0.48, 0.66}};
    // Only people with light hair can have green or blue eyes, and most of them do.
    bool hasBrownEyes = true;
    if (lightness > 0.5) hasBrownEyes = chance.Next() >= 0.7;
    m_eyes = hasBrownEyes ? Interpolate(Brown, chance.Next()) : Interpolate(GreenToBlue, chance.Next());
    ChooseClothesColours(chance);
}

void Colours::ChooseClothesColours(Chance& chance) {
    // Use only colours from the fitting room's palette, so that users can dress like the people whom they
    // see.
    constexpr uint32_t Strong[] = {0x4C757A, 0xC27A6E, 0x707857, 0x804A5C, 0xC79E5C, 0x8CA8BF,
                                   0x9E6652, 0x919E87, 0xC49E99, 0x405E54, 0x9991B0, 0x476187},
                       Pale[] = {0xE0D1B8, 0xF2EFE8, 0xBDBAB8, 0xC7B294},
                       Deep[] = {0x2E3852, 0x40424A, 0x544740, 0x616169, 0x26262A},
                       Cool[] = {0x6B7585, 0x8C9099, 0x405E54}, Middle[] = {0xA38C6B, 0x8C9099, 0x8F7054},
                       Denim[] = {0x2E3852, 0x476187, 0x8CA8BF, 0x40424A},
                       Leather[] = {0xF2EFE8, 0x6B4630, 0x40424A, 0x8F7054};
    // Returns one of the colours. `position`: in the list, from 0 to 1.
    const auto pick = [](const auto& colours, double position) {
        // The factor 0.9999 keeps the index within the list if `position` is 1.
        const auto index = static_cast<size_t>(position * 0.9999 * static_cast<double>(std::size(colours)));
        const uint32_t hex = colours[index];
        return Rgb{(hex >> 16) / 255.0, (hex >> 8 & 255) / 255.0, (hex & 255) / 255.0};
    };

    const Rgb strong = pick(Strong, chance.TraitValue(Chance::TopColour));
    const Rgb pale = pick(Pale, chance.Next());
    const Rgb deep = pick(Deep, chance.TraitValue(Chance::BottomColour));
    const Rgb middle = pick(Middle, chance.Next());
    m_denim = pick(Denim, chance.Next());

    // This number selects how the colours are combined. Top and bottom always differ in tone.
    const double combination = chance.Next();
    const bool hasStrongTop = combination < 0.7;
    if (hasStrongTop)
        m_clothes[Top] = strong;
    else
        m_clothes[Top] = combination < 0.9 ? pale : deep;

    // If the top doesn't have the strong colour, give it to the coat. Otherwise, give the coat a colour that
    // the bottom can't have: a coat and a skirt in the same colour would look like a dress.
    if (!hasStrongTop)
        m_clothes[Coat] = strong;
    else
        m_clothes[Coat] = chance.Next() < 0.5 ? middle : pick(Cool, chance.Next());

    if (combination < 0.6)
        m_clothes[Bottom] = deep;
    else if (combination < 0.7)
        m_clothes[Bottom] = pale;
    else if (combination < 0.9)
        m_clothes[Bottom] = chance.Next() < 0.5 ? strong : deep;
    else
        m_clothes[Bottom] = middle;

    m_clothes[Shoes] = pick(Leather, chance.Next());
    m_clothes[Glasses] = deep;
    m_clothes[Bag] = chance.Next() < 0.5 ? middle : m_clothes[Coat];
    m_clothes[Hat] = m_clothes[Scarf] = chance.Next() < 0.5 ? strong : middle;
    m_clothes[OtherParts] = deep;  // an inconspicuous colour
}

std::string Colours::MaterialColour(const std::string& material, int part) const {
    // The material's name tells what it's for.
    const auto has = [&](const char* word) { return material.find(word) != material.npos; };
    const Rgb* colour = nullptr;
    if (has("Hair") || has("Beard"))
        colour = &m_hair;
    else if (has("Brow"))
        colour = &m_brows;
    else if (has("Iris"))
        colour = &m_eyes;
    else if (has("Lip"))
        colour = &m_lips;
    else if (has("_Body_") || has("_Face_"))
        colour = &m_skin;
    else if (has("jeans"))
        colour = &m_denim;
    else if (material.starts_with(ClothesPrefix))
        colour = &m_clothes.at(m_clothes.contains(part) ? part : OtherParts);
    if (!colour) return "";

    char text[8];
    const auto byte = [](double share) { return static_cast<unsigned>(std::lround(share * 255)) & 255; };
    std::snprintf(text, sizeof text, "#%02x%02x%02x", byte(colour->r), byte(colour->g), byte(colour->b));
    return text;
}

}  // namespace outside::looks
