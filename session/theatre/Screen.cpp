#include "session/theatre/Screen.h"

#include "engine/scene/Application.h"

namespace Hotfix::Custom {

using namespace Telvo::VR::Vask::Conference;

namespace {

/// Returns the real time in seconds. Films play in real time, while game time falls behind when a frame takes
/// long.
double RealTime() { return engine::Application::Get().clock.RealTime(); }

}  // namespace

void Screen::OnCreated() {
    m_player = GetComponent<ReelcastPlayer>();
    m_film = GetComponent<MovieTexture>();
    if (m_film) m_film->OnReady = {this, &Screen::OnReady};
}

void Screen::ApplySettings(const ScreenSettings& settings) {
    m_settings = settings;
    if (Owner().Active()) Load();
}

void Screen::Play(double startSeconds) {
    // Before the first film, the object hasn't been active, and m_player is still null.
    const auto player = GetComponent<ReelcastPlayer>();
    if (!player || !player->UrlsReady()) return;
    m_filmBegan = RealTime() - startSeconds;
    Owner().SetActive(true);
    Load();
}

void Screen::Stop() {
    if (m_film) m_film->UnLoad();
    Owner().SetActive(false);
}

/// Loads the version of the film that belongs to the user's settings. OnReady() is called when it has loaded.
void Screen::Load() {
    if (!m_player) return;
    m_player->SwitchStreamingUrl(m_settings.view, m_settings.sound, m_settings.size);
    // Remember for OnReady() which settings belong to the version with this URL.
    m_settingsByUrl[m_player->change.streamingUrl()] = m_settings;
}

/// Called when a film is ready to play. If the version that the user has chosen couldn't be played, this is
/// the previous version of the film again. So restore the settings that belong to it.
void Screen::OnReady() {
    const auto settings = m_settingsByUrl.find(m_film->FileName());
    if (settings != m_settingsByUrl.end()) m_settings = settings->second;
    SyncWithShow();
}

/// Shows the picture only while it belongs to the current moment of the film.
void Screen::OnAfterFrame() {
    if (!m_film) return;
    using State = Telvo::VR::Vask::FilmScreen::MediaState;
    const State state = m_film->GetCurrentState();
    // While the film is seeking, the picture still shows a different moment.
    const bool isVisible = m_film->GetVideoTexture() && (state == State::PLAYING || state == State::END);
    if (const auto picture = GetComponent<engine::MeshRenderer>()) picture->SetEnabled(isVisible);
}

/// When the application continues after a pause, seeks to the current moment of the show, which has gone on
/// in the meantime.
void Screen::OnPause(bool paused) {
    if (!paused && m_film) SyncWithShow();
}

/// Seeks to the position that the film should have now. So all users see the same moment, however long
/// the film took to load.
void Screen::SyncWithShow() {
    // Users don't notice a smaller delay than this, but they would notice the seeking.
    constexpr double Unnoticed = 0.4;
    const double secondsPast = RealTime() - m_filmBegan;
    if (secondsPast > Unnoticed) m_film->SeekTo(static_cast<int32_t>(secondsPast * 1000));
}

}  // namespace Hotfix::Custom
