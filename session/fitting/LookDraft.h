#pragma once

#include <optional>

#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "session/figure/Figure.h"
#include "session/fitting/BodyShape.h"

namespace Hotfix {

/// The look that the user is editing: clothes, colours, and the shape of body and face. Other players don't
/// see it until it's saved.
class LookDraft {
public:
    using Item = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarEquipItem;
    using Gender = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarGender;

    LookDraft(const Wardrobe::Body& body, std::set<std::string> faceBones, ShapeLimits limits);

    /// Replaces the whole draft by a look. Parts that the look doesn't cover get default clothes.
    void SetLook(const Look& look);
    Look ToLook() const { return {WriteOutfit(), WriteSurface()}; }
    std::string WriteOutfit() const;
    std::string WriteSurface() const;

    Gender gender;
    BodyShape shape;
    /// The chosen colours, by material. Materials that aren't in this map keep their original colours.
    std::map<std::string, engine::Colour> colours;
    /// Returns the first colour that the user has chosen for one of these materials, or std::nullopt if all
    /// have their original colours.
    std::optional<engine::Colour> ChosenColour(const std::vector<std::string>& materials) const;

    // --- Clothes. There can be one item on each part of the body

    const engine::OrderedMap<int32_t, Item>& WornItems() const { return m_worn; }
    bool IsWearing(uint64_t staticId) const;
    /// Puts on an item. Replaces the item on the same part of the body, if there is one. Returns false if the
    /// item has no model for this draft's gender.
    bool PutOn(uint64_t staticId);
    /// Takes off the item on this part of the body. Returns false if there is none. Also returns false if
    /// this part must stay covered, like the feet. Use PutOn() to replace such an item.
    bool TakeOff(int32_t part);
    /// Returns the id of the item's model for this draft's gender, or an empty string if there is none.
    const std::string& ModelOf(const Item& item) const;

private:
    using Outfit = engine::OrderedMap<int32_t, Item>;
    Outfit DefaultClothes() const;

    Outfit m_worn, m_baseItems;
};

/// Returns the colour as "#RRGGBB".
std::string ToHex(engine::Colour colour);

}  // namespace Hotfix
