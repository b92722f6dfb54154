#include "client/media/vidmo/VidmoPlayer.h"

#include <algorithm>
#include <cstdlib>

#include "client/framework/LoggerUtils.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/net/HttpRequest.h"
#include "engine/scene/Background.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

using namespace ::Vidmo;
using APPFramework::Utility::LoggerUtils;
using engine::Format;

namespace {

/// SeekTo() does nothing if the film is at most this many milliseconds away from the new position, because a
/// seek interrupts the film.
constexpr int32_t Near = 1000;
/// The SDK's error code for a film that can't be found.
constexpr int32_t CantRead = -1004;

}  // namespace

void VidmoPlayer::Log(const std::string& text) const {
    LoggerUtils::Log(Format("[Vask][{0}] {1}", m_name, text), m_name);
}

int32_t VidmoPlayer::Status() const { return vidmo ? vidmo->GetStatus() : STATE_IDLE; }

VidmoPlayer::OrbixVidmo& VidmoPlayer::GetOrCreatePlayer() {
    if (!vidmo) {
        vidmo = std::make_unique<OrbixVidmo>();
        vidmo->EnableWanos(wanosEnable);
        vidmo->SetVolume(volume);
        vidmo->SetLooping(loop);
        LogIfVideo("initVidmo");
    }
    return *vidmo;
}

/// Destroys the SDK's player. If it was seeking, stores the position, so that the next player seeks there.
void VidmoPlayer::DestroyPlayer() {
    vidmo = nullptr;
    if (std::exchange(seeking, false) && pendingSeekPos < 0) pendingSeekPos = seekingPos;
    seekingPos = -1;
}

// --- Opening

void VidmoPlayer::Load(const std::string& address) {
    Log("Load " + engine::WithoutSecrets(address));
    BeginLoad(address, false);
}

void VidmoPlayer::LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) {
    Log(Format("LoadWithSeek {0} millsecond {1}", engine::WithoutSecrets(address), positionInMilliSeconds));
    BeginLoad(address, true);
    m_start = positionInMilliSeconds;
}

void VidmoPlayer::BeginLoad(const std::string& address, bool makesPlayer) {
    url = address;
    isFirst = false;
    // Keep the SDK's player if it hasn't opened a film yet: the caller may have set its options for this
    // film, for example with SetMaxProbeSize().
    const bool used = vidmo && Status() != STATE_IDLE && Status() != STATE_INITIALIZED;
    if (used) DestroyPlayer();
    if (used || makesPlayer) GetOrCreatePlayer();
    ClearRequests();
    pendingLoad = true;
    needPause = !autoPlay;
}

void VidmoPlayer::ClearRequests() {
    m_start.reset();
    m_copying.Stop();
    seeking = pendingLoad = pendingPlay = pendingPause = callingPlay = callingPause = needPause = false;
    playOnEnable = playOnResume = false;
    pendingSeekPos = seekingPos = -1;
}

void VidmoPlayer::OpenFilm() {
    const std::string address =
        url.empty() || url.find("://") != url.npos ? url : ShippedMediaPath() + "/" + url;
    Log("HandleUrl " + engine::WithoutSecrets(url));
    // If this film is already being copied, let the copying finish. OpenFilm() is called again if Play() is
    // called in the meantime, because the film isn't open yet.
    if (address.empty() || (m_copying.Running() && m_copied == address)) return;
    m_copying.Stop();
    m_copied = address;
    if (address.starts_with(ShippedMediaPath()))
        m_copying = StartTask(DownloadStreamingVideoAndLoad(address));
    else
        OpenUrlInternal(address);
}

