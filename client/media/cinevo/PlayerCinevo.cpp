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
    cinevo = Owner().AddComponent<engine::VideoPlayer>();
    cinevo->loop = loop;
    cinevo->SetVolume(volume);
    // If the object already has an AudioSource, use it: its settings say how far the sound can be heard.
    if (useOrbixAudio) cinevo->SetOutput(Owner().GetOrAddComponent<engine::AudioSource>());
    cinevo->event += {this, &PlayerCinevo::OnVideoEvent};
    if (std::exchange(loadWhenStart, false) || autoPlay) Open();
    if (cinevo->HasMedia()) return;
    playWhenLoaded = false;
    startSeekPos = 0;
}

/// Opens the film at `url` without playing it, because the player may have to seek first.
void PlayerCinevo::Open() {
    if (url.empty()) return;
    cinevo->allows = allows;
    const bool whole = url.front() == '/' || url.find("://") != url.npos;
    cinevo->Open(whole ? url : ShippedMediaPath() + "/" + url, false);
}

void PlayerCinevo::Load(const std::string& address) {
    state = MediaState::NOT_READY;
    url = address;
    shouldPlaying = false;
    startSeekPos = 0;
    if (!cinevo) {
        loadWhenStart = true;
        return;
    }
    cinevo->Close();
    Open();
}

void PlayerCinevo::LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) {
    Load(address);
    SeekTo(static_cast<int32_t>(positionInMilliSeconds));
}

void PlayerCinevo::Play() {
    if (cinevo && cinevo->HasMedia() && cinevo->CanPlay()) {
        StartPlaying();
        return;
    }
    playWhenLoaded = true;
    if (!cinevo)
        loadWhenStart = true;
    else if (!cinevo->HasMedia())
        Open();
}

void PlayerCinevo::StartPlaying() {
    shouldPlaying = true;
    cinevo->Play();
}

void PlayerCinevo::Stop() {
    playWhenLoaded = shouldPlaying = false;
    startSeekPos = 0;
    if (cinevo) cinevo->Stop();
}

void PlayerCinevo::Pause() {
    playWhenLoaded = shouldPlaying = false;
    if (cinevo) cinevo->Pause();
}

void PlayerCinevo::UnLoad() {
    loadWhenStart = playWhenLoaded = shouldPlaying = false;
    startSeekPos = 0;
    state = MediaState::NOT_READY;
    if (cinevo) cinevo->Close();
}

void PlayerCinevo::SeekTo(int32_t position) {
    if (!cinevo || !cinevo->HasMetadata()) {
        startSeekPos = position;
        return;
    }
    // Live streams can't seek.
    if (cinevo->SeekableEnd() <= 0) return;
    const bool playing = GetCurrentState() == MediaState::PLAYING;
    if (playing) cinevo->Pause();
    cinevo->Seek(std::min(position / 1000.0, cinevo->SeekableEnd()));
    if (playing) cinevo->Play();
}

void PlayerCinevo::SetVolume(float value) {
    volume = value;
    if (cinevo) cinevo->SetVolume(volume);
}

int32_t PlayerCinevo::GetDuration() {
    if (!cinevo || !cinevo->HasMetadata()) return 0;
    const double duration = cinevo->Duration();
    return std::isinf(duration) ? -1 : static_cast<int32_t>(duration * 1000);
}

int32_t PlayerCinevo::GetCurrentPosition() {
    return cinevo ? static_cast<int32_t>(cinevo->Time() * 1000) : 0;
}

MediaState PlayerCinevo::GetCurrentState() {
    if (!cinevo) return MediaState::NOT_READY;
    if (state != MediaState::PLAYING) return state;
    return cinevo->IsFinished() ? MediaState::END
           : cinevo->IsPaused() ? MediaState::PAUSED
                                : MediaState::PLAYING;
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
            state = MediaState::READY;
            OnReady.Raise();
            // Stop here if a handler of OnReady has loaded another film or removed this player.
            if (!cinevo || state != MediaState::READY) return;
            if (startSeekPos != 0) SeekTo(std::exchange(startSeekPos, 0));
            if (std::exchange(playWhenLoaded, false) || autoPlay) {
                Log("PlayerCinevo play when loaded");
                StartPlaying();
            }
            return;
        case VideoEvent::Started:
            state = MediaState::PLAYING;
            // Copy the next video frame even if the texture isn't visible. A screen may be hidden until
            // playback starts, and would then show an old frame.
            m_shownPicture = -1;
            return;
        case VideoEvent::FirstFrameReady:
            OnVideoFirstFrameReady.Raise();
            return;
        case VideoEvent::FinishedPlaying:
            shouldPlaying = false;
            OnEnd.Raise();
            return;
        case VideoEvent::Error:
            if (cinevo->IsPlaying()) {
                Log("PlayerCinevo VideoEvent error but still can play, play and ignore");
                cinevo->Pause();
                cinevo->Play();
                return;
            }
            state = MediaState::ERROR;
            shouldPlaying = false;
            OnVideoError.Raise(errorCode);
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

void PlayerCinevo::OnFrame() {
    cinevo->loop = loop;
    UpdateRenderTarget();
    const bool stalled = state == MediaState::PLAYING && shouldPlaying && !cinevo->IsPlaying();
    if (stalled && !m_stalled) Log("PlayerCinevo try to recover playing");
    m_stalled = stalled;
    if (stalled) cinevo->Play();
}

void PlayerCinevo::OnAfterFrame() {
    const engine::Asset<engine::Texture>& picture = cinevo->Picture();
    if (!picture) {
        ReleaseVideoFrame();
        return;
    }
    if (rt && m_shownPicture == cinevo->PictureCount()) return;
    // Copy video frames only while the texture is visible. If the client runs without a window, copy all of
    // them: the scene is drawn only on request then, and must show the latest frame.
    const bool fits = rt && rt->Width() == picture->Width() && rt->Height() == picture->Height();
    if (m_shownPicture >= 0 && fits && engine::render::Window() && !engine::WasShown(*rt)) return;
    m_shownPicture = cinevo->PictureCount();
    CopyVideoFrame(picture, rt);
}

/// Destroys `rt`, the texture with the video frame. Targets that still show it turn dark.
void PlayerCinevo::ReleaseVideoFrame() {
    rt.Destroy();
    rt = nullptr;
}

void PlayerCinevo::OnEnabled() {
    if (cinevo) cinevo->SetEnabled(true);
}

void PlayerCinevo::OnDisabled() {
    if (cinevo) cinevo->SetEnabled(false);
    ReleaseVideoFrame();
}

void PlayerCinevo::OnDestroyed() {
    if (cinevo) cinevo->Remove();
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo
