#pragma once

#include <functional>
#include <set>

#include "client/config/avatar/AvatarBones.h"
#include "client/config/avatar/CustomizationAvatarModelData.h"
#include "client/framework/Service.h"
#include "engine/base/Describe.h"

namespace Telvo::Zuzi::QEL::CustomizeAvatar::Protocol {

/// Selects the value of the right bone in a pair: the left bone's value, negated (SYMMETRY_TYPE_0) or
/// unchanged (SYMMETRY_TYPE_1).
BOOST_DEFINE_ENUM_CLASS(SYMMETRY_TYPE, SYMMETRY_TYPE_0, SYMMETRY_TYPE_1)

/// Shapes an avatar in the avatar editor. Sets single values of a bone and of its counterpart on the other
/// side, or applies a list of bones.
///
/// Single values are local, in metres, degrees or scale factors. `axis` is 0 for x, 1 for y, 2 for z
/// and 3 for all. Null bones are skipped. For lists and their callbacks, see AvatarBodyFaceMaker.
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

    virtual void SetBonePosition(Transform* leftBone, Transform* rightBone, float value, int32_t axis,
                                 SYMMETRY_TYPE type) = 0;
    /// Does nothing if `leftBone` is null. Pass SYMMETRY_TYPE_1 to give both bones the same scale.
    /// SYMMETRY_TYPE_0 negates the right bone's scale, which turns that bone inside out.
    virtual void SetBoneScale(Transform* leftBone, Transform* rightBone, float value, int32_t axis,
                              SYMMETRY_TYPE type) = 0;
    virtual void SetBoneRotation(Transform* leftBone, Transform* rightBone, float value, int32_t axis,
                                 SYMMETRY_TYPE type) = 0;
    /// Applies only those items of `boneItems` that belong to `controlType`: the head or the body. An item
    /// belongs there if its own `controlType` says so, or if its bone does. Bones in `faceBones` belong to
    /// CONTROL_HEAD, all others to CONTROL_BODY.
    virtual void CustomizeAvatarByTemplate(ControlType controlType, const AvatarBonesData& bonesData,
                                           const BoneItems& boneItems, const std::set<std::string>& faceBones,
                                           const Callback& callback, float divisor = 10000) = 0;
    virtual void CustomizeAvatarByAvatarBonesData(const BoneItems& boneItems,
                                                  const AvatarBonesData& bonesData, const Callback& callback,
                                                  float divisor = 10000) = 0;
};

}  // namespace Telvo::Zuzi::QEL::CustomizeAvatar::Protocol
