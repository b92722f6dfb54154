#include "client/facade/media/FilmScreen.h"

#include "engine/render/Shapes.h"

namespace Telvo::VR::Vask {

void FilmScreen::OnStarted() {
    if (targets.empty()) targets = {engine::Ref<engine::SceneObject>(&Owner())};
    m_picture = targets.front()->GetComponent<engine::MeshRenderer>();
    if (!m_picture && targets.front() == &Owner()) {
        m_picture = Owner().AddComponent<engine::MeshRenderer>();
        m_picture->SetMesh(engine::shapes::Square());
        m_picture->SetSharedMaterial(
            engine::Asset<engine::Material>::Make(engine::Shader::Find("Unlit"), "Film"));
        m_picture->SetCastsShadows(false);
    }
    Light(false);
    Base::OnStarted();
}

void FilmScreen::OnFrame() {
    Base::OnFrame();
    const bool shows = static_cast<bool>(GetVideoTexture());
    if (shows != m_lit) Light(shows);
    // The server may only have been away for a moment.
    if (opensAgain && GetCurrentState() == MediaState::ERROR && !m_pause.Running())
        m_pause = StartTask(OpenAgain());
}

void FilmScreen::Light(bool on) {
    constexpr engine::Colour Dark{0.03f, 0.04f, 0.08f, 1};
    m_lit = on;
    if (m_picture) m_picture->OwnMaterial()->SetColour("_Color", on ? engine::Colour::White() : Dark);
}

engine::Task<> FilmScreen::OpenAgain() {
    constexpr double Pause = 10;
    co_await engine::Seconds(Pause);
    // Another one may be playing by now.
    if (opensAgain && GetCurrentState() == MediaState::ERROR) Load(url);
}

}  // namespace Telvo::VR::Vask
