#include "engine/media/VideoPlayer.h"

#include <algorithm>
#include <cmath>

#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/media/Film.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

/// Those that are enabled.
struct VideoPlayers {
    static std::vector<VideoPlayer*>& All() {
        static std::vector<VideoPlayer*>& all = *new std::vector<VideoPlayer*>;
        return all;
    }
    static void Step(const Application& application) {
        Film::StepAll(application.clock.UnscaledFrameTime());
        // A listener may end players.
        for (size_t i = 0; i < All().size(); ++i) All()[i]->Step();
    }
};

VideoPlayer::VideoPlayer() = default;
VideoPlayer::~VideoPlayer() { Close(); }

void VideoPlayer::Open(const std::string& address, bool play) {
    Close();
    m_film = Film::Open(address, {.allows = allows});
    m_film->onEvent = [this](FilmEvent what) { Hear(what); };
    m_film->SetLoop(loop);
    m_film->SetPatient(!frameReady.Empty());
    m_film->SetVolume(m_volume);
    m_wanted = play;
    PlaySound();
    Follow();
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
    Follow();
}

void VideoPlayer::Pause() {
    m_wanted = false;
    Follow();
}

void VideoPlayer::Stop() {
    Pause();
    Seek(0);
}

void VideoPlayer::Seek(double seconds) {
    if (m_film) m_film->Seek(seconds);
}

void VideoPlayer::Follow() {
    if (!m_film) return;
    const bool plays = m_wanted && m_joined && !Application::Get().Paused();
    if (plays && !m_film->Playing())
        m_film->Play();
    else if (!plays)
        m_film->Pause();
}

bool VideoPlayer::HasMedia() const { return m_film != nullptr; }
bool VideoPlayer::HasInformation() const { return m_film && m_film->Ready(); }
bool VideoPlayer::CanPlay() const { return HasInformation() && !m_film->Failed(); }
bool VideoPlayer::IsPlaying() const { return CanPlay() && m_wanted; }
bool VideoPlayer::IsPaused() const { return CanPlay() && !m_wanted && !m_film->Finished(); }
bool VideoPlayer::IsFinished() const { return m_film && m_film->Finished(); }
double VideoPlayer::Time() const { return m_film ? m_film->Position() : 0; }
double VideoPlayer::Duration() const { return HasInformation() ? m_film->Duration() : 0; }
double VideoPlayer::SeekableEnd() const { return std::isinf(Duration()) ? 0 : Duration(); }
bool VideoPlayer::HasVideo() const { return HasInformation() && m_film->HasPictures(); }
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

float VideoPlayer::VolumeOfAll() { return Film::VolumeOfAll(); }
void VideoPlayer::SetVolumeOfAll(float volume) { Film::SetVolumeOfAll(volume); }

void VideoPlayer::PlaySound() {
    if (!m_film) return;
    if (m_output)
        m_output->PlayStream(m_film->Sound());
    else
        audio::Play(m_film->Sound());
}

void VideoPlayer::Step() {
    if (!m_film) return;
    m_film->SetLoop(loop);
    m_film->SetSpeed(speed);
    m_film->SetPatient(!frameReady.Empty());
    TakePicture();
    // It fell silent when its object was switched off.
    if (m_output && !m_output->IsPlaying() && m_output->ActiveAndEnabled()) PlaySound();
    if (std::exchange(m_told, m_pictures) < m_pictures) frameReady.Raise(m_pictures - 1);
}

void VideoPlayer::TakePicture() {
    if (m_film->Show(m_picture)) ++m_pictures;
}

void VideoPlayer::Hear(FilmEvent what) {
    const auto raise = [this](VideoEvent told, int code = 0) { event.Raise(told, code); };
    TakePicture();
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
        case FilmEvent::Sought:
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
    Follow();
}

void VideoPlayer::OnLeave() {
    std::erase(VideoPlayers::All(), this);
    m_joined = false;
    Follow();
}

void VideoPlayer::OnPause(bool) { Follow(); }

namespace media {

void Start(Application& application) {
    ComponentType::Register<VideoPlayer>();
    application.AddStep(FrameMoment::Input, [&application] { VideoPlayers::Step(application); });
}

void Stop() { Film::EndAll(); }

}  // namespace media

}  // namespace engine
