#include "client/config/avatar/AvatarBones.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::Vector3;

const AvatarBoneIniData::Bones& AvatarBoneIniData::GetIniBoneData(int32_t staticId,
                                                                  const engine::Transform& rootBone) {
    constexpr float Factor = 10000;
    const auto known = iniBoneData.find(staticId);
    return known == iniBoneData.end() ? InitBoneData(staticId, rootBone, Factor) : known->second;
}

const AvatarBoneIniData::Bones& AvatarBoneIniData::InitBoneData(int32_t staticId,
                                                                const engine::Transform& rootBone,
                                                                float nfactor) {
    Bones& bones = iniBoneData[staticId] = {};
    const auto centred = [](float angle) { return angle > 180 ? angle - 360 : angle; };
    rootBone.Owner().Walk(true, [&](engine::SceneObject& bone) {
        const engine::Transform& place = bone.Transform();
        const Vector3 angles = place.LocalEuler();
        bones.try_emplace(
            bone.Name(),
            BoneIniData{place.LocalPosition() * nfactor, place.LocalScale() * nfactor,
                        Vector3{centred(angles.x), centred(angles.y), centred(angles.z)} * nfactor});
    });
    return bones;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
