#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/player/BodyIK.h"
#include "engine/render/animation/Animator.h"

namespace Hotfix {

/// Plays the animations of a body for standing, walking, running and jumping, as its avatar moves. The speed
/// of the steps matches the avatar's speed. If the avatar turns abruptly, the body follows smoothly.
class WalkAnimator : public engine::Component {
    using NetworkAvatar = Telvo::Zuzi::QEL::MetaCore::NetworkAvatar;

public:
    /// Sets the avatar to follow, and the animator of its body.
    void SetAvatar(NetworkAvatar& avatar, engine::Animator& body);

    void OnAfterFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(WalkAnimator, (engine::Component), (), (), ())

private:
    void OnJump(bool isJumping);
    void MeasureSpeed(float seconds);
    bool HasLanded() const;
    void UpdateStanding(float seconds);
    void UpdateWalking(float blendSeconds);
    void BlendInto(std::string_view animation, float blendSeconds);
    void SmoothTurn(float seconds);

    engine::Ref<NetworkAvatar> m_avatar;
    engine::Ref<engine::Animator> m_body;
    engine::Ref<Telvo::Zuzi::QEL::MetaCore::BodyIK> m_bodyIK;
    /// Whether the avatar walks or runs. False while something else carries it, such as a vehicle.
    bool m_isWalking = false;
    /// `m_speed`: horizontal speed, in metres per second. `m_lastPosition`: position in the last frame.
    float m_speed = 0;
    engine::Vector3 m_lastPosition;
    /// `m_lastHeading`: the avatar's direction in the last frame. `m_bodyAngle`: the body's direction
    /// relative to the avatar; 0 when the body has finished its turn. Both in degrees.
    float m_lastHeading = 0, m_bodyAngle = 0;

    /// The animation that this component started last. Other code may start different ones on a standing
    /// body.
    std::string_view m_lastStarted = "idle";
    /// Seconds until the body looks around; negative while it does.
    float m_secondsToLookAround = 0;

    enum class Air { None, Up, Landing };
    Air m_air = Air::None;
    /// `m_landingHeight`: height at which the current jump ends, in metres. `m_landingSeconds`: seconds since
    /// the avatar began to land.
    float m_landingHeight = 0, m_landingSeconds = 0;
};

}  // namespace Hotfix
