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
    void OnJump(bool jumps);
    void MeasureSpeed(float seconds);
    bool HasLanded() const;
    void UpdateStanding(float seconds);
    /// Plays the animation for walking or running. Blends into it within `blend` seconds.
    void UpdateWalking(float blend);
    /// Blends into an animation within `seconds`, unless this component has started the same one last.
    void Play(std::string_view state, float seconds);
    void SmoothTurn(float seconds);

    engine::Ref<NetworkAvatar> m_avatar;
    engine::Ref<engine::Animator> m_body;
    engine::Ref<Telvo::Zuzi::QEL::MetaCore::BodyIK> m_bodyIK;
    /// Whether the avatar walks or runs. False while something else carries it, such as a vehicle.
    bool m_isWalking = false;
    /// `m_speed`: horizontal speed, in metres per second. `m_position`: position in the last frame.
    float m_speed = 0;
    engine::Vector3 m_position;
    /// `m_heading`: the avatar's direction in the last frame. `m_remainingTurn`: how far the body still has
    /// to turn to face that direction. Both in degrees.
    float m_heading = 0, m_remainingTurn = 0;

    /// The animation that this component started last. Other code may start different ones on a standing
    /// body.
    std::string_view m_lastPlayed = "idle";
    /// Seconds until the body looks around; negative while it does.
    float m_looksAroundIn = 0;

    enum class Air { None, Up, Landing };
    Air m_air = Air::None;
    /// `m_landingHeight`: height at which the current jump ends, in metres. `m_landingTime`: seconds since
    /// the avatar began to land.
    float m_landingHeight = 0, m_landingTime = 0;
};

}  // namespace Hotfix
