#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "client/config/avatar/AvatarPartType.h"
#include "client/config/avatar/ControlItem.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// Position, rotation and scale to give to a bone. If a number is UnsetNumber, the bone keeps its own value.
struct BoneItem {
    /// Name of a bone, or of a control of the avatar editor.
    std::string controlName;
    ControlItem::ControlType controlType = ControlItem::CONTROL_BODY;
    engine::Vector3 position, rotation, scale;

    /// Copies everything except `controlType`.
    void SetBoneItem(const BoneItem& boneItem);
};

struct EquipInitItem {
    AvatarPartType PartType = AvatarPartType::Face;
    /// The equipment's id.
    std::string value;
    std::string color;
};

/// A ready-made face or body: bones, clothes and colours. ParseJson() reads a single model, whose `id` is the
/// key in all maps.
class CustomizationAvatarModelData final : public Protocol::ZData {
public:
    std::map<int32_t, std::vector<BoneItem>> allBoneData;
    std::map<int32_t, std::vector<EquipInitItem>> allEquipData;
    /// Colours by model id, then by name of the material.
    std::map<int32_t, std::map<std::string, std::string>> allColorData;
    int32_t id = 0, gender = 0;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
