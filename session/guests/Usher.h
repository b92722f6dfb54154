#pragma once

#include "engine/render/Camera.h"
#include "session/guests/Seating.h"

namespace Hotfix {

/// Puts all players in a theatre on the seats that the server has given them, including the local player.
/// Also lets them clap. This component is on the object with the SeatsPool, and is destroyed with the scene.
class Usher : public engine::Component {
public:
    /// Makes the local player clap. Players nearby see and hear it. Does nothing while the player is still
    /// clapping.
    void Clap();

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Usher, (engine::Component), (), (), ())

private:
    engine::Task<> KeepSeated();
    void TakeOwnSeat();
    void SwitchToOwnEyes(engine::SceneObject& rig);
    void SeatOthers();
    engine::Task<> ShowClapping(engine::Ref<engine::SceneObject> avatar);
    engine::Task<> PlayClapSound(engine::Ref<engine::SceneObject> owner, engine::Vector3 position);

    engine::Ref<SeatsPool> m_pool;
    /// The scene's object "Camera", which moves with the user's eyes. The spectators in the stands turn
    /// towards it.
    engine::Ref<engine::SceneObject> m_viewpoint;
    /// `m_camera`: the third-person camera; null in a headset. `m_originalNearPlane`: its near plane before
    /// the user sat down.
    engine::Ref<engine::Camera> m_camera;
    float m_originalNearPlane = 0;
    Seating m_seating;
    /// The number of the local player's seat, counted from 1; 0 if there is none.
    int64_t m_ownSeat = 0;
    /// When the local player stops clapping, in seconds of game time.
    double m_clapsUntil = 0;
};

}  // namespace Hotfix
