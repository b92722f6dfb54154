#include "client/config/avatar/EquipmentRecords.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

namespace {

/// JSON keys of a garment's models. Two kinds of tables name them differently.
struct Keys {
    const char *staticId, *female, *male, *type;
};

std::shared_ptr<ClothingPropsModelsConfig> ReadModels(const engine::JsonData& json, const Keys& keys) {
    const auto models = std::make_shared<ClothingPropsModelsConfig>();
    const std::string staticId = json.GetValue(keys.staticId, "0");
    const auto number = engine::ParseInteger<uint64_t>(staticId);
    if (!number) throw engine::JsonError(keys.staticId + (" is no number: " + staticId));
    models->staticID = *number;
    models->resModel1 = json.GetValue(keys.female, "");
    models->resModel2 = json.GetValue(keys.male, "");
    models->equipType = json.GetValue(keys.type, 0);
    return models;
}

}  // namespace

std::shared_ptr<ClothingPropsModelsConfig> ClothingPropsModelsConfig::ParseJson(
    const engine::JsonData& json) {
    return ReadModels(
        json, {.staticId = "staticID", .female = "resModel1", .male = "resModel2", .type = "equipType"});
}

std::shared_ptr<ClothingPropsModelsConfig> ClothingPropsModelsConfig::ParseJson2(
    const engine::JsonData& json) {
    return ReadModels(
        json,
        {.staticId = "item_id", .female = "equip_model1", .male = "equip_model2", .type = "equip_type"});
}

AvatarTransformation::AvatarTransformation(const std::string& text) {
    // The text has an avatar's id and parameters, or only parameters for the avatar `DefaultId`.
    const std::vector<std::string> words = engine::Split(text, " ");
    if (words.size() < 2) {
        ex_params = text;
        return;
    }
    avatar_id = engine::ParseInteger<uint64_t>(words[0]).value_or(DefaultId);
    ex_params = words[1];
}

// --- Worn items

namespace {

/// Returns the id of the item's model as a number. If there are several models, the first one counts. If
/// there is none for this gender, returns 0 instead of throwing, so that the other items can still be
/// written.
int64_t ModelId(const AvatarEquipItem& item, bool isMale) {
    const std::string& models = isMale ? item.EquipModel2 : item.EquipModel1;
    const std::string firstModel = models.substr(0, models.find(';'));
    return engine::ParseInteger<int64_t>(firstModel).value_or(0);
}

}  // namespace

PlayerAllGears PlayerAllGears::Parse(const std::string& json) {
    PlayerAllGears gears;
    if (json.empty()) return gears;
    const engine::JsonData data = engine::JsonData::Parse(json);
    const engine::JsonData* items = data.IsObject() ? data.GetValue("items") : nullptr;
    if (!items) return gears;
    for (const engine::JsonData& item : items->Elements()) {
        gears.items.push_back({item.GetValue("part", int64_t{0}), item.GetValue("id", int64_t{0}),
                               item.GetValue("status", int64_t{0}),
                               item.GetValue("modelItemID", int64_t{0})});
    }
    return gears;
}

std::string PlayerAllGears::GetPlayerAllGears(const Worn& equipedItemDict, bool isMale) {
    engine::JsonData gears;
    engine::JsonData& items = gears["items"] = engine::JsonData::Array();
    for (const auto& [part, worn] : equipedItemDict) {
        engine::JsonData& item = items.Add(engine::JsonData::Object());
        constexpr int WornStatus = 1;
        item["status"] = WornStatus;
        item["id"] = worn.nID;
        item["modelItemID"] = ModelId(worn, isMale);
        // The servers store this number as text.
        item["part"] = engine::ToText(worn.equipType);
    }
    return gears.Write();
}

std::vector<std::string> PlayerAllGears::GetPlayerAllGearsNID(const Worn& equipedItemDict) {
    std::vector<std::string> ids;
    for (const auto& [part, worn] : equipedItemDict) ids.push_back(engine::ToText(worn.nID));
    return ids;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
