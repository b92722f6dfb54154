#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Bends an avatar's body after the head and hands of a player with a headset.
///
/// The binders switch it on and off and tell it what it can't see: that the ground under the player moved
/// along. No solver bends anything yet; it keeps what it is told.
class BodyIK : public engine::Component {
public:
    /// What the body moved without taking a step.
    struct PlatformMotion {
        engine::Vector3 way;
        engine::Quaternion turn;
        engine::Vector3 pivot;
    };

    /// The body's topmost bone.
    engine::Ref<engine::Transform> root;

    void AddPlatformMotion(const PlatformMotion& motion) { m_motion = motion; }
    /// The last one.
    const PlatformMotion& Motion() const { return m_motion; }

    BOOST_DESCRIBE_CLASS(BodyIK, (engine::Component), (root), (), ())

private:
    PlatformMotion m_motion;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
