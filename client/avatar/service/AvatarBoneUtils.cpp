#include "client/avatar/service/AvatarBoneUtils.h"

#include "client/config/avatar/AvatarBones.h"

namespace Telvo::Zuzi::QEL::Avatar {

namespace {

/// Moves bones back to the rest pose of the model `staticId`, but only those for whose names `isSelected`
/// returns true.
template <typename IsSelected>
void ResetBones(int32_t staticId, engine::Transform* rootBone, float divisor, IsSelected&& isSelected) {
    if (!rootBone || divisor == 0) return;
    const auto& restPose = Config::Define::Avatar::AvatarBoneIniData::GetIniBoneData(staticId, *rootBone);
    const auto resetBone = [&](engine::SceneObject& object) {
        const auto pose = restPose.find(object.Name());
        if (pose == restPose.end() || !isSelected(object.Name())) return;

        // The rest pose is stored like the shapes of avatars: as the real values multiplied by `divisor`.
        engine::Transform& bone = object.Transform();
        bone.SetLocalPosition(pose->second.pos / divisor);
        bone.SetLocalScale(pose->second.scale / divisor);
        bone.SetLocalEuler(pose->second.rotation / divisor);
    };
    rootBone->Owner().Walk(/*withInactive=*/false, resetBone);
}

}  // namespace

void AvatarBoneUtils::ResetBone(const Protocol::IAvatarModel* model, float divisor) {
    if (model) ResetBone(model->StaticId(), model->RootBone(), divisor);
}

void AvatarBoneUtils::ResetBone(int32_t staticId, engine::Transform* rootBone, float divisor) {
    const auto selectAll = [](const std::string&) { return true; };
    ResetBones(staticId, rootBone, divisor, selectAll);
}

void AvatarBoneUtils::ResetBone(const Protocol::IAvatarModel* model, ControlType resetType,
                                const std::set<std::string>& faceBones, float divisor) {
    if (model) ResetBone(model->StaticId(), model->RootBone(), resetType, faceBones, divisor);
}

void AvatarBoneUtils::ResetBone(int32_t staticId, engine::Transform* rootBone, ControlType resetType,
                                const std::set<std::string>& faceBones, float divisor) {
    const auto hasResetType = [&](const std::string& boneName) {
        const ControlType boneType =
            faceBones.contains(boneName) ? ControlType::CONTROL_HEAD : ControlType::CONTROL_BODY;
        return boneType == resetType;
    };
    ResetBones(staticId, rootBone, divisor, hasResetType);
}

}  // namespace Telvo::Zuzi::QEL::Avatar
