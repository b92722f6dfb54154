#include "client/config/avatar/CustomizationAvatarModelData.h"

#include "engine/base/JsonData.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;

namespace {

/// Reads a vector from keys such as "PositionX", "PositionY" and "PositionZ". Numbers that are missing become
/// UnsetNumber.
engine::Vector3 ReadAxes(const JsonData& json, const std::string& keyPrefix) {
    const auto readAxis = [&](const char* axis) {
        const std::string text = json.GetValue(keyPrefix + axis, "");
        return text.empty() ? UnsetNumber : engine::ParseFloat(text).value_or(UnsetNumber);
    };
    return {readAxis("X"), readAxis("Y"), readAxis("Z")};
}

/// Returns the elements of the list under `key`. Empty if the key is absent.
const std::vector<JsonData>& ListOf(const JsonData& json, const char* key) {
    static const JsonData none = JsonData::Array();
    const JsonData* list = json.GetValue(key);
    return (list ? *list : none).Elements();
}

}  // namespace

void BoneItem::SetBoneItem(const BoneItem& boneItem) {
    const ControlItem::ControlType type = controlType;
    *this = boneItem;
    controlType = type;
}

/// Reads a ready-made face or body, and stores its bones, clothes and colours under its `id`.
void CustomizationAvatarModelData::ParseJson(const std::string& jsonStr) {
    const JsonData model = JsonData::Parse(jsonStr);
    id = model.GetValue("id", -1);
    gender = model.GetValue("gender", -1);

    std::vector<BoneItem>& bones = allBoneData[id];
    bones.clear();
    for (const JsonData& json : ListOf(model, "Bones")) {
        BoneItem& bone = bones.emplace_back();
        bone.controlName = json.GetValue("ControlName", "");
        bone.position = ReadAxes(json, "Position");
        bone.rotation = ReadAxes(json, "Rotation");
        bone.scale = ReadAxes(json, "Scale");
    }

    std::vector<EquipInitItem>& equips = allEquipData[id];
    equips.clear();
    for (const JsonData& json : ListOf(model, "Equips"))
        equips.push_back({.value = json.GetValue("id", ""), .color = json.GetValue("Color", "")});

    // Without this list, the model keeps the colours that an earlier text with the same `id` has set.
    if (!model.GetValue("Materials")) return;
    std::map<std::string, std::string> colours;
    for (const JsonData& json : ListOf(model, "Materials"))
        colours[json.At("material").AsText()] = json.At("Color").AsText();
    allColorData[id] = std::move(colours);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
