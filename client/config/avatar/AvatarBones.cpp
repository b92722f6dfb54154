#include "client/config/avatar/AvatarBones.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

const AvatarBoneIniData::Bones& AvatarBoneIniData::GetIniBoneData(int32_t staticId,
                                                                  const engine::Transform& rootBone) {
    // Texts that describe a face or body (see AvatarBodyFaceMaker) multiply bone poses by the same factor.
    constexpr float Factor = 10000;
    const auto known = iniBoneData.find(staticId);
    return known == iniBoneData.end() ? InitBoneData(staticId, rootBone, Factor) : known->second;
}

const AvatarBoneIniData::Bones& AvatarBoneIniData::InitBoneData(int32_t staticId,
                                                                const engine::Transform& rootBone,
                                                                float multiplier) {
    Bones& bones = iniBoneData[staticId];
    bones.clear();
    constexpr bool WithInactive = true;
    rootBone.Owner().Walk(WithInactive, [&](engine::SceneObject& bone) {
        const engine::Transform& pose = bone.Transform();
        // If two bones have the same name, the first one counts.
        bones.try_emplace(bone.Name(),
                          BoneIniData{.pos = pose.LocalPosition() * multiplier,
                                      .scale = pose.LocalScale() * multiplier,
                                      .rotation = engine::ToSignedDegrees(pose.LocalEuler()) * multiplier});
    });
    return bones;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
