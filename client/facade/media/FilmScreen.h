#pragma once

#include "client/facade/media/MediaPlayerCtrlX.h"
#include "engine/render/Renderer.h"

namespace Telvo::VR::Vask {

/// All that a screen in a scene needs. Its object shows the film on a mesh, which it makes where there is
/// none: as wide and high as the object, and dark while there is no picture. An AudioSource on the object
/// says how far the film is heard.
///
///     const auto screen = Owner().Find("Screen")->AddComponent<FilmScreen>();
///     screen->loop = true;
///     screen->Load("films/Ostrel.mp4");
class FilmScreen : public MediaPlayerCtrlX {
    using Base = MediaPlayerCtrlX;

public:
    /// What breaks off is opened again after a while.
    bool opensAgain = true;

    FilmScreen() { autoPlay = useResonanceAudio = true; }

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(FilmScreen, (Base), (), (), ())

private:
    void Light(bool on);
    engine::Task<> OpenAgain();

    engine::Ref<engine::MeshRenderer> m_picture;
    bool m_lit = false;
    engine::TaskHandle m_pause;
};

}  // namespace Telvo::VR::Vask
