#pragma once

#include "engine/render/Camera.h"
#include "outside/logic/hotfix/theatre/Seating.h"
#include "outside/logic/hotfix/theatre/Show.h"

namespace Hotfix {

/// A theatre while the user is in it, beside the seats: gives everybody the seat that the world has for them,
/// fills the stands as the world says, and lets people clap. Goes with its scene.
class House : public engine::Component {
public:
    /// The user claps, and others near see and hear it.
    void Clap();

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(House, (engine::Component), (), (), ())

private:
    engine::Task<> Follow();
    void TakeOwnSeat();
    void SeatOthers();
    void FillStands();

    void Tell(const char* command) const;
    void StrikeGong();
    void BeginShow();
    void Hear(engine::SceneObject& avatar, const std::string& command);
    engine::Task<> ClapAt(engine::Ref<engine::SceneObject> avatar);
    engine::Task<> Applaud();
    engine::Task<> HaveAll(int32_t picture, std::string clip);

    engine::Ref<SeatsPool> m_pool;
    engine::Ref<Show> m_show;
    /// Follows the user's eyes, for the crowds that turn to it.
    engine::Ref<engine::SceneObject> m_view;
    /// On phones and desktops, with what was too near for it before.
    engine::Ref<engine::Camera> m_camera;
    float m_nearPlane = 0;
    Seating m_seating;
    /// As the world counts; 0 without one.
    int64_t m_ownSeat = 0;
    std::string m_headCounts;
    /// Game time.
    double m_clapsUntil = 0;
};

}  // namespace Hotfix
