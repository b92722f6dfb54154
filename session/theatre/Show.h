#pragma once

#include "client/venue/behaviours/GrowVinesScript.h"
#include "session/theatre/Screen.h"

namespace Hotfix::Custom {

/// What happens on a stage for all at the same time: vines grow up the arch, the lights go on, and a song
/// plays on the screen.
///
/// Goes with its scene. What the scene doesn't have is left out.
class Show : public engine::Component {
public:
    /// The song is over, and the audience may clap. The lights stay on for a moment.
    engine::Event<> onSongEnded;

    /// It began so many seconds ago, in place of one that still ends. Whoever comes after the song has missed
    /// it.
    void Begin(double past);

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Show, (engine::Component), (onSongEnded), (), ())

private:
    void PlantVines(engine::SceneObject& vines);
    void HearWishes();
    engine::Task<> Run(double past);
    engine::Task<> Grow(bool up);
    void Light(bool on);

    engine::Ref<GrowVinesScript> m_vines;
    engine::Ref<engine::SceneObject> m_lights;
    engine::Ref<Screen> m_screen;
    engine::TaskHandle m_running, m_growing;
    /// Where the vines are on their way to.
    bool m_up = false;
};

}  // namespace Hotfix::Custom
