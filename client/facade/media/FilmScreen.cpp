#include "client/facade/media/FilmScreen.h"

#include "engine/render/Shapes.h"

namespace Telvo::VR::Vask {

void FilmScreen::OnStarted() {
    // The film is shown on `targets`; by default, on this object.
    if (targets.empty()) targets = {engine::Ref<engine::SceneObject>(&Owner())};
    m_renderer = targets.front()->GetComponent<engine::MeshRenderer>();

    // Without a mesh to show the film, add a square to this object.
    const bool showsFilmHere = targets.front() == &Owner();
    if (!m_renderer && showsFilmHere) {
        m_renderer = Owner().AddComponent<engine::MeshRenderer>();
        m_renderer->SetMesh(engine::shapes::Square());
        m_renderer->SetSharedMaterial(
            engine::Asset<engine::Material>::Make(engine::Shader::Find("Unlit"), "Film"));
        m_renderer->SetCastsShadows(false);
    }

    // The screen stays dark until the first video frame has arrived.
    SetLit(false);
    Base::OnStarted();
}

void FilmScreen::OnFrame() {
    Base::OnFrame();
    // The screen is dark while there is no video frame.
    const bool hasVideo = static_cast<bool>(GetVideoTexture());
    if (hasVideo != m_isLit) SetLit(hasVideo);

    // After an error, open the film again a little later: the server may be back by then.
    if (retriesAfterError && GetCurrentState() == MediaState::ERROR && !m_retry.Running())
        m_retry = StartTask(RetryLater());
}

/// Gives the screen its full brightness, or makes it dark.
void FilmScreen::SetLit(bool on) {
    constexpr engine::Colour Dark{0.03f, 0.04f, 0.08f, 1};
    m_isLit = on;
    if (m_renderer) m_renderer->OwnMaterial()->SetColour("_Color", on ? engine::Colour::White() : Dark);
}

/// Waits for some seconds, then opens the film again.
engine::Task<> FilmScreen::RetryLater() {
    constexpr double Pause = 10;
    co_await engine::Seconds(Pause);
    // Check the state again, because another film may have been opened during the pause.
    if (retriesAfterError && GetCurrentState() == MediaState::ERROR) Load(url);
}

}  // namespace Telvo::VR::Vask
