#pragma once

#include "client/facade/media/MediaPlayerCtrlX.h"
#include "engine/render/Renderer.h"

namespace Telvo::VR::Vask {

/// A complete video screen. It shows the film on the mesh of its object. If the object has no mesh, the
/// screen adds a square, which the object's scale stretches to the right size. The screen is dark while there
/// is no video frame. An AudioSource on the object sets how far the film can be heard.
///
///     const auto screen = Owner().Find("Screen")->AddComponent<FilmScreen>();
///     screen->loop = true;
///     screen->Load("films/Ostrel.mp4");
class FilmScreen : public MediaPlayerCtrlX {
    using Base = MediaPlayerCtrlX;

public:
    /// Whether to open the film again some seconds after an error.
    bool retriesAfterError = true;

    FilmScreen() { autoPlay = useResonanceAudio = true; }

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(FilmScreen, (Base), (), (), ())

private:
    void SetLit(bool on);
    engine::Task<> RetryLater();

    engine::Ref<engine::MeshRenderer> m_renderer;
    /// Whether the screen has its full brightness, because there is a video frame.
    bool m_isLit = false;
    engine::TaskHandle m_retry;
};

}  // namespace Telvo::VR::Vask
