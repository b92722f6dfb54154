#pragma once

#include "client/avatar/service/ICustomizeAvatarService.h"

namespace Telvo::Zuzi::QEL::CustomizeAvatar {

class CustomizeAvatarService final : public Protocol::ICustomizeAvatarService {
public:
    using SYMMETRY_TYPE = Protocol::SYMMETRY_TYPE;

    void SetBonePosition(Transform* boneLeft, Transform* boneright, float value, int32_t vectorIndex,
                         SYMMETRY_TYPE type) override;
    void SetBoneScale(Transform* boneLeft, Transform* boneright, float value, int32_t vectorIndex,
                      SYMMETRY_TYPE type) override;
    void SetBoneRotation(Transform* boneLeft, Transform* boneright, float value, int32_t vectorIndex,
                         SYMMETRY_TYPE type) override;
    void CustomizeAvatarByTemplate(ControlType controlType, const AvatarBonesData& bonesData,
                                   const BoneItems& boneItemList, const std::set<std::string>& FaceNodeSet,
                                   const Callback& callback, float nfactor) override;
    void CustomizeAvatarByAvatarBonesData(const BoneItems& boneItemList, const AvatarBonesData& bonesData,
                                          const Callback& callback, float nfactor) override;
};

}  // namespace Telvo::Zuzi::QEL::CustomizeAvatar
