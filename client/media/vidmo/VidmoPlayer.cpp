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

/// A seek over less than this isn't worth the interruption.
constexpr int32_t Near = 1000;
/// What the cloud player says of a film that isn't there.
constexpr int32_t CantRead = -1004;

}  // namespace

void VidmoPlayer::Log(const std::string& text) const {
    LoggerUtils::Log(Format("[Vask][{0}] {1}", m_name, text), m_name);
}

int32_t VidmoPlayer::Status() const { return vidmo ? vidmo->GetStatus() : STATE_IDLE; }

VidmoPlayer::OrbixVidmo& VidmoPlayer::Ready() {
    if (!vidmo) {
        vidmo = std::make_unique<OrbixVidmo>();
        vidmo->EnableWanos(wanosEnable);
        vidmo->SetVolume(volume);
        vidmo->SetLooping(loop);
        LogDetail("initVidmo");
    }
    return *vidmo;
}

/// Where it was going is where the next one begins.
void VidmoPlayer::DropPlayer() {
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
    // Options that were set on an unused player count for this address.
    const bool used = vidmo && Status() != STATE_IDLE && Status() != STATE_INITIALIZED;
    if (used) DropPlayer();
    if (used || makesPlayer) Ready();
    ForgetWishes();
    pendingLoad = true;
    needPause = !autoPlay;
}

void VidmoPlayer::ForgetWishes() {
    m_start.reset();
    m_copying.Stop();
    seeking = pendingLoad = pendingPlay = pendingPause = callingPlay = callingPause = needPause = false;
    playOnEnable = playOnResume = false;
    pendingSeekPos = seekingPos = -1;
}

void VidmoPlayer::OpenPending() {
    const std::string address =
        url.empty() || url.find("://") != url.npos ? url : ShippedMediaPath() + "/" + url;
    Log("HandleUrl " + engine::WithoutSecrets(url));
    // Whoever says it in every frame gets to see it, too.
    if (address.empty() || (m_copying.Running() && m_copied == address)) return;
    m_copying.Stop();
    m_copied = address;
    if (address.starts_with(ShippedMediaPath()))
        m_copying = StartTask(DownloadStreamingVideoAndLoad(address));
    else
        OpenUrlInternal(address);
}

/// The cloud player reads no files that are packed into the application.
engine::Task<> VidmoPlayer::DownloadStreamingVideoAndLoad(std::string address) {
    const auto fail = [this](std::string_view error) {
        LoggerUtils::LogError(Format("[Vask] [{0}] DownloadStreamingVideo error:{1}", m_name, error), m_name);
        OnVideoError.Raise(CantRead);
    };
    address = engine::Trim(address);
    LogDetail("DownloadStreamingVideo url:" + address);
    const std::string name = address.substr(address.rfind('/') + 1);
    if (name.empty() || name == "." || name == "..") {
        fail("this is no file");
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
        engine::Background([request, copy] { engine::files::Write(copy, request->Answer().body); });
    co_await write;
    OpenUrlInternal("file://" + copy);
}

void VidmoPlayer::OpenUrlInternal(const std::string& address) {
    LogDetail("OpenUrlInternal");
    OrbixVidmo& player = Ready();
    OnOpening();
    if (m_start) player.SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "seek-at-start", *m_start);
    LogDetail("CreateAndroidSurface");
    player.RequestSurface();
    player.OpenUrl(address);
}

void VidmoPlayer::Stop() {
    Log("Stop");
    End();
}

void VidmoPlayer::UnLoad() {
    Log("UnLoad");
    End();
}

void VidmoPlayer::End() {
    DropPlayer();
    ForgetWishes();
    isVideoStartRendering = false;
}

// --- Playing and pausing. The last wish counts.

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
            // It is about to start by itself.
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
            // Going back from the end starts it again.
            pendingPause = true;
            Seek(0, true);
            return;
    }
}

void VidmoPlayer::HandOverWishes() {
    if (vidmo->GetStatus() == STATE_PAUSED) {
        callingPause = false;
        if (std::exchange(pendingPlay, false)) {
            callingPlay = true;
            LogStep("Update call Resume");
            vidmo->Resume();
        }
    }
    if (vidmo->GetStatus() == STATE_STARTED) {
        callingPlay = false;
        if (std::exchange(pendingPause, false)) {
            callingPause = true;
            LogStep("Update call Pause");
            vidmo->Pause();
        }
    }
}

