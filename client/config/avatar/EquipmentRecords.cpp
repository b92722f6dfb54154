#include "client/config/avatar/EquipmentRecords.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

namespace {

struct Keys {
    const char *staticId, *female, *male, *type;
};

std::shared_ptr<ClothingPropsModelsConfig> Read(const engine::JsonData& json, const Keys& keys) {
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
    return Read(json, {"staticID", "resModel1", "resModel2", "equipType"});
}

std::shared_ptr<ClothingPropsModelsConfig> ClothingPropsModelsConfig::ParseJson2(
    const engine::JsonData& json) {
    return Read(json, {"item_id", "equip_model1", "equip_model2", "equip_type"});
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
