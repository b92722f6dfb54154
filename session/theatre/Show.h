#pragma once

#include "client/venue/behaviours/GrowVinesScript.h"
#include "session/theatre/Screen.h"

namespace Hotfix::Custom {

/// The show on a theatre's stage, at the same time for all users: vines grow up the arch, the lights go on,
/// and a song plays on the screen.
///
/// This component is destroyed with its scene. If the scene lacks some of these parts, the show goes on
/// without them.
class Show : public engine::Component {
public:
    /// Raised when the song is over and the audience may clap. The lights stay on for a while.
    engine::Event<> onSongEnded;

    /// Joins a show that began `secondsAgo` seconds ago, and stops the previous show if it's still running.
    /// Does neither if the song of the new show is already over.
    void Begin(double secondsAgo);

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Show, (engine::Component), (onSongEnded), (), ())

private:
    void InitVines(engine::SceneObject& vines);
    void ConnectSettings();
    engine::Task<> Run(double secondsAgo);
    void BeginMovingVines(bool up);
    engine::Task<> MoveVines(bool up);
    void SetLights(bool on);

    engine::Ref<GrowVinesScript> m_vines;
    engine::Ref<engine::SceneObject> m_lights;
    engine::Ref<Screen> m_screen;
    engine::TaskHandle m_showTask, m_vinesTask;
    /// Whether the vines grow or are fully grown. False if they shrink or have shrunk.
    bool m_areVinesUp = false;
};

}  // namespace Hotfix::Custom