/// Copies a shipped film and opens the copy: the SDK's player can't read files in the application's package.
engine::Task<> VidmoPlayer::DownloadStreamingVideoAndLoad(std::string address) {
    const auto fail = [this](std::string_view error) {
        LoggerUtils::LogError(Format("[Vask] [{0}] DownloadStreamingVideo error:{1}", m_name, error), m_name);
        OnVideoError.Raise(CantRead);
    };
    address = engine::Trim(address);
    LogIfVideo("DownloadStreamingVideo url:" + address);
    const std::string name = address.substr(address.rfind('/') + 1);
    if (name.empty() || name == "." || name == "..") {
        fail("the address doesn't end with a file name");
        co_return;
    }
    const auto request = engine::HttpRequest::Send({.url = address});
    co_await request;
    if (!request->Answer().Succeeded()) {
        fail(request->Answer().error);
        co_return;
    }
    const std::string copy = engine::folders::Persistent() + "/Data/" + name;
    const auto write =
        engine::RunInBackground([request, copy] { engine::files::Write(copy, request->Answer().body); });
    co_await write;
    OpenUrlInternal("file://" + copy);
}

void VidmoPlayer::OpenUrlInternal(const std::string& address) {
    LogIfVideo("OpenUrlInternal");
    OrbixVidmo& player = GetOrCreatePlayer();
    OnOpening();
    if (m_start) player.SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "seek-at-start", *m_start);
    LogIfVideo("CreateAndroidSurface");
    player.RequestSurface();
    player.OpenUrl(address);
}

void VidmoPlayer::Stop() {
    Log("Stop");
    CloseFilm();
}

void VidmoPlayer::UnLoad() {
    Log("UnLoad");
    CloseFilm();
}

void VidmoPlayer::CloseFilm() {
    DestroyPlayer();
    ClearRequests();
    isVideoStartRendering = false;
}

// --- Playing and pausing. The last request counts.

void VidmoPlayer::Play() {
    Log("Play");
    const int32_t status = Status();
    if (status <= STATE_INITIALIZED && url.empty()) return;
    needPause = pendingPause = false;
    switch (status) {
        case STATE_IDLE:
        case STATE_INITIALIZED:
            pendingLoad = true;
            return;
        case STATE_STARTED:
            pendingPlay = callingPause;
            return;
        case STATE_PAUSED:
            pendingPlay = true;
            return;
        case STATE_COMPLETED:
        case STATE_END:
            Seek(0, true);
            return;
    }
}

void VidmoPlayer::Pause() {
    Log("Pause");
    pendingPlay = playOnEnable = playOnResume = false;
    switch (Status()) {
        case STATE_IDLE:
        case STATE_INITIALIZED:
        case STATE_ASYNC_PREPARING:
            needPause = true;
            return;
        case STATE_PREPARED:
            // The film is about to start by itself. Pause it as soon as it has started.
            needPause = pendingPause = true;
            return;
        case STATE_STARTED:
            pendingPause = true;
            return;
        case STATE_PAUSED:
            pendingPause = callingPlay;
            return;
        case STATE_COMPLETED:
        case STATE_END:
            // Seeking back from the end starts the film again. Pause it as soon as it has started.
            pendingPause = true;
            Seek(0, true);
            return;
    }
}

void VidmoPlayer::ApplyPlayRequests() {
    if (vidmo->GetStatus() == STATE_PAUSED) {
        callingPause = false;
        if (std::exchange(pendingPlay, false)) {
            callingPlay = true;
            LogIfAudio("Update call Resume");
            vidmo->Resume();
        }
    }
    if (vidmo->GetStatus() == STATE_STARTED) {
        callingPlay = false;
        if (std::exchange(pendingPause, false)) {
            callingPause = true;
            LogIfAudio("Update call Pause");
            vidmo->Pause();
        }
    }
}

// --- Pausing while disabled or in the background, and resuming afterwards

