#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/player/BodyIK.h"
#include "engine/render/animation/Animator.h"

namespace Hotfix {

/// Has a body stand, walk, run and jump as its avatar does, with steps as fast as the ground goes by, and
/// turn after it where it is turned at once.
class Legs : public engine::Component {
    using NetworkAvatar = Telvo::Zuzi::QEL::MetaCore::NetworkAvatar;

public:
    /// What it follows, and the body that it moves.
    void Follow(NetworkAvatar& avatar, engine::Animator& body);

    void OnAfterFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(Legs, (engine::Component), (), (), ())

private:
    void OnJump(bool jumps);
    void MeasureSpeed(float seconds);
    bool HasLanded() const;
    void Stand(float seconds);
    void Show(std::string_view state, float seconds);
    void TurnAfter(float seconds);

    engine::Ref<NetworkAvatar> m_avatar;
    engine::Ref<engine::Animator> m_body;
    engine::Ref<Telvo::Zuzi::QEL::MetaCore::BodyIK> m_bend;
    /// By itself: nothing carries it.
    bool m_moves = false;
    /// Over ground, in metres a second, and the place in the last frame.
    float m_speed = 0;
    engine::Vector3 m_place;
    /// Where the avatar faces, in degrees, and how far the body still is from there.
    float m_heading = 0, m_behind = 0;

    /// The last clip that it asked for. Others may have the body do something else while it stands.
    std::string_view m_shown = "idle";
    /// Seconds until it looks around; below zero while it does.
    float m_restsFor = 0;

    enum class Air { None, Up, Landing };
    Air m_air = Air::None;
    /// Where it lands, and for how long it has been on its way there.
    float m_floor = 0, m_landingTime = 0;
};

}  // namespace Hotfix
