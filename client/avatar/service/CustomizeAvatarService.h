#pragma once

#include "client/avatar/service/ICustomizeAvatarService.h"

namespace Telvo::Zuzi::QEL::CustomizeAvatar {

class CustomizeAvatarService final : public Protocol::ICustomizeAvatarService {
public:
    using SYMMETRY_TYPE = Protocol::SYMMETRY_TYPE;

    void SetBonePosition(Transform* leftBone, Transform* rightBone, float value, int32_t axis,
                         SYMMETRY_TYPE type) override;
    void SetBoneScale(Transform* leftBone, Transform* rightBone, float value, int32_t axis,
                      SYMMETRY_TYPE type) override;
    void SetBoneRotation(Transform* leftBone, Transform* rightBone, float value, int32_t axis,
                         SYMMETRY_TYPE type) override;
    void CustomizeAvatarByTemplate(ControlType controlType, const AvatarBonesData& bonesData,
                                   const BoneItems& boneItems, const std::set<std::string>& faceBones,
                                   const Callback& callback, float divisor) override;
    void CustomizeAvatarByAvatarBonesData(const BoneItems& boneItems, const AvatarBonesData& bonesData,
                                          const Callback& callback, float divisor) override;
};

}  // namespace Telvo::Zuzi::QEL::CustomizeAvatar
