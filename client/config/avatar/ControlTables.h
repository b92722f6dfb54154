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

/// The editor's controls, in groups by number.
class CustomizationAvatarControlData final : public Protocol::ZData {
public:
    std::map<int32_t, std::map<int32_t, std::shared_ptr<ControlItem>>> controlData;
    /// Which bones a group's controls touch, on both sides.
    std::map<int32_t, std::set<std::string>> BoneNameSet;

    void ParseJson(const std::string& jsonStr) override;
    /// Of the authoring tree. Empty, with an error line, when it can't be read.
    static std::string LoadLocalJson(const std::string& path);

private:
    void ReadControl(int32_t group, const engine::JsonData& json);
};

/// A thing that an avatar wears from the beginning, or a special character always.
struct EquipItem {
    int32_t equip_id = -1;
    std::string equip_icon, equip_path, equip_shoes_path;
    /// An AvatarPartType.
    int32_t equip_type = -1;
    std::string equip_name, equip_type_name;
    /// Among the things of its type, from 1.
    int32_t part_index = 0;
    engine::Vector3 pos, rot, scale = engine::Vector3::One();
};

/// Standard equipment: two sets, numbered 0 and 1.
class CustomizationAvatarInitEquipData final : public Protocol::ZData {
public:
    std::map<int32_t, std::map<AvatarPartType, std::shared_ptr<EquipItem>>> StandardEquipData;

    void ParseJson(const std::string& jsonStr) override;
};

/// The bones of the face; all others belong to the body.
class CustomizationAvatarFaceNodeData final : public Protocol::ZData {
public:
    std::set<std::string> FaceNodeSet;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
