#include "session/fitting/LookDraft.h"

#include <algorithm>
#include <cmath>

#include "client/config/IConfigManager.h"
#include "client/config/avatar/ControlTables.h"
#include "client/core/GlobalData.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::Avatar::Protocol::AvatarClothingPropsManager;
using Telvo::Zuzi::QEL::MetaCore::GlobalData;
using namespace Telvo::Zuzi::QEL::Config::Define::Avatar;

namespace {

const AvatarClothingPropsManager& Clothes() { return AvatarClothingPropsManager::Instance(); }

}  // namespace

std::string ToHex(engine::Colour colour) {
    char text[8];
    const auto byte = [](float part) { return static_cast<int>(std::lround(engine::Clamp01(part) * 255)); };
    std::snprintf(text, sizeof text, "#%02X%02X%02X", byte(colour.r), byte(colour.g), byte(colour.b));
    return text;
}

LookDraft::LookDraft(const Wardrobe::Body& body, std::set<std::string> faceBones, ShapeLimits limits)
    : gender(body.IsWoman() ? Gender::Female : Gender::Male),
      shape(body, std::move(faceBones), std::move(limits)),
      m_worn(DefaultClothes()) {}

/// Returns what new avatars of this draft's gender wear.
LookDraft::Outfit LookDraft::DefaultClothes() const {
    Outfit outfit;
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto defaults = tables ? tables->GetConfig<CustomizationAvatarInitEquipData>() : nullptr;
    if (!defaults) return outfit;
    // The table has set 1 for women and set 0 for men.
    const auto clothes = defaults->StandardEquipData.find(gender == Gender::Female);
    if (clothes == defaults->StandardEquipData.end()) return outfit;

    for (const auto& [part, equip] : clothes->second) {
        const Item item = Clothes().CreateAvatarItemByStaticID(static_cast<uint64_t>(equip->equip_id));
        const bool hasModel = !ModelOf(item).empty();
        if (hasModel) outfit.Set(item.equipType, item);
    }
    return outfit;
}

// --- Conversion from and to texts

void LookDraft::SetLook(const Look& look) {
    shape.Read(look.surfaceEx);
    colours = ColoursOf(look.surfaceEx);
    m_worn = DefaultClothes();
    m_baseItems = {};
    if (look.equipment.empty()) return;

    try {
        bool isIdNotFound = false;  // a result that isn't needed here
        // Keep items that are missing in the server's list at the moment. Otherwise, saving the look would
        // remove them.
        const auto outfit =
            Clothes().CompressString2ItemDict(look.equipment, isIdNotFound, /*keepsUnknown=*/true);
        // The user can't change the base items, which are worn underneath. WriteOutfit() writes them again.
        m_baseItems = outfit.baseDict;
        for (const auto& [part, item] : outfit.itemDict) m_worn.Set(part, item);
    } catch (const std::exception& error) {
        engine::LogWarning(
            "Can't read the user's outfit, so the fitting room starts with default clothes: {0}",
            error.what());
    }
}

std::string LookDraft::WriteOutfit() const { return Clothes().ItemDict2CompressString(m_worn, m_baseItems); }

std::string LookDraft::WriteSurface() const {
    AvatarClothingPropsManager::Texts texts;
    for (const auto& [material, colour] : colours) texts.Set(material, ToHex(colour));
    return shape.Write() + AvatarClothingPropsManager::ColorDict2CompressString(texts);
}

std::optional<engine::Colour> LookDraft::ChosenColour(const std::vector<std::string>& materials) const {
    for (const std::string& material : materials) {
        if (const auto found = colours.find(material); found != colours.end()) return found->second;
    }
    return std::nullopt;
}

// --- Clothes

const std::string& LookDraft::ModelOf(const Item& item) const {
    return AvatarClothingPropsManager::GetEquipModelResId(item, gender);
}

bool LookDraft::IsWearing(uint64_t staticId) const {
    return std::ranges::any_of(m_worn, [&](const auto& worn) { return worn.second.StaticID == staticId; });
}

bool LookDraft::PutOn(uint64_t staticId) {
    const Item item = Clothes().CreateAvatarItemByStaticID(staticId);
    if (ModelOf(item).empty()) return false;
    m_worn.Set(item.equipType, item);
    return true;
}

bool LookDraft::TakeOff(int32_t part) {
    // Every avatar wears something where the default clothes have an item.
    const bool mustStayCovered = DefaultClothes().Has(part);
    return !mustStayCovered && m_worn.Remove(part);
}

}  // namespace Hotfix
