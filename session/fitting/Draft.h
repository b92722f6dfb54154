#pragma once

#include <optional>

#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "session/figure/Figure.h"
#include "session/fitting/Mould.h"

namespace Hotfix {

/// The look that somebody is choosing: clothes, colours and a shape. Nobody else sees it before it's saved.
class Draft {
public:
    using Item = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarEquipItem;
    using Gender = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarGender;

    Draft(const Wardrobe::Body& body, std::set<std::string> faceBones, Limits limits);

    void Read(const Look& look);
    Look Write() const { return {WriteOutfit(), WriteSurface()}; }
    std::string WriteOutfit() const;
    std::string WriteSurface() const;

    Gender gender;
    Mould shape;
    /// By material; others keep their own.
    std::map<std::string, engine::Colour> colours;
    /// The first colour that was chosen for one of these; none when all are as they were made.
    std::optional<engine::Colour> ColourOn(const std::vector<std::string>& materials) const;

    // --- Clothes, by part: one thing on each

    const engine::OrderedMap<int32_t, Item>& Worn() const { return m_worn; }
    bool Wears(uint64_t staticId) const;
    /// False when this gender has no such thing.
    bool PutOn(uint64_t staticId);
    /// Nobody goes without what a body has on from the beginning: that can only be exchanged.
    bool TakeOff(int32_t part);
    /// Its model for this gender; empty without one.
    const std::string& ModelOf(const Item& item) const;

private:
    using Outfit = engine::OrderedMap<int32_t, Item>;
    Outfit FirstClothes() const;

    Outfit m_worn, m_below;
};

/// "#RRGGBB"
std::string ToHex(engine::Colour colour);

}  // namespace Hotfix
