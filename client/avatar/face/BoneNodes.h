#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/Text.h"
#include "engine/scene/SceneObject.h"

namespace LOM::Ivra {

/// An index of a figure's bones by name. It contains the bones that were active when it was constructed.
class BoneNodes {
public:
    /// How names are indexed. `Short` drops everything from "(" on, so that the bone "Jaw (1)" is found as
    /// "Jaw". `Whole` keeps names as they are. If several bones have the same name, the last one is found.
    enum class Keys { Short, Whole };
    explicit BoneNodes(engine::Transform* rootBone, Keys keys = Keys::Short);

    /// Returns the bone with that name, or null. Ignores the last space in `name` and what follows: "Jaw x"
    /// finds the bone "Jaw".
    engine::Maybe<engine::Transform> GetBoneObject(std::string_view name) const;
    /// Returns the hair bone that belongs to the bone `name`: "Hair_Jaw" for "Jaw". The list always has one
    /// entry, which is null if there is no such bone.
    std::vector<engine::Transform*> GetCorrelationBoneObject(std::string_view name) const;

private:
    engine::Ref<engine::Transform> m_rootBone;
    std::unordered_map<std::string, engine::Ref<engine::Transform>, engine::TextHash, std::equal_to<>>
        m_allBones;
};

/// Returns the names of the bones in the path of a NodeInfoData: one for "a/jaw", two for "a/left;a/right".
/// If there are more than two, the path is malformed.
std::vector<std::string> BoneNames(std::string_view path);

}  // namespace LOM::Ivra