void VidmoPlayer::Suspend(const char* event, bool& playAfterwards) {
    const int32_t status = Status();
    switch (status) {
        case STATE_INITIALIZED:
            DestroyPlayer();
            return;
        case STATE_ASYNC_PREPARING:
        case STATE_PREPARED:
            DestroyPlayer();
            playAfterwards = !needPause;
            // If the film should play, OnEnabled() or OnPause() will call Play(), which loads it again. If it
            // should stay paused, nobody calls Play(). So request the loading here, because the caller of
            // Load() is still waiting for OnReady.
            pendingLoad = needPause;
            return;
        case STATE_STARTED:
            if (!callingPause) break;
            playAfterwards = std::exchange(pendingPlay, false);
            return;
        case STATE_PAUSED:
            if (callingPlay) break;
            playAfterwards = std::exchange(pendingPlay, false);
            return;
        default:
            return;
    }
    LogIfAudio(Format("{0} {1}", event, status == STATE_STARTED ? "STATE_STARTED" : "STATE_PAUSED"));
    callingPlay = pendingPlay = false;
    callingPause = true;
    vidmo->Pause();
    // Resume the film later, unless it was about to be paused anyway.
    if (!std::exchange(pendingPause, false) && !needPause) playAfterwards = true;
}

void VidmoPlayer::OnDisabled() {
    LogIfVideo(Format("OnDisable state={0}", Status()));
    if (m_copying.Running()) {
        m_copying.Stop();
        pendingLoad = true;
    }
    Suspend("OnDisable", playOnEnable);
    // A disabled component doesn't get OnPause() when the application resumes. So let OnEnabled() start
    // playback.
    playOnEnable |= std::exchange(playOnResume, false);
}

void VidmoPlayer::OnEnabled() {
    LogIfVideo(Format("OnEnable state={0}", Status()));
    if (std::exchange(playOnEnable, false)) Play();
}

void VidmoPlayer::OnPause(bool paused) {
    LogIfVideo(Format("OnApplicationPause pause={0} state={1}", paused, Status()));
    if (!paused) {
        if (std::exchange(playOnResume, false)) Play();
        return;
    }
    Suspend("OnApplicationPause", playOnResume);
    // If the film isn't open yet, pause it as soon as it is prepared.
    if ((pendingLoad || m_copying.Running()) && !needPause) needPause = playOnResume = true;
}

// --- Seeking

void VidmoPlayer::SeekTo(int32_t time) { Seek(time, false); }

void VidmoPlayer::Seek(int32_t time, bool alsoNear) {
    const int32_t status = Status();
    LogIfVideo(Format("SeekTo {0} status {1}", time, status));
    LogIfAudio(Format("SeekTo {0}", time));
    if (status >= STATE_IDLE && status <= STATE_ASYNC_PREPARING) {
        pendingSeekPos = time;
        return;
    }
    const bool can = (status >= STATE_PREPARED && status <= STATE_COMPLETED) || status == STATE_END;
    const int32_t duration = can ? vidmo->GetDuration() : 0;
    if (duration <= 0) return;
    if (seeking) {
        pendingSeekPos = time;
        return;
    }
    if (!alsoNear && std::abs(int64_t{GetCurrentPosition()} - time) <= Near) return;
    // Seeking from the end starts the film again, so earlier requests to play or pause no longer matter.
    if (status >= STATE_COMPLETED) callingPlay = callingPause = false;
    seeking = true;
    seekingPos = time;
    const int32_t real = std::min(time, duration);
    LogIfAudio(Format("SeekTo real {0}", real));
    vidmo->SeekTo(real);
}

int32_t VidmoPlayer::GetCurrentPosition() {
    if (!vidmo) return 0;
    return seeking && seekingPos >= 0 ? seekingPos : vidmo->GetCurrentPosition();
}

// --- Settings

void VidmoPlayer::SetVolume(float value) {
    volume = value;
    if (vidmo) vidmo->SetVolume(volume);
}

void VidmoPlayer::SetWanosConfig(const std::string& config) {
    if (vidmo) vidmo->SetWanosConfig(config);
}

void VidmoPlayer::SetAccurateSeek(bool enableAccurateSeek) {
    // In this option of the SDK, 0 means accurate.
    GetOrCreatePlayer().SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "enable-accurate-seek",
                                  enableAccurateSeek ? 0 : 1);
}

