#include "outside/market/scripts/Cinema.h"

#include "engine/audio/AudioSource.h"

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
        m_screen->loop = true;
        m_screen->OnVideoFirstFrameReady = {this, [this] { Owner().Find("Notice")->SetActive(false); }};
    }
    m_screen->Load(film);
}

}  // namespace Market
