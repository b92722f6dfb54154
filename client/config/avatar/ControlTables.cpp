#include "client/config/avatar/ControlTables.h"

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "client/framework/LoggerUtils.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;
using engine::JsonError;
using engine::Vector3;

namespace {

bool IsFilled(const JsonData* value) { return value && !value->ToString().empty(); }

/// Reads an enum value by its name. If the name is absent or empty, `value` stays unchanged.
template <typename E>
void ReadEnum(const JsonData& json, const char* key, E& value) {
    const std::string name = json.GetValue(key, "");
    if (name.empty()) return;
    const auto found = engine::EnumByName<E>(name);
    if (!found) throw JsonError(std::string(key) + ": there is no value named " + name);
    value = *found;
}

/// Reads a limit from keys such as "PositionXmin1". Numbers that are missing become UnsetNumber.
Vector3 ReadLimit(const JsonData& json, const char* what, const char* end, const std::string& slot) {
    const auto part = [&](const char* axis) {
        const JsonData* value = json.GetValue(std::string(what) + axis + end + slot);
        return IsFilled(value) ? engine::ParseFloat(value->ToString()).value_or(UnsetNumber) : UnsetNumber;
    };
    return {part("X"), part("Y"), part("Z")};
}

/// Reads the limits for the bone with the index `i`. `slot`: the number of that bone in the JSON keys.
void ReadLimits(const JsonData& json, size_t i, const std::string& slot, ControlItem& item) {
    item.positionMin[i] = ReadLimit(json, "Position", "min", slot);
    item.positionMax[i] = ReadLimit(json, "Position", "max", slot);
    item.rotationMin[i] = ReadLimit(json, "Rotation", "min", slot);
    item.rotationMax[i] = ReadLimit(json, "Rotation", "max", slot);
    item.scaleMin[i] = ReadLimit(json, "Scale", "min", slot);
    item.scaleMax[i] = ReadLimit(json, "Scale", "max", slot);
}

/// Reads how the control changes the bone with the index `i`. `slot`: as for ReadLimits().
void ReadEffect(const JsonData& json, size_t i, const std::string& slot, ControlItem& item) {
    const JsonData* impact = json.GetValue("NodeImpact" + slot);
    if (IsFilled(impact)) item.nodeImpact[i] = impact->AsInt();
    ReadLimits(json, i, slot, item);
    const JsonData* mirror = json.GetValue("Mirroring" + slot);
    if (IsFilled(mirror)) item.mirror[i] = mirror->ToInt();
    const JsonData* mirrorType = json.GetValue("MirroringType" + slot);
    if (IsFilled(mirrorType)) item.mirrortype[i] = mirrorType->ToInt();
}

}  // namespace

void CustomizationAvatarControlData::ParseJson(const std::string& jsonStr) {
    const JsonData groups = JsonData::Parse(jsonStr);
    for (int32_t group = 0; group < static_cast<int32_t>(groups.Count()); ++group) {
        // A group without controls gets an entry, too.
        controlData.try_emplace(group);
        const JsonData* controls = groups.GetValue(engine::ToText(group));
        if (!controls) continue;
        for (const JsonData& control : controls->Elements()) ReadControl(group, control);
    }
}

void CustomizationAvatarControlData::ReadControl(int32_t group, const JsonData& json) {
    constexpr int32_t NoId = -1;
    const int32_t id = json.GetValue("Id", NoId);
    if (id == NoId) return;

    // A second row with the same id changes the same control.
    std::shared_ptr<ControlItem>& control = controlData[group][id];
    if (!control) control = std::make_shared<ControlItem>();
    ControlItem& item = *control;
    // Remove the limits of an earlier row with this id.
    item.InitItem();
    item.Id = id;
    ReadEnum(json, "controlFactor", item.ctrlFactor);
    ReadEnum(json, "controlXYZ", item.ctrlXYZ);
    ReadEnum(json, "controlType", item.ctrlType);

    for (size_t i = 0; i < ControlItem::configNum; ++i) {
        const std::string slot = engine::ToText(i + 1);
        const std::string name = json.GetValue("controllerName" + slot, "");
        if (!name.empty()) {
            item.controlName[i] = name;
            const std::string mirroredName = engine::ReplaceAll(name, "left", "right");
            BoneNameSet[group].insert({name, mirroredName});
        }
        ReadEffect(json, i, slot, item);
    }
}

std::string CustomizationAvatarControlData::LoadLocalJson(const std::string& path) {
    try {
        return engine::files::Read(path);
    } catch (const std::exception& error) {
        APPFramework::Utility::LoggerUtils::LogError(error.what(), "Utils LoadLocalJson");
        return {};
    }
}

void CustomizationAvatarInitEquipData::ParseJson(const std::string& jsonStr) {
    constexpr int32_t Men = 0, Women = 1;
    StandardEquipData = {{Men, {}}, {Women, {}}};
    const JsonData sets = JsonData::Parse(jsonStr);
    std::map<int32_t, int32_t> countByType;
    for (auto& [number, set] : StandardEquipData) {
        for (const JsonData& json : ListAt(sets.At(engine::ToText(number)), "Equips")) {
            const auto item = std::make_shared<EquipItem>();
            item->equip_id = json.At("equip_id").AsInt();
            item->equip_type = json.At("equip_type").AsInt();
            item->equip_path = json.At("equip_path").AsText();
            item->equip_name = json.At("equip_name").AsText();
            item->equip_type_name = json.GetValue("equip_type_name", "");
            item->part_index = ++countByType[item->equip_type];
            set[AvatarPartType(item->equip_type)] = item;
        }
    }
}

void CustomizationAvatarFaceNodeData::ParseJson(const std::string& jsonStr) {
    const JsonData names = JsonData::Parse(jsonStr);
    for (const JsonData& name : ElementsOf(names)) FaceNodeSet.insert(name.AsText());
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