void VidmoPlayer::SetMaxProbeSize(int64_t maxProbeSize) {
    GetOrCreatePlayer().SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "max-probe-size", maxProbeSize);
}

MediaState VidmoPlayer::GetCurrentState() {
    switch (Status()) {
        case STATE_PREPARED:
            return MediaState::READY;
        case STATE_STARTED:
            return MediaState::PLAYING;
        case STATE_PAUSED:
            return MediaState::PAUSED;
        case STATE_COMPLETED:
        case STATE_END:
            return MediaState::END;
        case STATE_STOPPED:
            return MediaState::STOPPED;
        case STATE_ERROR:
            return MediaState::ERROR;
        default:
            return MediaState::NOT_READY;
    }
}

// --- Once a frame

void VidmoPlayer::OnStarted() {
    LogIfVideo("Start");
    GetOrCreatePlayer();
    if (autoPlay && !url.empty()) pendingLoad = true;
}

void VidmoPlayer::OnFrame() {
    GetOrCreatePlayer();
    vidmo->SetVolume(volume);
    vidmo->SetLooping(loop);
    vidmo->EnableWanos(wanosEnable);
    if (std::exchange(pendingLoad, false)) OpenFilm();
    ApplyPlayRequests();
    if (isVideoStartRendering) ShowVideoFrame();
    HandlePlayerEvents();
}

/// Handles at most one SEI message, one error and one info per frame. Event handlers may stop the player or
/// destroy the object, so check `vidmo` before each use.
void VidmoPlayer::HandlePlayerEvents() {
    if (const auto sei = vidmo->GetSEI()) {
        LogIfVideo(Format("Update sei{0}\t{1}", GetCurrentPosition(), engine::RepairUtf8(*sei)));
        OnVideoSeiData.Raise({reinterpret_cast<const uint8_t*>(sei->data()), sei->size()});
    }
    if (const int32_t error = vidmo ? vidmo->GetErrorCode() : 0) {
        LogIfVideo(Format("Update errorCode={0}", error));
        const int32_t status = Status();
        if (status == STATE_ERROR || status == STATE_STOPPED) OnVideoError.Raise(error);
    }
    if (const int32_t info = vidmo ? vidmo->GetInfo() : 0) {
        Log(Format("Update infoCode={0}", info));
        OnInfo(info);
    }
}

void VidmoPlayer::OnInfo(int32_t code) {
    switch (code) {
        case MSG_PREPARED:
            if (std::exchange(needPause, false)) {
                callingPause = true;
                LogIfAudio("Update MSG_PREPARED call Pause");
                vidmo->Pause();
            }
            if (pendingSeekPos >= 0) SeekTo(std::exchange(pendingSeekPos, -1));
            vidmo->SetVolume(volume);
            OnReady.Raise();
            return;
        case MSG_COMPLETED:
            OnEnd.Raise();
            return;
        case MSG_VIDEO_SIZE_CHANGED:
            OnResize.Raise();
            return;
        case MSG_VIDEO_RENDERING_START:
        case MSG_AUDIO_RENDERING_START:
            isVideoStartRendering = true;
            vidmo->SetVolume(volume);
            if (!std::exchange(isFirst, true)) OnVideoFirstFrameReady.Raise();
            return;
        case MSG_BUFFERING_START:
            OnVideoBuffering.Raise();
            return;
        case MSG_BUFFERING_END:
            OnVideoBufferingEnd.Raise();
            return;
        case MSG_SEEK_COMPLETE:
            seeking = false;
            seekingPos = -1;
            vidmo->SetVolume(volume);
            if (pendingSeekPos >= 0) SeekTo(std::exchange(pendingSeekPos, -1));
            return;
        case MSG_PLAYBACK_STATE_CHANGED:
            Log(Format("Update state changed {0}", vidmo->GetStatus()));
            vidmo->SetVolume(volume);
            return;
    }
}

void VidmoPlayer::OnDestroyed() {
    LogIfVideo("OnDestroy");
    DestroyPlayer();
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
