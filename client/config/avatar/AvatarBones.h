#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// An avatar's bones: by name in `BoneDic`, by index in `BoneArr`. `NameDic` has each bone's index by name.
struct AvatarBonesData {
    std::map<std::string, engine::Ref<engine::Transform>> BoneDic;
    std::vector<engine::Ref<engine::Transform>> BoneArr;
    std::map<std::string, int32_t> NameDic;
    engine::Ref<engine::Transform> RotateRoot, Foottoe, Footsteps;
};

/// The rest pose of a bone. All numbers are multiplied by a factor; see AvatarBoneIniData.
struct BoneIniData {
    engine::Vector3 pos, scale;
    /// Rotation in degrees, from -180 to 180, multiplied by the same factor as `pos` and `scale`.
    engine::Vector3 rotation;
};

/// Stores the rest pose of each avatar model, so that code that reshapes avatars can reset the bones. All
/// numbers are multiplied by a factor: 10000, or the `multiplier` of InitBoneData().
class AvatarBoneIniData {
public:
    using Bones = std::map<std::string, BoneIniData>;

    /// Returns the rest pose of the model `staticId`. The first call for a model stores the current pose of
    /// `rootBone` and the bones below it as the rest pose. Later calls return the stored pose, whatever their
    /// `rootBone`.
    static const Bones& GetIniBoneData(int32_t staticId, const engine::Transform& rootBone);
    /// Stores the current pose of `rootBone` and the bones below it, multiplied by `multiplier`, as the rest
    /// pose of the model `staticId`. Replaces an earlier rest pose. If two bones have the same name, the
    /// first one counts.
    static const Bones& InitBoneData(int32_t staticId, const engine::Transform& rootBone, float multiplier);

    inline static std::map<int32_t, Bones> iniBoneData;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
