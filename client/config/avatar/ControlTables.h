#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "client/config/avatar/AvatarPartType.h"
#include "client/config/avatar/ControlItem.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The controls of the avatar editor, by group number and then by id. Each is a slider that shapes the
/// avatar's face or body.
class CustomizationAvatarControlData final : public Protocol::ZData {
public:
    std::map<int32_t, std::map<int32_t, std::shared_ptr<ControlItem>>> controlData;
    /// For each group of controls (the sliders of the avatar editor): the names of the bones that they
    /// change, on both sides of the body.
    std::map<int32_t, std::set<std::string>> BoneNameSet;

    void ParseJson(const std::string& jsonStr) override;
    /// Reads a file of the authoring tools. Returns an empty string and logs an error if that fails.
    static std::string LoadLocalJson(const std::string& path);

private:
    void ReadControl(int32_t group, const engine::JsonData& json);
};

/// An item that new avatars wear, or that a ready-made character wears.
struct EquipItem {
    int32_t equip_id = -1;
    std::string equip_icon, equip_path, equip_shoes_path;
    /// Number of the part on which the item is worn, an AvatarPartType.
    int32_t equip_type = -1;
    std::string equip_name, equip_type_name;
    /// Position of the item among all items of the same type, counted from 1.
    int32_t part_index = 0;
    engine::Vector3 pos, rot, scale = engine::Vector3::One();
};

/// What new avatars wear: set 0 for men, set 1 for women.
class CustomizationAvatarInitEquipData final : public Protocol::ZData {
public:
    std::map<int32_t, std::map<AvatarPartType, std::shared_ptr<EquipItem>>> StandardEquipData;

    void ParseJson(const std::string& jsonStr) override;
};

/// The names of all bones that belong to the face. An avatar's other bones belong to the body.
class CustomizationAvatarFaceNodeData final : public Protocol::ZData {
public:
    std::set<std::string> FaceNodeSet;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
