#include "client/media/cinevo/PlayerCinevo.h"

#include <algorithm>
#include <cmath>

#include "client/framework/LoggerUtils.h"
#include "engine/audio/AudioSource.h"
#include "engine/render/CameraListener.h"
#include "engine/render/Drawing.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo {

namespace {

using APPFramework::Utility::LoggerUtils;
using engine::VideoEvent;

void Log(const std::string& line) { LoggerUtils::Log(line, "PlayerCinevo"); }
void LogNotImplemented(const char* operation) {
    LoggerUtils::LogError(engine::Format("[PlayerCinevo]{0} NotImplemented", operation), "PlayerCinevo");
}

}  // namespace

void PlayerCinevo::OnStarted() {
    Log("[Vask][PlayerCinevo] Start");
    m_videoPlayer = Owner().AddComponent<engine::VideoPlayer>();
    m_videoPlayer->loop = loop;
    m_videoPlayer->SetVolume(volume);
    // An AudioSource lets the sound come from the object. If there is one already, use it: its settings say
    // how far the sound can be heard.
    if (useOrbixAudio) m_videoPlayer->SetOutput(Owner().GetOrAddComponent<engine::AudioSource>());
    m_videoPlayer->event += {this, &PlayerCinevo::OnVideoEvent};

    const bool shouldOpen = m_openInOnStarted || autoPlay;
    m_openInOnStarted = false;
    if (shouldOpen) Open();

    // If no film was opened, forget the requests to play and seek that were made for it.
    if (!m_videoPlayer->HasMedia()) {
        m_playWhenLoaded = false;
        m_seekWhenLoaded = 0;
    }
}

/// Opens the film at `url` without playing it, because the player may have to seek first.
void PlayerCinevo::Open() {
    if (url.empty()) return;
    // `allows` decides from which web addresses the film may be loaded.
    m_videoPlayer->allows = allows;
    const bool isShippedPath = url.front() != '/' && url.find("://") == url.npos;
    m_videoPlayer->Open(isShippedPath ? ShippedMediaPath() + "/" + url : url, /*play=*/false);
}

void PlayerCinevo::Load(const std::string& address) {
    state = MediaState::NOT_READY;
    url = address;
    m_shouldBePlaying = false;
    m_seekWhenLoaded = 0;
    // Don't reset `m_playWhenLoaded`: Play() may be called before Load().
    if (!m_videoPlayer) {
        m_openInOnStarted = true;
        return;
    }
    m_videoPlayer->Close();
    Open();
}

void PlayerCinevo::LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) {
    Load(address);
    SeekTo(static_cast<int32_t>(positionInMilliSeconds));
}

void PlayerCinevo::Play() {
    const bool canPlay = m_videoPlayer && m_videoPlayer->HasMedia() && m_videoPlayer->CanPlay();
    if (canPlay) {
        StartPlaying();
        return;
    }

    // The film hasn't loaded yet, so OnFilmLoaded() will play it. Open the film unless it's already loading.
    m_playWhenLoaded = true;
    if (!m_videoPlayer)
        m_openInOnStarted = true;
    else if (!m_videoPlayer->HasMedia())
        Open();
}

void PlayerCinevo::StartPlaying() {
    m_shouldBePlaying = true;
    m_videoPlayer->Play();
}

void PlayerCinevo::Stop() {
    m_playWhenLoaded = m_shouldBePlaying = false;
    m_seekWhenLoaded = 0;
    if (m_videoPlayer) m_videoPlayer->Stop();
}

void PlayerCinevo::Pause() {
    m_playWhenLoaded = m_shouldBePlaying = false;
    if (m_videoPlayer) m_videoPlayer->Pause();
}

void PlayerCinevo::UnLoad() {
    m_openInOnStarted = m_playWhenLoaded = m_shouldBePlaying = false;
    m_seekWhenLoaded = 0;
    state = MediaState::NOT_READY;
    if (m_videoPlayer) m_videoPlayer->Close();
}

/// Seeks to `position`, in milliseconds. If the film is still loading, OnFilmLoaded() does that later.
void PlayerCinevo::SeekTo(int32_t position) {
    if (!m_videoPlayer || !m_videoPlayer->HasMetadata()) {
        m_seekWhenLoaded = position;
        return;
    }
    // Live streams can't seek.
    if (m_videoPlayer->SeekableEnd() <= 0) return;

    const bool wasPlaying = GetCurrentState() == MediaState::PLAYING;
    if (wasPlaying) m_videoPlayer->Pause();
    const double seconds = position / 1000.0;
    m_videoPlayer->Seek(std::min(seconds, m_videoPlayer->SeekableEnd()));
    if (wasPlaying) m_videoPlayer->Play();
}

void PlayerCinevo::SetVolume(float value) {
    volume = value;
    if (m_videoPlayer) m_videoPlayer->SetVolume(volume);
}

int32_t PlayerCinevo::GetDuration() {
    if (!m_videoPlayer || !m_videoPlayer->HasMetadata()) return 0;
    const double seconds = m_videoPlayer->Duration();
    const bool isLiveStream = std::isinf(seconds);
    return isLiveStream ? -1 : static_cast<int32_t>(seconds * 1000);
}

int32_t PlayerCinevo::GetCurrentPosition() {
    return m_videoPlayer ? static_cast<int32_t>(m_videoPlayer->Time() * 1000) : 0;
}

MediaState PlayerCinevo::GetCurrentState() {
    if (!m_videoPlayer) return MediaState::NOT_READY;
    if (state != MediaState::PLAYING) return state;
    // `state` remains PLAYING while a film is paused or has ended, so ask the video player.
    if (m_videoPlayer->IsFinished()) return MediaState::END;
    if (m_videoPlayer->IsPaused()) return MediaState::PAUSED;
    return MediaState::PLAYING;
}

