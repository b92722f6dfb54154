#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "client/config/avatar/AvatarPartType.h"
#include "client/config/avatar/ControlItem.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// Where a bone goes. Components that are UnsetNumber stay as they are.
struct BoneItem {
    /// A bone, or a control of the editor.
    std::string controlName;
    ControlItem::ControlType controlType = ControlItem::CONTROL_BODY;
    engine::Vector3 position, rotation, scale;

    /// All but the control's type.
    void SetBoneItem(const BoneItem& boneItem);
};

struct EquipInitItem {
    AvatarPartType PartType = AvatarPartType::Face;
    /// The equipment's id.
    std::string value;
    std::string color;
};

/// A ready-made face or body: its bones, what it wears and its colours. Holds one model, by whose id all is
/// kept.
class CustomizationAvatarModelData final : public Protocol::ZData {
public:
    std::map<int32_t, std::vector<BoneItem>> allBoneData;
    std::map<int32_t, std::vector<EquipInitItem>> allEquipData;
    /// Colours by material.
    std::map<int32_t, std::map<std::string, std::string>> allColorData;
    int32_t id = 0, gender = 0;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
