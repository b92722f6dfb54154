#include "outside/market/scripts/Cinema.h"

#include "engine/audio/AudioSource.h"
#include "engine/scene/Application.h"

namespace Market {

using Telvo::VR::Vask::FilmScreen;

void Cinema::Show() {
    Write(title);
    if (film.empty() || (m_screen && m_screen->url == film)) return;
    if (!m_screen) {
        engine::SceneObject& picture = *Owner().Find("Picture");
        // Full in front of the first row, and hardly heard at the town hall.
        const auto sound = picture.AddComponent<engine::AudioSource>();
        sound->nearDistance = 3;
        sound->farDistance = 50;
        // As wide as the screen.
        sound->radius = 5;
        m_screen = picture.AddComponent<FilmScreen>();
        m_screen->OnVideoFirstFrameReady = {this, [this] { Owner().Find("Notice")->SetActive(false); }};
        m_screen->OnReady = {this, &Cinema::CatchUp};
        // Each round anew, since long frames have kept some back.
        m_screen->OnEnd = {this, [this] {
                               CatchUp();
                               m_screen->Play();
                           }};
    }
    m_screen->Load(film);
}

void Cinema::CatchUp() {
    const int64_t now = engine::Application::Get().clock.UtcMilliseconds();
    const int32_t length = m_screen->GetDuration();
    if (length > 0) m_screen->SeekTo(static_cast<int32_t>(now % length));
}

}  // namespace Market
