#pragma once

#include "engine/render/Camera.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Ties the own avatar to the rig, and the rig to the keyboard: W or the up arrow walks forward, and so on,
/// as the camera sees it. The camera follows from behind.
///
/// On the rig; the session adds it with the own player.
class KeyboardBinder : public engine::Component {
public:
    /// Metres a second.
    static constexpr float Speed = 2;

    void OnStarted() override;
    void OnFrame() override;
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(KeyboardBinder, (engine::Component), (), (), ())

private:
    void SetMoving(bool moving);
    void SendPlace();

    engine::Ref<engine::Camera> m_camera;
    /// Where the camera looks: degrees about the vertical axis.
    float m_view = 0;
    bool m_moving = false;
    double m_lastSent = -1;
    /// The rig moved since it was last sent.
    bool m_unsent = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