// --- Hidden, or in the background: what ran goes on afterwards

void VidmoPlayer::Hold(const char* event, bool& playAfterwards) {
    const int32_t status = Status();
    switch (status) {
        case STATE_INITIALIZED:
            DropPlayer();
            return;
        case STATE_ASYNC_PREPARING:
        case STATE_PREPARED:
            DropPlayer();
            playAfterwards = !needPause;
            // Its caller still waits to hear that it is ready.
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
    LogStep(Format("{0} {1}", event, status == STATE_STARTED ? "STATE_STARTED" : "STATE_PAUSED"));
    callingPlay = pendingPlay = false;
    callingPause = true;
    vidmo->Pause();
    // A film that has just begun by itself may have to wait, too.
    if (!std::exchange(pendingPause, false) && !needPause) playAfterwards = true;
}

void VidmoPlayer::OnDisabled() {
    LogDetail(Format("OnDisable state={0}", Status()));
    if (m_copying.Running()) {
        m_copying.Stop();
        pendingLoad = true;
    }
    Hold("OnDisable", playOnEnable);
    // What is hidden doesn't hear that the application is back.
    playOnEnable |= std::exchange(playOnResume, false);
}

void VidmoPlayer::OnEnabled() {
    LogDetail(Format("OnEnable state={0}", Status()));
    if (std::exchange(playOnEnable, false)) Play();
}

void VidmoPlayer::OnPause(bool paused) {
    LogDetail(Format("OnApplicationPause pause={0} state={1}", paused, Status()));
    if (!paused) {
        if (std::exchange(playOnResume, false)) Play();
        return;
    }
    Hold("OnApplicationPause", playOnResume);
    // What isn't opened yet will wait when it is.
    if ((pendingLoad || m_copying.Running()) && !needPause) needPause = playOnResume = true;
}

// --- Seeking

void VidmoPlayer::SeekTo(int32_t time) { Seek(time, false); }

void VidmoPlayer::Seek(int32_t time, bool alsoNear) {
    const int32_t status = Status();
    LogDetail(Format("SeekTo {0} status {1}", time, status));
    LogStep(Format("SeekTo {0}", time));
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
    // From the end it plays again, whatever was asked before.
    if (status >= STATE_COMPLETED) callingPlay = callingPause = false;
    seeking = true;
    seekingPos = time;
    const int32_t real = std::min(time, duration);
    LogStep(Format("SeekTo real {0}", real));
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
    // The cloud player reads 0 as accurate.
    Ready().SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "enable-accurate-seek", enableAccurateSeek ? 0 : 1);
}

void VidmoPlayer::SetMaxProbeSize(int64_t maxProbeSize) {
    Ready().SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "max-probe-size", maxProbeSize);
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

// --- A frame

void VidmoPlayer::OnStarted() {
    LogDetail("Start");
    Ready();
    if (autoPlay && !url.empty()) pendingLoad = true;
}

void VidmoPlayer::OnFrame() {
    Ready();
    vidmo->SetVolume(volume);
    vidmo->SetLooping(loop);
    vidmo->EnableWanos(wanosEnable);
    if (std::exchange(pendingLoad, false)) OpenPending();
    HandOverWishes();
    if (isVideoStartRendering) ShowPicture();
    TakeReports();
}

/// One of each kind in a frame. A handler may stop the player or end the whole object.
void VidmoPlayer::TakeReports() {
    if (const auto sei = vidmo->GetSEI()) {
        LogDetail(Format("Update sei{0}\t{1}", GetCurrentPosition(), engine::RepairUtf8(*sei)));
        OnVideoSeiData.Raise({reinterpret_cast<const uint8_t*>(sei->data()), sei->size()});
    }
    if (const int32_t error = vidmo ? vidmo->GetErrorCode() : 0) {
        LogDetail(Format("Update errorCode={0}", error));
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
                LogStep("Update MSG_PREPARED call Pause");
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
    LogDetail("OnDestroy");
    DropPlayer();
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
