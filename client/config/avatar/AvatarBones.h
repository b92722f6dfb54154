#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// Where an avatar's bones are found.
struct AvatarBonesData {
    std::map<std::string, engine::Ref<engine::Transform>> BoneDic;
    std::vector<engine::Ref<engine::Transform>> BoneArr;
    std::map<std::string, int32_t> NameDic;
    engine::Ref<engine::Transform> RotateRoot, Foottoe, Footsteps;
};

/// How a bone rests, each number times the factor with which it was taken.
struct BoneIniData {
    engine::Vector3 pos, scale;
    /// Degrees from -180 to 180.
    engine::Vector3 rotation;
};

/// How the bones of every model rest. Whoever reshapes an avatar leads its bones back from here.
class AvatarBoneIniData {
public:
    using Bones = std::map<std::string, BoneIniData>;

    /// Taken from the first avatar of a model that is asked about, and kept until the process ends.
    static const Bones& GetIniBoneData(int32_t staticId, const engine::Transform& rootBone);
    /// Takes it anew. Of two bones with one name the first counts.
    static const Bones& InitBoneData(int32_t staticId, const engine::Transform& rootBone, float nfactor);

    inline static std::map<int32_t, Bones> iniBoneData;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
