#pragma once

#include <functional>
#include <set>

#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/CustomizationAvatarModelData.h"
#include "client/framework/Service.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::CustomizeAvatar::Protocol {

/// What the right bone gets of the left one's value: its opposite, or the same.
BOOST_DEFINE_ENUM_CLASS(SYMMETRY_TYPE, SYMMETRY_TYPE_0, SYMMETRY_TYPE_1)

/// Shapes an avatar in the editor: single axes of a bone and its twin on the other side, and lists of bones.
///
/// Single values are local ones, in metres, degrees and factors. `vectorIndex` is 0 for x, 1 for y, 2 for z
/// and 3 for all. A missing bone is left out. See AvatarBodyFaceMaker for lists and their callbacks.
class ICustomizeAvatarService : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() {
        return {"CustomizeAvatar-Protocol", "CustomizeAvatar"};
    }

    using Transform = engine::Transform;
    using ControlType = Config::Define::Avatar::ControlItem::ControlType;
    using AvatarBonesData = Config::Define::Avatar::AvatarBonesData;
    using BoneItems = std::vector<Config::Define::Avatar::BoneItem>;
    using Callback = std::function<void(int32_t)>;

    virtual void SetBonePosition(Transform* boneLeft, Transform* boneright, float value, int32_t vectorIndex,
                                 SYMMETRY_TYPE type) = 0;
    /// Without a left bone the right one stays too. An opposite size turns a bone inside out.
    virtual void SetBoneScale(Transform* boneLeft, Transform* boneright, float value, int32_t vectorIndex,
                              SYMMETRY_TYPE type) = 0;
    virtual void SetBoneRotation(Transform* boneLeft, Transform* boneright, float value, int32_t vectorIndex,
                                 SYMMETRY_TYPE type) = 0;
    /// Only what is marked with that type, and for face or body also whatever bones belong to it.
    virtual void CustomizeAvatarByTemplate(ControlType controlType, const AvatarBonesData& bonesData,
                                           const BoneItems& boneItemList,
                                           const std::set<std::string>& FaceNodeSet, const Callback& callback,
                                           float nfactor = 10000) = 0;
    virtual void CustomizeAvatarByAvatarBonesData(const BoneItems& boneItemList,
                                                  const AvatarBonesData& bonesData, const Callback& callback,
                                                  float nfactor = 10000) = 0;
};

}  // namespace Telvo::Zuzi::QEL::CustomizeAvatar::Protocol
