#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/Text.h"
#include "engine/scene/SceneObject.h"

namespace LOM::Ivra {

/// The bones of a figure by name, as they were when it was built. Hidden ones don't count.
class BoneNodes {
public:
    /// Where numbers in parentheses are dropped, "Jaw (1)" is a "Jaw" too; of several the last one counts.
    enum class Keys { Short, Whole };
    explicit BoneNodes(engine::Transform* rootBone, Keys keys = Keys::Short);

    /// A last word after a blank is ignored: "Jaw x" finds "Jaw".
    engine::Maybe<engine::Transform> GetBoneObject(std::string_view name) const;
    /// The bones of what is attached that go with this one, "Hair_Jaw" for "Jaw". Entries may be none.
    std::vector<engine::Transform*> GetCorrelationBoneObject(std::string_view name) const;

private:
    engine::Ref<engine::Transform> m_rootBone;
    std::unordered_map<std::string, engine::Ref<engine::Transform>, engine::TextHash, std::equal_to<>>
        m_allBones;
};

/// The bones that a point of the node table names: one, or the left and the right one. Another count is a
/// malformed path.
std::vector<std::string> BoneNames(std::string_view path);

}  // namespace LOM::Ivra
