#include "client/avatar/service/CustomizeAvatarService.h"

#include "client/avatar/service/AvatarBodyFaceMaker.h"
#include "client/avatar/service/StackLog.h"

namespace Telvo::Zuzi::QEL::CustomizeAvatar {

using Maker = Avatar::AvatarBodyFaceMaker;

namespace {

float Mirrored(float value, Protocol::SYMMETRY_TYPE type) {
    return type == Protocol::SYMMETRY_TYPE::SYMMETRY_TYPE_1 ? value : -value;
}

}  // namespace

void CustomizeAvatarService::SetBonePosition(Transform* boneLeft, Transform* boneright, float value,
                                             int32_t vectorIndex, SYMMETRY_TYPE type) {
    Maker::SetLocalPosition(boneLeft, value, vectorIndex);
    Maker::SetLocalPosition(boneright, Mirrored(value, type), vectorIndex);
}

void CustomizeAvatarService::SetBoneScale(Transform* boneLeft, Transform* boneright, float value,
                                          int32_t vectorIndex, SYMMETRY_TYPE type) {
    if (!boneLeft) return;
    Maker::SetLocalScale(boneLeft, value, vectorIndex);
    Maker::SetLocalScale(boneright, Mirrored(value, type), vectorIndex);
}

void CustomizeAvatarService::SetBoneRotation(Transform* boneLeft, Transform* boneright, float value,
                                             int32_t vectorIndex, SYMMETRY_TYPE type) {
    Maker::SetLocalRotation(boneLeft, value, vectorIndex);
    Maker::SetLocalRotation(boneright, Mirrored(value, type), vectorIndex);
}

void CustomizeAvatarService::CustomizeAvatarByTemplate(ControlType controlType,
                                                       const AvatarBonesData& bonesData,
                                                       const BoneItems& boneItemList,
                                                       const std::set<std::string>& FaceNodeSet,
                                                       const Callback& callback, float nfactor) {
    if (!Maker::HasBones(bonesData.BoneDic, bonesData.BoneArr, bonesData.NameDic)) {
        Avatar::LogWithStack(engine::Severity::Error,
                             "@CustomizeAvatarService CustomizeAvatarByTemplate Error, boneDic, boneArr or "
                             "nameDic invalid!!\n ");
        return callback(-1);
    }
    for (const auto& item : boneItemList) {
        const auto bone = Maker::GetBoneFromParam(item.controlName, bonesData.BoneDic, bonesData.BoneArr,
                                                  bonesData.NameDic);
        if (!bone) continue;
        const ControlType place = FaceNodeSet.contains(bone->Owner().Name()) ? ControlType::CONTROL_HEAD
                                                                             : ControlType::CONTROL_BODY;
        if (item.controlType == controlType || place == controlType) Maker::SetBoneValue(bone, item, nfactor);
    }
    Maker::StandOnFeet(bonesData.RotateRoot.Get(), bonesData.Footsteps.Get(), bonesData.Foottoe.Get());
    callback(1);
}

void CustomizeAvatarService::CustomizeAvatarByAvatarBonesData(const BoneItems& boneItemList,
                                                              const AvatarBonesData& bonesData,
                                                              const Callback& callback, float nfactor) {
    Maker::MakeBodyFace(bonesData, boneItemList, callback, nfactor);
}

}  // namespace Telvo::Zuzi::QEL::CustomizeAvatar
