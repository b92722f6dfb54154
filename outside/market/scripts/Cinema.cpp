#include "outside/market/scripts/Cinema.h"

#include "engine/audio/AudioSource.h"
#include "engine/scene/Application.h"

namespace Market {

using Telvo::VR::Vask::FilmScreen;

void Cinema::Show() {
    SetBoardText(title);
    const bool isFilmLoaded = m_screen && m_screen->url == film;
    if (film.empty() || isFilmLoaded) return;
    if (!m_screen) CreateScreen();
    m_screen->Load(film);
}

void Cinema::CreateScreen() {
    engine::SceneObject& picture = *Owner().Find("Picture");
    // Distances in metres: the film has its full volume up to just in front of the first row, and can hardly
    // be heard at the town hall.
    const auto sound = picture.AddComponent<engine::AudioSource>();
    sound->nearDistance = 3;
    sound->farDistance = 50;
    // Radius of the sound's source in metres: about the width of the screen.
    sound->radius = 5;

    m_screen = picture.AddComponent<FilmScreen>();
    // The notice says that the film will begin soon.
    const auto hideNotice = [this] { Owner().Find("Notice")->SetActive(false); };
    // Synchronise again each time the film starts over, since it falls behind when a frame takes very long.
    const auto startOver = [this] {
        SyncToClock();
        m_screen->Play();
    };
    m_screen->OnVideoFirstFrameReady = {this, hideNotice};
    m_screen->OnReady = {this, &Cinema::SyncToClock};
    m_screen->OnEnd = {this, startOver};
}

/// Jumps to a position that depends only on the date and time, so that all visitors see the same part of the
/// film.
void Cinema::SyncToClock() {
    const int64_t now = engine::Application::Get().clock.UtcMilliseconds();
    // Both times are in milliseconds. If the film's length is unknown, it's 0 or -1.
    const int32_t length = m_screen->GetDuration();
    if (length > 0) m_screen->SeekTo(static_cast<int32_t>(now % length));
}

}  // namespace Market
