#pragma once

#include <map>
#include <string>

#include "client/config/avatar/ControlTables.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Returns the name of the matching bone on the right side, or an empty string if `bone` isn't on the left.
std::string MirroredBone(const std::string& bone);

/// Limits for the shape of a body: how far the avatar editor can change each bone. Also applied to the shapes
/// of other players.
class ShapeLimits {
    using Table = Telvo::Zuzi::QEL::Config::Define::Avatar::CustomizationAvatarControlData;
    using Control = Telvo::Zuzi::QEL::Config::Define::Avatar::ControlItem;

public:
    explicit ShapeLimits(const Table& table);

    /// Moves a bone back within its limits. `restPosition` and `restRotation` are its rest pose. Resets all
    /// values that no control of the editor changes, such as the rotations of the body's bones: only
    /// animations change those.
    void ClampBone(engine::Transform& bone, engine::Vector3 restPosition, engine::Vector3 restRotation) const;

private:
    /// Limits relative to the rest pose. For scales, they are factors.
    struct Range {
        engine::Vector3 min, max;
        void Allow(engine::Vector3 newMin, engine::Vector3 newMax, bool negatesX, bool negatesYZ);
        engine::Vector3 Clamp(engine::Vector3 value) const;
    };
    struct Bone {
        Range position, rotation, scale{engine::Vector3::One(), engine::Vector3::One()};
    };
    void Add(const std::string& bone, const Control& control, bool mirrored);

    std::map<std::string, Bone, std::less<>> m_bones;
};

}  // namespace Hotfix
