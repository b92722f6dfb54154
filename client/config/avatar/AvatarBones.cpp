#include "client/config/avatar/AvatarBones.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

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
    rootBone.Owner().Walk(true, [&](engine::SceneObject& bone) {
        const engine::Transform& place = bone.Transform();
        bones.try_emplace(bone.Name(),
                          BoneIniData{place.LocalPosition() * nfactor, place.LocalScale() * nfactor,
                                      engine::ToSignedDegrees(place.LocalEuler()) * nfactor});
    });
    return bones;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
