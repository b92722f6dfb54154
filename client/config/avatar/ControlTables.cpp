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

}  // namespace

void CustomizationAvatarControlData::ParseJson(const std::string& jsonStr) {
    const JsonData groups = JsonData::Parse(jsonStr);
    for (int32_t group = 0; group < static_cast<int32_t>(groups.Count()); ++group) {
        controlData[group];
        const JsonData* controls = groups.GetValue(engine::ToText(group));
        if (!controls) continue;
        for (const JsonData& control : controls->Elements()) ReadControl(group, control);
    }
}

void CustomizationAvatarControlData::ReadControl(int32_t group, const JsonData& json) {
    const int32_t id = json.GetValue("Id", -1);
    if (id == -1) return;
    auto& kept = controlData[group][id];
    if (!kept) kept = std::make_shared<ControlItem>();
    ControlItem& item = *kept;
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
            BoneNameSet[group].insert({name, engine::ReplaceAll(name, "left", "right")});
        }
        const JsonData* impact = json.GetValue("NodeImpact" + slot);
        if (IsFilled(impact)) item.nodeImpact[i] = impact->AsInt();
        item.positionMin[i] = ReadLimit(json, "Position", "min", slot);
        item.positionMax[i] = ReadLimit(json, "Position", "max", slot);
        item.rotationMin[i] = ReadLimit(json, "Rotation", "min", slot);
        item.rotationMax[i] = ReadLimit(json, "Rotation", "max", slot);
        item.scaleMin[i] = ReadLimit(json, "Scale", "min", slot);
        item.scaleMax[i] = ReadLimit(json, "Scale", "max", slot);
        if (IsFilled(json.GetValue("Mirroring" + slot)))
            item.mirror[i] = json.GetValue("Mirroring" + slot, 0);
        if (IsFilled(json.GetValue("MirroringType" + slot)))
            item.mirrortype[i] = json.GetValue("MirroringType" + slot, 1);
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
    StandardEquipData = {{0, {}}, {1, {}}};
    const JsonData sets = JsonData::Parse(jsonStr);
    std::map<int32_t, int32_t> counts;
    for (auto& [number, set] : StandardEquipData) {
        for (const JsonData& json : ListAt(sets.At(engine::ToText(number)), "Equips")) {
            const auto item = std::make_shared<EquipItem>();
            item->equip_id = json.At("equip_id").AsInt();
            item->equip_type = json.At("equip_type").AsInt();
            item->equip_path = json.At("equip_path").AsText();
            item->equip_name = json.At("equip_name").AsText();
            item->equip_type_name = json.GetValue("equip_type_name", "");
            item->part_index = ++counts[item->equip_type];
            set[AvatarPartType(item->equip_type)] = item;
        }
    }
}

void CustomizationAvatarFaceNodeData::ParseJson(const std::string& jsonStr) {
    const JsonData names = JsonData::Parse(jsonStr);
    for (const JsonData& name : ElementsOf(names)) FaceNodeSet.insert(name.AsText());
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
