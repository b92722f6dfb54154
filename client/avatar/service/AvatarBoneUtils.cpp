#include "client/avatar/service/AvatarBoneUtils.h"

#include "client/config/avatar/AvatarBones.h"

namespace Telvo::Zuzi::QEL::Avatar {

namespace {

/// Moves bones back to the model's rest pose, but only those for whose names `chosen` returns true. `ratio`:
/// the factor by which the stored rest pose was multiplied.
template <typename Chosen>
void ResetBones(int32_t staticId, engine::Transform* rootBone, float ratio, Chosen&& chosen) {
    if (!rootBone || ratio == 0) return;
    const auto& rest = Config::Define::Avatar::AvatarBoneIniData::GetIniBoneData(staticId, *rootBone);
    rootBone->Owner().Walk(false, [&](engine::SceneObject& object) {
        const auto bone = rest.find(object.Name());
        if (bone == rest.end() || !chosen(object.Name())) return;
        engine::Transform& place = object.Transform();
        place.SetLocalPosition(bone->second.pos / ratio);
        place.SetLocalScale(bone->second.scale / ratio);
        place.SetLocalEuler(bone->second.rotation / ratio);
    });
}

}  // namespace

void AvatarBoneUtils::ResetBone(const Protocol::IAvatarModel* model, float ratio) {
    if (model) ResetBone(model->StaticId(), model->RootBone(), ratio);
}

void AvatarBoneUtils::ResetBone(int32_t staticId, engine::Transform* rootBone, float ratio) {
    ResetBones(staticId, rootBone, ratio, [](const std::string&) { return true; });
}

void AvatarBoneUtils::ResetBone(const Protocol::IAvatarModel* model, ControlType resetType,
                                const std::set<std::string>& faceNodeSet, float ratio) {
    if (model) ResetBone(model->StaticId(), model->RootBone(), resetType, faceNodeSet, ratio);
}

void AvatarBoneUtils::ResetBone(int32_t staticId, engine::Transform* rootBone, ControlType resetType,
                                const std::set<std::string>& faceNodeSet, float ratio) {
    ResetBones(staticId, rootBone, ratio, [&](const std::string& name) {
        return resetType ==
               (faceNodeSet.contains(name) ? ControlType::CONTROL_HEAD : ControlType::CONTROL_BODY);
    });
}

}  // namespace Telvo::Zuzi::QEL::Avatar
