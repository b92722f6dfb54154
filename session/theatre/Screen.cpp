#include "session/theatre/Screen.h"

#include "engine/scene/Application.h"

namespace Hotfix::Custom {

using namespace Telvo::VR::Vask::Conference;

namespace {

/// Game time falls behind when a frame takes long.
double RealTime() { return engine::Application::Get().clock.RealTime(); }

}  // namespace

void Screen::OnCreated() {
    m_player = GetComponent<ReelcastPlayer>();
    m_film = GetComponent<MovieTexture>();
    if (m_film) m_film->OnReady = {this, &Screen::OnReady};
}

void Screen::Choose(const ScreenWish& wish) {
    m_wish = wish;
    if (Owner().Active()) Load();
}

void Screen::Play(double past) {
    const auto player = GetComponent<ReelcastPlayer>();
    if (!player || !player->UrlsReady()) return;
    m_began = RealTime() - past;
    Owner().SetActive(true);
    Load();
}

void Screen::Stop() {
    if (m_film) m_film->UnLoad();
    Owner().SetActive(false);
}

void Screen::Load() {
    if (!m_player) return;
    m_player->SwitchStreamingUrl(m_wish.view, m_wish.sound, m_wish.size);
    m_wishes[m_player->change.streamingUrl()] = m_wish;
}

/// After a film that can't be played the one before is back, and with it what was chosen then.
void Screen::OnReady() {
    const auto shown = m_wishes.find(m_film->FileName());
    if (shown != m_wishes.end()) m_wish = shown->second;
    Wind();
}

void Screen::OnAfterFrame() {
    if (!m_film) return;
    using State = Telvo::VR::Vask::FilmScreen::MediaState;
    const State state = m_film->GetCurrentState();
    // One that is still being wound shows another moment.
    const bool shows = m_film->GetVideoTexture() && (state == State::PLAYING || state == State::END);
    if (const auto picture = GetComponent<engine::MeshRenderer>()) picture->SetEnabled(shows);
}

/// The show went on meanwhile.
void Screen::OnPause(bool paused) {
    if (!paused && m_film) Wind();
}

void Screen::Wind() {
    constexpr double Unnoticed = 0.4;
    const double past = RealTime() - m_began;
    if (past > Unnoticed) m_film->SeekTo(static_cast<int32_t>(past * 1000));
}

}  // namespace Hotfix::Custom
