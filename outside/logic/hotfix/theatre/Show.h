#pragma once

#include "client/media/MediaPlayer.h"
#include "client/venue/behaviours/GrowVinesScript.h"
#include "engine/render/Renderer.h"

namespace Hotfix {

/// What happens on a stage every few minutes, for all at the same time, and when somebody strikes the gong:
/// vines grow up the arch, the lights go on, and a song plays on the screen.
///
/// Goes with its scene. What the scene doesn't have is left out.
class Show : public engine::Component {
public:
    /// The song is over, and the audience may clap. The lights stay on for a moment.
    engine::Event<> onSongEnded;

    /// Nothing happens while one runs. `past` is how much of the song the user has missed, in seconds.
    void Begin(double past = 0);

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Show, (engine::Component), (onSongEnded), (), ())

private:
    void PlantVines(engine::SceneObject& vines);
    engine::Task<> FollowClock();
    engine::Task<> Run(double past);
    engine::Task<> Sing(double past);
    void Light(bool on);

    engine::Ref<GrowVinesScript> m_vines;
    engine::Ref<engine::SceneObject> m_lights;
    engine::Ref<engine::MeshRenderer> m_screen;
    engine::Ref<Telvo::Zuzi::QEL::MediaPlayer::MediaPlayer> m_player;
    engine::TaskHandle m_running;
};

/// At the top of the present space or right below, by name; also what is switched off.
engine::Maybe<engine::SceneObject> FindInScene(std::string_view name);

}  // namespace Hotfix
