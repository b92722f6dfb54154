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
Vector3 ReadLimit(const JsonData& json, const char* keyPrefix, const char* minOrMax,
                  const std::string& keySuffix) {
    const auto readAxis = [&](const char* axis) {
        const JsonData* value = json.GetValue(std::string(keyPrefix) + axis + minOrMax + keySuffix);
        return IsFilled(value) ? engine::ParseFloat(value->ToString()).value_or(UnsetNumber) : UnsetNumber;
    };
    return {readAxis("X"), readAxis("Y"), readAxis("Z")};
}

/// Reads the limits for the bone with the index `i`. `keySuffix`: end of the JSON keys for that bone, such as
/// "1" in "PositionXmin1".
void ReadLimits(const JsonData& json, size_t i, const std::string& keySuffix, ControlItem& item) {
    item.positionMin[i] = ReadLimit(json, "Position", "min", keySuffix);
    item.positionMax[i] = ReadLimit(json, "Position", "max", keySuffix);
    item.rotationMin[i] = ReadLimit(json, "Rotation", "min", keySuffix);
    item.rotationMax[i] = ReadLimit(json, "Rotation", "max", keySuffix);
    item.scaleMin[i] = ReadLimit(json, "Scale", "min", keySuffix);
    item.scaleMax[i] = ReadLimit(json, "Scale", "max", keySuffix);
}

/// Reads how the control changes the bone with the index `i`. `keySuffix`: end of the JSON keys for that
/// bone, such as "1" in "Mirroring1".
void ReadEffect(const JsonData& json, size_t i, const std::string& keySuffix, ControlItem& item) {
    // Must be a JSON integer. The numbers below may also be written as text.
    const JsonData* impact = json.GetValue("NodeImpact" + keySuffix);
    if (IsFilled(impact)) item.nodeImpact[i] = impact->AsInt();
    ReadLimits(json, i, keySuffix, item);
    // 1 if the control also changes the bone on the other side of the body.
    const JsonData* mirror = json.GetValue("Mirroring" + keySuffix);
    if (IsFilled(mirror)) item.mirror[i] = mirror->ToInt();
    const JsonData* mirrorType = json.GetValue("MirroringType" + keySuffix);
    if (IsFilled(mirrorType)) item.mirrortype[i] = mirrorType->ToInt();
}

}  // namespace

/// Reads the groups of controls with which the avatar editor shapes faces and bodies.
void CustomizationAvatarControlData::ParseJson(const std::string& jsonStr) {
    // The groups are members of an object, with the keys "0", "1" and so on.
    const JsonData groups = JsonData::Parse(jsonStr);
    for (int32_t group = 0; group < static_cast<int32_t>(groups.Count()); ++group) {
        // A group without controls gets an entry, too.
        controlData.try_emplace(group);
        const JsonData* controls = groups.GetValue(engine::ToText(group));
        if (!controls) continue;
        for (const JsonData& control : controls->Elements()) ReadControl(group, control);
    }
}

/// Reads a control of the avatar editor: which bones it changes, how, and within which limits. `group`: the
/// control's key in `controlData`.
void CustomizationAvatarControlData::ReadControl(int32_t group, const JsonData& json) {
    constexpr int32_t NoId = -1;
    const int32_t id = json.GetValue("Id", NoId);
    if (id == NoId) return;

    // A second row with the same id changes the same control. What the second row lacks stays, except the
    // limits, which InitItem() removes.
    std::shared_ptr<ControlItem>& control = controlData[group][id];
    if (!control) control = std::make_shared<ControlItem>();
    ControlItem& item = *control;
    item.InitItem();
    item.Id = id;
    ReadEnum(json, "controlFactor", item.ctrlFactor);
    ReadEnum(json, "controlXYZ", item.ctrlXYZ);
    ReadEnum(json, "controlType", item.ctrlType);

    for (size_t i = 0; i < ControlItem::configNum; ++i) {
        // The JSON keys for a bone end with its number, counted from 1.
        const std::string keySuffix = engine::ToText(i + 1);
        const std::string name = json.GetValue("controllerName" + keySuffix, "");
        if (!name.empty()) {
            item.controlName[i] = name;
            // Add the bone on the other side of the body, too. The name of a middle bone stays the same.
            const std::string mirroredName = engine::ReplaceAll(name, "left", "right");
            BoneNameSet[group].insert({name, mirroredName});
        }
        ReadEffect(json, i, keySuffix, item);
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

/// Reads what new avatars wear.
void CustomizationAvatarInitEquipData::ParseJson(const std::string& jsonStr) {
    constexpr int32_t Men = 0, Women = 1;
    StandardEquipData = {{Men, {}}, {Women, {}}};
    const JsonData sets = JsonData::Parse(jsonStr);
    // Number of items of each type so far, in both sets together. If each set has one hat, their `part_index`
    // is 1 and 2.
    std::map<int32_t, int32_t> countByType;
    for (auto& [setNumber, set] : StandardEquipData) {
        for (const JsonData& json : ListAt(sets.At(engine::ToText(setNumber)), "Equips")) {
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
