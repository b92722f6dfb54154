#pragma once

#include "engine/render/Camera.h"
#include "session/guests/Seating.h"

namespace Hotfix {

/// Has everybody sit where the world says, the user among them, and lets them clap. Stands beside a theatre's
/// seats and goes with its scene.
class Usher : public engine::Component {
public:
    /// The user claps, and others near see and hear it.
    void Clap();

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Usher, (engine::Component), (), (), ())

private:
    engine::Task<> Follow();
    void TakeOwnSeat();
    void SeatOthers();
    engine::Task<> ClapAt(engine::Ref<engine::SceneObject> avatar);
    engine::Task<> SoundHands(engine::Ref<engine::SceneObject> owner, engine::Vector3 place);

    engine::Ref<SeatsPool> m_pool;
    /// Follows the user's eyes, for the crowds that turn to it.
    engine::Ref<engine::SceneObject> m_view;
    /// On phones and desktops, with what was too near for it before.
    engine::Ref<engine::Camera> m_camera;
    float m_nearPlane = 0;
    Seating m_seating;
    /// As the world counts; 0 without one.
    int64_t m_ownSeat = 0;
    /// Game time.
    double m_clapsUntil = 0;
};

}  // namespace Hotfix
