#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "engine/render/animation/Animator.h"

namespace Hotfix {

/// Has a body stand, walk, run and jump as its avatar does, with steps as fast as the ground goes by.
class Legs : public engine::Component {
    using NetworkAvatar = Telvo::Zuzi::QEL::MetaCore::NetworkAvatar;

public:
    /// What it follows, and the body that it moves.
    void Follow(NetworkAvatar& avatar, engine::Animator& body);

    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(Legs, (engine::Component), (), (), ())

private:
    void OnJump(bool jumps);
    void MeasureSpeed(float seconds);
    bool HasLanded() const;
    void Show(std::string_view state, float seconds);

    engine::Ref<NetworkAvatar> m_avatar;
    engine::Ref<engine::Animator> m_body;
    /// By itself: nothing carries it.
    bool m_moves = false;
    /// Over ground, in metres a second, and the place in the last frame.
    float m_speed = 0;
    engine::Vector3 m_place;

    /// The last clip that it asked for. Others may have the body do something else while it stands.
    std::string_view m_shown = "idle";

    enum class Air { None, Up, Landing };
    Air m_air = Air::None;
    /// Where it lands, and for how long it has been on its way there.
    float m_floor = 0, m_landingTime = 0;
};

}  // namespace Hotfix
