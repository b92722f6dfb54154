#include "client/avatar/service/CustomizeAvatarService.h"

#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/StackLog.h"

namespace Telvo::Zuzi::QEL::CustomizeAvatar {

using Maker = Avatar::AvatarBodyFaceMaker;

namespace {

/// Returns the value for the right bone of a pair whose left bone gets `value`.
float ValueOfRightBone(float value, Protocol::SYMMETRY_TYPE type) {
    return type == Protocol::SYMMETRY_TYPE::SYMMETRY_TYPE_1 ? value : -value;
}

}  // namespace

void CustomizeAvatarService::SetBonePosition(Transform* leftBone, Transform* rightBone, float value,
                                             int32_t axis, SYMMETRY_TYPE type) {
    Maker::SetLocalPosition(leftBone, value, axis);
    Maker::SetLocalPosition(rightBone, ValueOfRightBone(value, type), axis);
}

void CustomizeAvatarService::SetBoneScale(Transform* leftBone, Transform* rightBone, float value,
                                          int32_t axis, SYMMETRY_TYPE type) {
    // Without a left bone, the right bone keeps its scale. SetBonePosition() and SetBoneRotation() don't need
    // a left bone.
    if (!leftBone) return;
    Maker::SetLocalScale(leftBone, value, axis);
    Maker::SetLocalScale(rightBone, ValueOfRightBone(value, type), axis);
}

void CustomizeAvatarService::SetBoneRotation(Transform* leftBone, Transform* rightBone, float value,
                                             int32_t axis, SYMMETRY_TYPE type) {
    Maker::SetLocalRotation(leftBone, value, axis);
    Maker::SetLocalRotation(rightBone, ValueOfRightBone(value, type), axis);
}

/// Applies those items of `boneItems` that belong to `controlType`: the head or the body.
void CustomizeAvatarService::CustomizeAvatarByTemplate(ControlType controlType,
                                                       const AvatarBonesData& bonesData,
                                                       const BoneItems& boneItems,
                                                       const std::set<std::string>& faceBones,
                                                       const Callback& callback, float divisor) {
    if (!Maker::HasBones(bonesData.BoneDic, bonesData.BoneArr, bonesData.NameDic)) {
        Avatar::LogWithStack(engine::Severity::Error,
                             "@CustomizeAvatarService CustomizeAvatarByTemplate Error, boneDic, boneArr or "
                             "nameDic invalid!!\n ");
        return callback(Maker::Failed);
    }

    for (const auto& item : boneItems) {
        const auto bone = Maker::GetBoneFromParam(item.controlName, bonesData.BoneDic, bonesData.BoneArr,
                                                  bonesData.NameDic);
        if (!bone) continue;

        // An item belongs to `controlType` if either its own type or its bone's type says so.
        const bool isFaceBone = faceBones.contains(bone->Owner().Name());
        const ControlType boneType = isFaceBone ? ControlType::CONTROL_HEAD : ControlType::CONTROL_BODY;
        const bool isSelected = item.controlType == controlType || boneType == controlType;
        if (isSelected) Maker::SetBoneValue(bone, item, divisor);
    }

    Maker::StandOnFeet(bonesData.RotateRoot.Get(), bonesData.Footsteps.Get(), bonesData.Foottoe.Get());
    callback(Maker::Succeeded);
}

void CustomizeAvatarService::CustomizeAvatarByAvatarBonesData(const BoneItems& boneItems,
                                                              const AvatarBonesData& bonesData,
                                                              const Callback& callback, float divisor) {
    Maker::MakeBodyFace(bonesData, boneItems, callback, divisor);
}

}  // namespace Telvo::Zuzi::QEL::CustomizeAvatar