void PlayerCinevo::SetWanosEnable(bool) { LogNotImplemented("SetWanosEnable"); }
void PlayerCinevo::SetWanosConfig(const std::string&) { LogNotImplemented("SetWanosConfig"); }
void PlayerCinevo::SetWanosTargetTransform(engine::Transform*) {
    LogNotImplemented("SetWanosTargetTransform");
}
void PlayerCinevo::SetAccurateSeek(bool) { LogNotImplemented("SetAccurateSeek"); }
void PlayerCinevo::SetMaxProbeSize(int64_t) { LogNotImplemented("SetMaxProbeSize"); }

void PlayerCinevo::OnVideoEvent(VideoEvent type, int errorCode) {
    Log("PlayerCinevo VideoEvent eventType=" + engine::EnumName(type));
    switch (type) {
        case VideoEvent::ReadyToPlay:
            OnFilmLoaded();
            return;
        case VideoEvent::Started:
            state = MediaState::PLAYING;
            // Copy the next video frame even if the texture isn't visible. A screen may be hidden until
            // playback starts, and would then show an old frame.
            m_mustUpdateCopy = true;
            return;
        case VideoEvent::FirstFrameReady:
            OnVideoFirstFrameReady.Raise();
            return;
        case VideoEvent::FinishedPlaying:
            // `state` stays PLAYING. GetCurrentState() finds out by itself that the film has ended.
            m_shouldBePlaying = false;
            OnEnd.Raise();
            return;
        case VideoEvent::Error:
            OnFilmError(errorCode);
            return;
        case VideoEvent::ResolutionChanged:
            OnResize.Raise();
            return;
        case VideoEvent::StartedBuffering:
            OnVideoBuffering.Raise();
            return;
        case VideoEvent::FinishedBuffering:
            OnVideoBufferingEnd.Raise();
            return;
    }
}

/// Carries out the requests to seek and play that were made while the film was loading.
void PlayerCinevo::OnFilmLoaded() {
    state = MediaState::READY;
    OnReady.Raise();
    // Stop here if a handler of OnReady has loaded another film or removed this player.
    if (!m_videoPlayer || state != MediaState::READY) return;

    if (m_seekWhenLoaded != 0) {
        const int32_t position = std::exchange(m_seekWhenLoaded, 0);
        SeekTo(position);
    }

    const bool shouldPlay = m_playWhenLoaded || autoPlay;
    m_playWhenLoaded = false;
    if (shouldPlay) {
        Log("PlayerCinevo play when loaded");
        StartPlaying();
    }
}

void PlayerCinevo::OnFilmError(int errorCode) {
    // If the film plays in spite of the error, restart playback and don't report the error.
    if (m_videoPlayer->IsPlaying()) {
        Log("PlayerCinevo VideoEvent error but still can play, play and ignore");
        m_videoPlayer->Pause();
        m_videoPlayer->Play();
        return;
    }

    state = MediaState::ERROR;
    m_shouldBePlaying = false;
    OnVideoError.Raise(errorCode);
}

void PlayerCinevo::OnFrame() {
    m_videoPlayer->loop = loop;
    UpdateRenderTarget();

    // If the video player has stopped by itself, try to start it again in each frame, but log that only once.
    const bool hasStalled = state == MediaState::PLAYING && m_shouldBePlaying && !m_videoPlayer->IsPlaying();
    if (hasStalled && !m_hadStalled) Log("PlayerCinevo try to recover playing");
    m_hadStalled = hasStalled;
    if (hasStalled) m_videoPlayer->Play();
}

/// Copies the current video frame to `m_frameCopy`, the texture that all targets show.
void PlayerCinevo::OnAfterFrame() {
    const engine::Asset<engine::Texture>& frame = m_videoPlayer->Picture();
    if (!frame) {
        ReleaseVideoFrame();
        return;
    }

    const bool isUpToDate =
        m_frameCopy && !m_mustUpdateCopy && m_copiedFrameNumber == m_videoPlayer->PictureCount();
    if (isUpToDate) return;

    // Don't copy frames while nobody sees the texture, except the first one after the start and after a
    // change of size. If the client runs without a window, copy all frames: the scene is drawn only on
    // request then, and must show the latest frame.
    const bool hasSameSize =
        m_frameCopy && m_frameCopy->Width() == frame->Width() && m_frameCopy->Height() == frame->Height();
    const bool mustCopyUnseen = m_mustUpdateCopy || !hasSameSize;
    if (!mustCopyUnseen && engine::render::Window() && !engine::WasShown(*m_frameCopy)) return;

    m_copiedFrameNumber = m_videoPlayer->PictureCount();
    m_mustUpdateCopy = false;
    CopyVideoFrame(frame, m_frameCopy);
}

/// Destroys `m_frameCopy`, the texture with the video frame. Targets that still show it turn dark.
void PlayerCinevo::ReleaseVideoFrame() {
    m_frameCopy.Destroy();
    m_frameCopy = nullptr;
}

void PlayerCinevo::OnEnabled() {
    if (m_videoPlayer) m_videoPlayer->SetEnabled(true);
}

void PlayerCinevo::OnDisabled() {
    if (m_videoPlayer) m_videoPlayer->SetEnabled(false);
    ReleaseVideoFrame();
}

void PlayerCinevo::OnDestroyed() {
    if (m_videoPlayer) m_videoPlayer->Remove();
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo
