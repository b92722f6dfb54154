#include "client/config/items/ItemConfig.h"

#include <limits>

#include "client/config/Rows.h"
#include "client/config/items/NftConfig.h"
#include "client/config/items/PackItemZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

using engine::JsonData;

namespace {

/// Reads a flag that is written as 1 or 0. If the key is absent, `flag` stays unchanged.
void ReadFlag(const JsonData& layer, std::string_view key, bool& flag) {
    if (const JsonData* value = layer.GetValue(key)) flag = value->ToInt() == 1;
}

/// Reads "ItemConditionNavi", which some texts spell "ItemConditionNav".
std::string ReadNavigation(const JsonData& layer) {
    const std::string text = layer.GetValue("ItemConditionNavi", "");
    return text.empty() ? layer.GetValue("ItemConditionNav", "") : text;
}

std::vector<std::string> SplitAtCommas(const std::string& text) {
    return engine::Split(engine::ReplaceAll(text, "，", ","), ",");
}

}  // namespace

std::shared_ptr<BackpackItemsDetailsConfig> BackpackItemsDetailsConfig::Make(int32_t itemType) {
    switch (static_cast<PropType>(itemType)) {
        case PropType::PropType_Item:
            return std::make_shared<PropItemConfig>();
        case PropType::PropType_Material:
        // Scores get this class, too: the client never creates a PropScoreConfig.
        case PropType::PropType_Score:
            return std::make_shared<PropMaterialConfig>();
        case PropType::PropType_NFT:
            return std::make_shared<PropNftConfig>();
        case PropType::PropType_Ticket:
            return std::make_shared<PropTicketConfig>();
        case PropType::PropType_Equipment:
            return std::make_shared<PropEquipmentConfig>();
        case PropType::PropType_Avatar:
            return std::make_shared<PropAvatarConfig>();
        case PropType::PropType_Furniture:
            return std::make_shared<PropFurnitureConfig>();
        case PropType::PropType_AmbraImage:
            return std::make_shared<PropAmbraImage>();
        case PropType::PropType_SCObject:
            return std::make_shared<PropSCConfig>();
        default:
            return std::make_shared<BackpackItemsDetailsConfig>();
    }
}

std::shared_ptr<BackpackItemsDetailsConfig> BackpackItemsDetailsConfig::Read(const std::string& staticId,
                                                                             const JsonData& item,
                                                                             PropConfigSrc source) {
    constexpr auto DefaultType = static_cast<int32_t>(PropType::PropType_Item);
    const auto config = Make(item.GetValue("ItemType", DefaultType));
    config->SetData(staticId, item);
    config->CfgSrc = source;
    return config;
}

void BackpackItemsDetailsConfig::SetData(const std::string& staticId, const JsonData& item) {
    // An item's values come in up to three layers with the same keys. Later layers replace earlier values.
    for (const JsonData* layer : {&item, item.GetValue("attributes"), item.GetValue("client_Attributes")}) {
        if (!layer || !layer->IsObject()) continue;
        setBasicAttributeFromJson(staticId, *layer);
        SetScaleData(staticId, *layer);
    }
}

void BackpackItemsDetailsConfig::setBasicAttributeFromJson(const std::string& staticId,
                                                           const JsonData& layer) {
    StaticID = staticId;
    // Most members have the same name as their key.
    ReadRow(layer, *this);

    // Both icons have the same key. A URL, even one from an earlier layer, replaces the large icon.
    ReadField(layer, "ItemIconBig", ItemIconSmall);
    ReadField(layer, "icon_url", IconUrl);
    if (!IconUrl.empty()) ItemIconBig = IconUrl;

    const std::string canUse = layer.GetValue("CanUse", "");
    if (!canUse.empty()) CanUse = engine::EqualsIgnoringCase(canUse, "true");
    ReadFlag(layer, "Trade", Trade);
    ReadFlag(layer, "Sell", Sell);
    if (layer.Has("ItemConditionNavi") || layer.Has("ItemConditionNav"))
        ItemConditionNavi = ReadNavigation(layer);

    // If a layer lacks these two, they are reset, unlike the other members.
    TimeLimitParam = layer.GetValue("TimeLimitParam", int64_t{0});
    Component_ID = layer.GetValue("component_id", "");
}

// --- SetScaleData() reads the members that only one class of items has

void PropItemConfig::SetScaleData(const std::string&, const JsonData& layer) {
    ReadField(layer, "SubType", SubType);
}

void PropFurnitureConfig::SetScaleData(const std::string&, const JsonData& layer) {
    ReadField(layer, "SubType", SubType);
    ReadField(layer, "ItemModelID", itemModelID);
}

void PropSCConfig::SetScaleData(const std::string&, const JsonData& layer) {
    ReadField(layer, "SubType", SubType);
}

void PropEquipmentConfig::SetScaleData(const std::string&, const JsonData& layer) {
    ReadRow(layer, *this);
    ReadFlag(layer, "WholeEquipJudge", WholeEquipJudge);
    const JsonData* genders = layer.GetValue("Gender");
    if (genders && genders->IsArray()) {
        Gender.clear();
        for (const JsonData& gender : genders->Elements()) Gender.push_back(gender.ToString());
    }
    ReadConditions(layer);
}

/// Reads where the item may be worn, and where players can get the item or the permission to wear it.
void PropEquipmentConfig::ReadConditions(const JsonData& layer) {
    // A condition like "1,101,102" begins with its kind. Kind 1 lists the spaces where the item may be worn.
    // Add them to the spaces of earlier layers.
    const std::vector<std::string> condition = SplitAtCommas(layer.GetValue("ItemCondition", ""));
    const bool hasSpaces = condition.size() > 1 && condition[0] == "1";
    if (hasSpaces) spaceIDs.insert(spaceIDs.end(), condition.begin() + 1, condition.end());

    // A target like "7,1.5,0,3" has the id of the space, then the position.
    constexpr size_t PositionIndex = 1;
    const std::string target = ReadNavigation(layer);
    if (!target.empty()) targetPosition = String2Vector3(target, ",", PositionIndex);
    // Unlike `targetPosition`, this is reset if the layer has no target.
    targetSpaceID = SplitAtCommas(target).front();

    const std::string description = layer.GetValue("ItemConditionDesc", "");
    if (!description.empty()) itemConditionDesc = description;
}

engine::Vector3 PropEquipmentConfig::String2Vector3(const std::string& text, const std::string& separator,
                                                    size_t startIndex) {
    const std::vector<std::string> parts = engine::Split(text, separator);
    if (parts.size() < startIndex + 3) return {};
    return {GetFloat(parts[startIndex]), GetFloat(parts[startIndex + 1]), GetFloat(parts[startIndex + 2])};
}

float PropEquipmentConfig::GetFloat(const std::string& text) {
    return text.empty() ? std::numeric_limits<float>::lowest() : engine::ParseFloat(text).value_or(0.0f);
}

std::string PropAmbraImage::GetImageUrl(const PackItemZData& item) {
    if (!item.varPool) return {};
    const std::string url = World::Protocol::Defines::VarText(item.varPool->GetVar("item.painting_vum_dir"));
    if (!url.empty()) engine::LogInfo("propitem item id={0}  get url ={1}", item.nId, url);
    return url;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
