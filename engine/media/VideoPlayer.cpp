#include "engine/media/VideoPlayer.h"

#include <algorithm>
#include <cmath>

#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/media/Film.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

/// The video players that are enabled.
struct VideoPlayers {
    static std::vector<VideoPlayer*>& All() {
        static std::vector<VideoPlayer*>& all = *new std::vector<VideoPlayer*>;
        return all;
    }
    static void Update(const Application& application) {
        Film::UpdateAll(application.clock.UnscaledFrameTime());
        // Iterate by index, since event handlers may destroy players.
        for (size_t i = 0; i < All().size(); ++i) All()[i]->Update();
    }
};

VideoPlayer::VideoPlayer() = default;
VideoPlayer::~VideoPlayer() { Close(); }

void VideoPlayer::Open(const std::string& address, bool play) {
    Close();
    m_film = Film::Open(address, {.allows = allows});
    m_film->onEvent = [this](FilmEvent what) { OnFilmEvent(what); };
    m_film->SetLoop(loop);
    m_film->ShowEveryFrame(!frameReady.Empty());
    m_film->SetVolume(m_volume);
    m_wanted = play;
    PlaySound();
    PlayOrPause();
}

void VideoPlayer::Close() {
    if (m_film) m_film->onEvent = nullptr;
    m_film = nullptr;
    m_picture = nullptr;
    m_pictures = m_told = 0;
    m_wanted = false;
}

void VideoPlayer::Play() {
    if (!m_film || m_film->Failed()) return;
    m_wanted = true;
    PlayOrPause();
}

void VideoPlayer::Pause() {
    m_wanted = false;
    PlayOrPause();
}

void VideoPlayer::Stop() {
    Pause();
    Seek(0);
}

void VideoPlayer::Seek(double seconds) {
    if (m_film) m_film->Seek(seconds);
}

void VideoPlayer::PlayOrPause() {
    if (!m_film) return;
    const bool plays = m_wanted && m_joined && !Application::Get().Paused();
    if (plays && !m_film->Playing())
        m_film->Play();
    else if (!plays)
        m_film->Pause();
}

bool VideoPlayer::HasMedia() const { return m_film != nullptr; }
bool VideoPlayer::HasMetadata() const { return m_film && m_film->Ready(); }
bool VideoPlayer::CanPlay() const { return HasMetadata() && !m_film->Failed(); }
bool VideoPlayer::IsPlaying() const { return CanPlay() && m_wanted; }
bool VideoPlayer::IsPaused() const { return CanPlay() && !m_wanted && !m_film->Finished(); }
bool VideoPlayer::IsFinished() const { return m_film && m_film->Finished(); }
double VideoPlayer::Time() const { return m_film ? m_film->Position() : 0; }
double VideoPlayer::Duration() const { return HasMetadata() ? m_film->Duration() : 0; }
double VideoPlayer::SeekableEnd() const { return std::isinf(Duration()) ? 0 : Duration(); }
bool VideoPlayer::HasVideo() const { return HasMetadata() && m_film->HasVideo(); }
int VideoPlayer::Width() const { return HasVideo() ? m_film->Width() : 0; }
int VideoPlayer::Height() const { return HasVideo() ? m_film->Height() : 0; }

void VideoPlayer::SetVolume(float volume) {
    m_volume = volume;
    if (m_film) m_film->SetVolume(volume);
}

void VideoPlayer::SetOutput(Maybe<AudioSource> output) {
    if (m_output == output.Get()) return;
    if (m_output && m_film) m_output->Stop();
    m_output = output.Get();
    PlaySound();
}

float VideoPlayer::MasterVolume() { return Film::MasterVolume(); }
void VideoPlayer::SetMasterVolume(float volume) { Film::SetMasterVolume(volume); }

void VideoPlayer::PlaySound() {
    if (!m_film) return;
    if (m_output)
        m_output->PlayStream(m_film->CreateSoundStream());
    else
        audio::Play(m_film->CreateSoundStream());
}

void VideoPlayer::Update() {
    if (!m_film) return;
    m_film->SetLoop(loop);
    m_film->SetSpeed(speed);
    m_film->ShowEveryFrame(!frameReady.Empty());
    UpdatePicture();
    // An AudioSource stops when its object is deactivated. Start the sound again once the object is active.
    if (m_output && !m_output->IsPlaying() && m_output->ActiveAndEnabled()) PlaySound();
    if (std::exchange(m_told, m_pictures) < m_pictures) frameReady.Raise(m_pictures - 1);
}

void VideoPlayer::UpdatePicture() {
    if (m_film->UpdateTexture(m_picture)) ++m_pictures;
}

void VideoPlayer::OnFilmEvent(FilmEvent what) {
    const auto raise = [this](VideoEvent told, int code = 0) { event.Raise(told, code); };
    UpdatePicture();
    switch (what) {
        case FilmEvent::Ready:
            return raise(VideoEvent::ReadyToPlay);
        case FilmEvent::Started:
            return raise(VideoEvent::Started);
        case FilmEvent::FirstPicture:
            return raise(VideoEvent::FirstFrameReady);
        case FilmEvent::SizeChanged:
            return raise(VideoEvent::ResolutionChanged);
        case FilmEvent::StartedBuffering:
            return raise(VideoEvent::StartedBuffering);
        case FilmEvent::FinishedBuffering:
            return raise(VideoEvent::FinishedBuffering);
        case FilmEvent::FinishedSeeking:
            return;
        case FilmEvent::Finished:
            m_wanted = false;
            return raise(VideoEvent::FinishedPlaying);
        case FilmEvent::LoadFailed:
            m_wanted = false;
            return raise(VideoEvent::Error, LoadFailed);
        case FilmEvent::DecodingFailed:
            m_wanted = false;
            return raise(VideoEvent::Error, DecodingFailed);
    }
}

void VideoPlayer::OnJoin() {
    VideoPlayers::All().push_back(this);
    m_joined = true;
    PlayOrPause();
}

void VideoPlayer::OnLeave() {
    std::erase(VideoPlayers::All(), this);
    m_joined = false;
    PlayOrPause();
}

void VideoPlayer::OnPause(bool) { PlayOrPause(); }

namespace media {

void Start(Application& application) {
    ComponentType::Register<VideoPlayer>();
    application.AddStep(FrameMoment::Input, [&application] { VideoPlayers::Update(application); });
}

void Stop() { Film::EndAll(); }

}  // namespace media

}  // namespace engine
