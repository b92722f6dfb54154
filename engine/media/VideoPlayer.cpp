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
    /// Returns the list, which is never destroyed, so that players can leave it until the process ends.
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
    // Listeners of `frameReady` need every video frame.
    m_film->ShowEveryFrame(!frameReady.Empty());
    m_film->SetVolume(m_volume);
    m_wantsToPlay = play;
    PlaySound();
    PlayOrPause();
}

void VideoPlayer::Close() {
    // The film may raise more events if this function is called during one.
    if (m_film) m_film->onEvent = nullptr;
    m_film = nullptr;
    m_picture = nullptr;
    m_pictureCount = m_reportedPictureCount = 0;
    m_wantsToPlay = false;
}

void VideoPlayer::Play() {
    if (!m_film || m_film->Failed()) return;
    m_wantsToPlay = true;
    PlayOrPause();
}

void VideoPlayer::Pause() {
    m_wantsToPlay = false;
    PlayOrPause();
}

void VideoPlayer::Stop() {
    Pause();
    Seek(0);
}

void VideoPlayer::Seek(double seconds) {
    if (m_film) m_film->Seek(seconds);
}

/// Plays the film if that is wanted, the component is enabled and the application isn't paused. Otherwise
/// pauses the film.
void VideoPlayer::PlayOrPause() {
    if (!m_film) return;
    const bool shouldPlay = m_wantsToPlay && m_isEnabled && !Application::Get().Paused();
    if (!shouldPlay)
        m_film->Pause();
    else if (!m_film->Playing())
        m_film->Play();
}

bool VideoPlayer::HasMedia() const { return m_film != nullptr; }
bool VideoPlayer::HasMetadata() const { return m_film && m_film->Ready(); }
bool VideoPlayer::CanPlay() const { return HasMetadata() && !m_film->Failed(); }
bool VideoPlayer::IsPlaying() const { return CanPlay() && m_wantsToPlay; }
bool VideoPlayer::IsPaused() const { return CanPlay() && !m_wantsToPlay && !m_film->Finished(); }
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
    // The previous source is still playing the film's sound.
    if (m_output && m_film) m_output->Stop();
    m_output = output.Get();
    PlaySound();
}

float VideoPlayer::MasterVolume() { return Film::MasterVolume(); }
void VideoPlayer::SetMasterVolume(float volume) { Film::SetMasterVolume(volume); }

/// Plays the film's sound from the AudioSource `m_output`, or without a position if that is null.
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

    // Compare the counts, since OnFilmEvent() may have updated the picture earlier in this frame.
    const bool hasNewPicture = m_reportedPictureCount < m_pictureCount;
    m_reportedPictureCount = m_pictureCount;
    const int frameNumber = m_pictureCount - 1;
    if (hasNewPicture) frameReady.Raise(frameNumber);
}

void VideoPlayer::UpdatePicture() {
    const bool hasNewPicture = m_film->UpdateTexture(m_picture);
    if (hasNewPicture) ++m_pictureCount;
}

/// Raises the film's event as an event of this player.
void VideoPlayer::OnFilmEvent(FilmEvent what) {
    // Listeners may use Picture(), so update it first.
    UpdatePicture();
    const bool isOver =
        what == FilmEvent::Finished || what == FilmEvent::LoadFailed || what == FilmEvent::DecodingFailed;
    if (isOver) m_wantsToPlay = false;

    constexpr int NoError = 0;
    switch (what) {
        case FilmEvent::Ready:
            event.Raise(VideoEvent::ReadyToPlay, NoError);
            break;
        case FilmEvent::Started:
            event.Raise(VideoEvent::Started, NoError);
            break;
        case FilmEvent::FirstPicture:
            event.Raise(VideoEvent::FirstFrameReady, NoError);
            break;
        case FilmEvent::SizeChanged:
            event.Raise(VideoEvent::ResolutionChanged, NoError);
            break;
        case FilmEvent::StartedBuffering:
            event.Raise(VideoEvent::StartedBuffering, NoError);
            break;
        case FilmEvent::FinishedBuffering:
            event.Raise(VideoEvent::FinishedBuffering, NoError);
            break;
        case FilmEvent::FinishedSeeking:
            // Players have no such event.
            break;
        case FilmEvent::Finished:
            event.Raise(VideoEvent::FinishedPlaying, NoError);
            break;
        case FilmEvent::LoadFailed:
            event.Raise(VideoEvent::Error, /*errorCode=*/LoadFailed);
            break;
        case FilmEvent::DecodingFailed:
            event.Raise(VideoEvent::Error, /*errorCode=*/DecodingFailed);
            break;
    }
}

void VideoPlayer::OnJoin() {
    VideoPlayers::All().push_back(this);
    m_isEnabled = true;
    PlayOrPause();
}

void VideoPlayer::OnLeave() {
    std::erase(VideoPlayers::All(), this);
    m_isEnabled = false;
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
