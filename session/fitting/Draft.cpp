#include "session/fitting/Draft.h"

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

Draft::Draft(const Wardrobe::Body& body, std::set<std::string> faceBones, Limits limits)
    : gender(body.IsWoman() ? Gender::Female : Gender::Male),
      shape(body, std::move(faceBones), std::move(limits)),
      m_worn(FirstClothes()) {}

Draft::Outfit Draft::FirstClothes() const {
    Outfit outfit;
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto first = tables ? tables->GetConfig<CustomizationAvatarInitEquipData>() : nullptr;
    if (!first) return outfit;
    const auto set = first->StandardEquipData.find(gender == Gender::Female);
    if (set == first->StandardEquipData.end()) return outfit;
    for (const auto& [part, equip] : set->second) {
        const Item item = Clothes().CreateAvatarItemByStaticID(static_cast<uint64_t>(equip->equip_id));
        if (!ModelOf(item).empty()) outfit.Set(item.equipType, item);
    }
    return outfit;
}

// --- Texts

void Draft::Read(const Look& look) {
    shape.Read(look.surfaceEx);
    colours = ColoursOf(look.surfaceEx);
    m_worn = FirstClothes();
    m_below = {};
    if (look.equipment.empty()) return;
    try {
        bool isIdNotFound = false;
        // What the list of items lacks today is worn again tomorrow.
        const auto outfit = Clothes().CompressString2ItemDict(look.equipment, isIdNotFound, true);
        m_below = outfit.baseDict;
        for (const auto& [part, item] : outfit.itemDict) m_worn.Set(part, item);
    } catch (const std::exception& error) {
        engine::LogWarning("The own outfit can't be read: {0}", error.what());
    }
}

std::string Draft::WriteOutfit() const { return Clothes().ItemDict2CompressString(m_worn, m_below); }

std::string Draft::WriteSurface() const {
    AvatarClothingPropsManager::Texts texts;
    for (const auto& [material, colour] : colours) texts.Set(material, ToHex(colour));
    return shape.Write() + AvatarClothingPropsManager::ColorDict2CompressString(texts);
}

std::optional<engine::Colour> Draft::ColourOn(const std::vector<std::string>& materials) const {
    for (const std::string& material : materials) {
        if (const auto found = colours.find(material); found != colours.end()) return found->second;
    }
    return std::nullopt;
}

// --- Clothes

const std::string& Draft::ModelOf(const Item& item) const {
    return AvatarClothingPropsManager::GetEquipModelResId(item, gender);
}

bool Draft::Wears(uint64_t staticId) const {
    return std::ranges::any_of(m_worn, [&](const auto& worn) { return worn.second.StaticID == staticId; });
}

bool Draft::PutOn(uint64_t staticId) {
    const Item item = Clothes().CreateAvatarItemByStaticID(staticId);
    if (ModelOf(item).empty()) return false;
    m_worn.Set(item.equipType, item);
    return true;
}

bool Draft::TakeOff(int32_t part) { return !FirstClothes().Has(part) && m_worn.Remove(part); }

}  // namespace Hotfix
