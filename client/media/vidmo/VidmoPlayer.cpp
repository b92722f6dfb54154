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

/// SeekTo() does nothing if the film is at most this many milliseconds away from the new position.
constexpr int32_t NearMilliseconds = 1000;
/// The SDK's error code for a film that can't be found.
constexpr int32_t FilmNotFound = -1004;

/// Returns whether a film is open that has been prepared, and has neither been stopped nor failed.
bool HasPreparedFilm(int32_t status) {
    return (status >= STATE_PREPARED && status <= STATE_COMPLETED) || status == STATE_END;
}

}  // namespace

void VidmoPlayer::Log(const std::string& text) const {
    LoggerUtils::Log(Format("[Vask][{0}] {1}", m_name, text), m_name);
}

/// Returns the MediaStatus of the SDK's player.
int32_t VidmoPlayer::Status() const { return vidmo ? vidmo->GetStatus() : STATE_IDLE; }

/// Creates the SDK's player, `vidmo`, unless there is one.
void VidmoPlayer::CreatePlayerIfMissing() {
    if (vidmo) return;
    vidmo = std::make_unique<OrbixVidmo>();
    vidmo->EnableWanos(m_hasSpatialSound);
    vidmo->SetVolume(volume);
    vidmo->SetLooping(loop);
    LogInVideoPlayer("initVidmo");
}

/// Destroys the SDK's player. If it was seeking, stores the position, so that the next player seeks there.
void VidmoPlayer::DestroyPlayer() {
    vidmo = nullptr;
    const bool hasNewerSeek = pendingSeekPos >= 0;
    if (m_isSeeking && !hasNewerSeek) pendingSeekPos = m_seekTarget;
    m_isSeeking = false;
    m_seekTarget = NoPosition;
}

// --- Opening

void VidmoPlayer::Load(const std::string& address) {
    Log("Load " + engine::WithoutSecrets(address));
    BeginLoad(address, /*createsPlayer=*/false);
}

void VidmoPlayer::LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) {
    Log(Format("LoadWithSeek {0} millsecond {1}", engine::WithoutSecrets(address), positionInMilliSeconds));
    BeginLoad(address, /*createsPlayer=*/true);
    m_startPosition = positionInMilliSeconds;
}

/// Lets the next OnFrame() open the film. `createsPlayer`: whether to create the SDK's player now if there is
/// none, and not in OnFrame().
void VidmoPlayer::BeginLoad(const std::string& address, bool createsPlayer) {
    url = address;
    // OnVideoFirstFrameReady hasn't been raised for this film yet.
    m_hasReportedFirstFrame = false;

    // Keep the SDK's player if it hasn't opened a film yet: the caller may have set its options for this
    // film, for example with SetMaxProbeSize().
    const bool hasOpenedFilm = vidmo && Status() != STATE_IDLE && Status() != STATE_INITIALIZED;
    if (hasOpenedFilm) DestroyPlayer();
    // The caller can then use SetWanosConfig() at once, which has no effect without a player.
    if (hasOpenedFilm || createsPlayer) CreatePlayerIfMissing();

    ClearRequests();
    pendingLoad = true;
    m_pauseWhenPrepared = !autoPlay;
}

/// Forgets all requests for the current film, those that wait and those that the SDK's player is carrying
/// out. Also stops copying the film.
void VidmoPlayer::ClearRequests() {
    m_startPosition.reset();
    m_copying.Stop();
    pendingLoad = pendingPlay = pendingPause = m_pauseWhenPrepared = false;
    m_isSeeking = m_isResuming = m_isPausing = false;
    playOnEnable = playOnResume = false;
    pendingSeekPos = m_seekTarget = NoPosition;
}

/// Opens the film at `url`. A film that was shipped with the client is copied first.
void VidmoPlayer::OpenFilm() {
    const bool isShippedPath = !url.empty() && url.find("://") == url.npos;
    const std::string address = isShippedPath ? ShippedMediaPath() + "/" + url : url;
    Log("HandleUrl " + engine::WithoutSecrets(url));
    if (address.empty()) return;

    // Play() may have been called again while the film is being copied. Let the copying finish then.
    const bool isBeingCopied = m_copying.Running() && m_copiedAddress == address;
    if (isBeingCopied) return;

    m_copying.Stop();
    m_copiedAddress = address;
    const bool isShippedFilm = address.starts_with(ShippedMediaPath());
    if (isShippedFilm)
        m_copying = StartTask(DownloadStreamingVideoAndLoad(address));
    else
        OpenUrlInternal(address);
}

/// Copies a film that was shipped with the client, and opens the copy: the SDK's player can't read files in
/// the application's package, but HttpRequest can.
engine::Task<> VidmoPlayer::DownloadStreamingVideoAndLoad(std::string address) {
    address = engine::Trim(address);
    LogInVideoPlayer("DownloadStreamingVideo url:" + address);
    const std::string name = address.substr(address.rfind('/') + 1);
    const bool isFileName = !name.empty() && name != "." && name != "..";
    if (!isFileName) {
        OnDownloadFailed("the address doesn't end with a file name");
        co_return;
    }

    const auto request = engine::HttpRequest::Send({.url = address});
    co_await request;
    if (!request->Answer().Succeeded()) {
        OnDownloadFailed(request->Answer().error);
        co_return;
    }

    const std::string copyPath = engine::folders::Persistent() + "/Data/" + name;
    const auto writeCopy = engine::RunInBackground(
        [request, copyPath] { engine::files::Write(copyPath, request->Answer().body); });
    co_await writeCopy;
    OpenUrlInternal("file://" + copyPath);
}

void VidmoPlayer::OnDownloadFailed(std::string_view error) {
    LoggerUtils::LogError(Format("[Vask] [{0}] DownloadStreamingVideo error:{1}", m_name, error), m_name);
    OnVideoError.Raise(FilmNotFound);
}

/// Makes the SDK's player open the film, and prepares the surface on which it draws the video.
void VidmoPlayer::OpenUrlInternal(const std::string& address) {
    LogInVideoPlayer("OpenUrlInternal");
    CreatePlayerIfMissing();
    SetFilmOptions();
    if (m_startPosition) vidmo->SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "seek-at-start", *m_startPosition);
    LogInVideoPlayer("CreateAndroidSurface");
    vidmo->RequestSurface();
    vidmo->OpenUrl(address);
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
    m_hasStartedRendering = false;
}

// --- Playing and pausing. The last request counts.
//
// After a call of Resume() or Pause(), the SDK's player keeps its old status for a while. During that time,
// `m_isResuming` or `m_isPausing` is true. New requests wait in `pendingPlay` and `pendingPause`, until
// ApplyPlayRequests() can pass them on.

void VidmoPlayer::Play() {
    Log("Play");
    const int32_t status = Status();
    const bool hasOpenedFilm = status > STATE_INITIALIZED;
    if (!hasOpenedFilm && url.empty()) return;

    // This is enough in STATE_ASYNC_PREPARING and STATE_PREPARED: the film will start by itself.
    m_pauseWhenPrepared = pendingPause = false;
    switch (status) {
        case STATE_IDLE:
        case STATE_INITIALIZED:
            pendingLoad = true;
            return;
        case STATE_STARTED:
            // The film is playing. But if a pause is about to take effect, resume the film after that.
            pendingPlay = m_isPausing;
            return;
        case STATE_PAUSED:
            // ApplyPlayRequests() resumes the film in the next OnFrame().
            pendingPlay = true;
            return;
        case STATE_COMPLETED:
        case STATE_END:
            // Seeking back from the end starts the film again.
            Seek(0, /*alsoNear=*/true);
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
            // OnPrepared() will pause the film.
            m_pauseWhenPrepared = true;
            return;
        case STATE_PREPARED:
            // The film is about to start by itself. OnPrepared() will pause it or, if that has already run,
            // ApplyPlayRequests() will do so after the start.
            m_pauseWhenPrepared = pendingPause = true;
            return;
        case STATE_STARTED:
            // ApplyPlayRequests() pauses the film in the next OnFrame().
            pendingPause = true;
            return;
        case STATE_PAUSED:
            // The film is paused. But if it is about to resume, pause it again after that.
            pendingPause = m_isResuming;
            return;
        case STATE_COMPLETED:
        case STATE_END:
            // Seeking back from the end starts the film again. Pause it as soon as it has started.
            pendingPause = true;
            Seek(0, /*alsoNear=*/true);
            return;
    }
}

/// Passes requests to resume or pause on to the SDK's player. A request to resume waits until the player is
/// paused, and a request to pause until it's playing.
void VidmoPlayer::ApplyPlayRequests() {
    if (vidmo->GetStatus() == STATE_PAUSED) {
        m_isPausing = false;
        if (pendingPlay) {
            pendingPlay = false;
            m_isResuming = true;
            LogInAudioPlayer("Update call Resume");
            vidmo->Resume();
        }
    }

    if (vidmo->GetStatus() == STATE_STARTED) {
        m_isResuming = false;
        if (pendingPause) {
            pendingPause = false;
            m_isPausing = true;
            LogInAudioPlayer("Update call Pause");
            vidmo->Pause();
        }
    }
}

// --- Pausing while disabled or in the background, and resuming afterwards

/// Pauses the film because the component was disabled or the application went to the background. If the film
/// is still loading, destroys the SDK's player instead. Returns whether to play the film when the component
/// is enabled or the application comes back; null if an earlier decision about that still holds. `event`:
/// what has happened, for the log.
std::optional<bool> VidmoPlayer::Suspend(const char* event) {
    switch (Status()) {
        case STATE_INITIALIZED:
            // The player hasn't opened a film yet, so there is nothing new to decide.
            DestroyPlayer();
            return std::nullopt;
        case STATE_ASYNC_PREPARING:
        case STATE_PREPARED:
            return SuspendLoading();
        case STATE_STARTED:
            return SuspendPlayback(event, /*isPlaying=*/true);
        case STATE_PAUSED:
            return SuspendPlayback(event, /*isPlaying=*/false);
        default:
            return std::nullopt;
    }
}

/// Destroys the SDK's player while it's loading a film. Returns whether the film should play afterwards.
bool VidmoPlayer::SuspendLoading() {
    DestroyPlayer();
    const bool shouldPlay = !m_pauseWhenPrepared;
    // If the film should play, OnEnabled() or OnPause() will call Play(), which loads it again. Otherwise,
    // let OnFrame() load it again: the caller of Load() is still waiting for OnReady.
    pendingLoad = !shouldPlay;
    return shouldPlay;
}

/// Pauses a film that has loaded. `isPlaying`: true in STATE_STARTED, false in STATE_PAUSED. Returns whether
/// to play the film later; null if an earlier decision about that still holds.
std::optional<bool> VidmoPlayer::SuspendPlayback(const char* event, bool isPlaying) {
    // The status may be about to change, because the SDK's player was told to pause or resume.
    const bool isOrWillBePaused = isPlaying ? m_isPausing : !m_isResuming;
    if (isOrWillBePaused) {
        // The film stays paused afterwards, unless Play() was called after the pause.
        return std::exchange(pendingPlay, false);
    }

    LogInAudioPlayer(Format("{0} {1}", event, isPlaying ? "STATE_STARTED" : "STATE_PAUSED"));
    m_isResuming = pendingPlay = false;
    m_isPausing = true;
    vidmo->Pause();

    // If a request to pause was waiting, this was the requested pause. Whether to play later was decided
    // together with that request.
    const bool wasPauseRequested = pendingPause || m_pauseWhenPrepared;
    pendingPause = false;
    if (wasPauseRequested) return std::nullopt;
    return true;
}

void VidmoPlayer::OnDisabled() {
    LogInVideoPlayer(Format("OnDisable state={0}", Status()));
    // If the film is still being copied, let OnFrame() start again when the component is enabled.
    if (m_copying.Running()) {
        m_copying.Stop();
        pendingLoad = true;
    }
    // If Suspend() returns null, `playOnEnable` keeps its value.
    playOnEnable = Suspend("OnDisable").value_or(playOnEnable);

    // A disabled component doesn't get OnPause() when the application resumes. So let OnEnabled() start
    // playback.
    if (playOnResume) playOnEnable = true;
    playOnResume = false;
}

void VidmoPlayer::OnEnabled() {
    LogInVideoPlayer(Format("OnEnable state={0}", Status()));
    if (!playOnEnable) return;
    playOnEnable = false;
    Play();
}

void VidmoPlayer::OnPause(bool paused) {
    LogInVideoPlayer(Format("OnApplicationPause pause={0} state={1}", paused, Status()));
    if (!paused) {
        const bool shouldPlay = std::exchange(playOnResume, false);
        if (shouldPlay) Play();
        return;
    }

    // If Suspend() returns null, `playOnResume` keeps its value.
    playOnResume = Suspend("OnApplicationPause").value_or(playOnResume);
    // A film that isn't open yet would start in the background. Pause it as soon as it is prepared, and play
    // it when the application resumes.
    const bool willOpen = pendingLoad || m_copying.Running();
    const bool willPlay = willOpen && !m_pauseWhenPrepared;
    if (willPlay) m_pauseWhenPrepared = playOnResume = true;
}

// --- Seeking

void VidmoPlayer::SeekTo(int32_t time) { Seek(time, /*alsoNear=*/false); }

/// Seeks to `time`, in milliseconds, or stores the request until the film can seek. `alsoNear`: whether to
/// seek even if the film is already near that position.
void VidmoPlayer::Seek(int32_t time, bool alsoNear) {
    const int32_t status = Status();
    LogInVideoPlayer(Format("SeekTo {0} status {1}", time, status));
    LogInAudioPlayer(Format("SeekTo {0}", time));

    // OnPrepared() continues with the request.
    const bool isBeforePrepared = status >= STATE_IDLE && status <= STATE_ASYNC_PREPARING;
    if (isBeforePrepared) {
        pendingSeekPos = time;
        return;
    }

    if (!HasPreparedFilm(status)) return;
    const int32_t duration = vidmo->GetDuration();
    const bool isLiveStream = duration <= 0;
    if (isLiveStream) return;

    // The SDK's player seeks to one position at a time. OnInfo() continues with the latest one.
    if (m_isSeeking) {
        pendingSeekPos = time;
        return;
    }

    // A seek interrupts the film. That isn't worth it for a position that is near.
    if (!alsoNear) {
        const int64_t distance = std::abs(int64_t{GetCurrentPosition()} - time);
        if (distance <= NearMilliseconds) return;
    }

    // Seeking from the end starts the film again, so earlier requests to play or pause no longer matter.
    if (status >= STATE_COMPLETED) m_isResuming = m_isPausing = false;
    m_isSeeking = true;
    // GetCurrentPosition() returns the requested time during the seek, even if the film is shorter.
    m_seekTarget = time;
    const int32_t target = std::min(time, duration);
    LogInAudioPlayer(Format("SeekTo real {0}", target));
    vidmo->SeekTo(target);
}

/// Seeks to the position that had to wait, if there is one.
void VidmoPlayer::ApplyPendingSeek() {
    if (pendingSeekPos < 0) return;
    // Reset the position first, because SeekTo() may set it again.
    const int32_t position = std::exchange(pendingSeekPos, NoPosition);
    SeekTo(position);
}

int32_t VidmoPlayer::GetCurrentPosition() {
    if (!vidmo) return 0;
    // During a seek, return the position at which the film will be.
    const bool hasSeekTarget = m_isSeeking && m_seekTarget >= 0;
    return hasSeekTarget ? m_seekTarget : vidmo->GetCurrentPosition();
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
    CreatePlayerIfMissing();
    // In this option of the SDK, 0 means accurate.
    vidmo->SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "enable-accurate-seek", enableAccurateSeek ? 0 : 1);
}

void VidmoPlayer::SetMaxProbeSize(int64_t maxProbeSize) {
    CreatePlayerIfMissing();
    vidmo->SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "max-probe-size", maxProbeSize);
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
    LogInVideoPlayer("Start");
    CreatePlayerIfMissing();
    if (autoPlay && !url.empty()) pendingLoad = true;
}

void VidmoPlayer::OnFrame() {
    // Stop() and other calls may have destroyed the SDK's player.
    CreatePlayerIfMissing();
    vidmo->SetVolume(volume);
    vidmo->SetLooping(loop);
    vidmo->EnableWanos(m_hasSpatialSound);

    const bool shouldOpen = std::exchange(pendingLoad, false);
    if (shouldOpen) OpenFilm();
    ApplyPlayRequests();

    if (m_hasStartedRendering) ShowVideoFrame();
    HandlePlayerEvents();
}

/// Handles at most one SEI message (user data from the video stream), one error and one info per frame. Event
/// handlers may stop the player or destroy the object, so check `vidmo` before each use.
void VidmoPlayer::HandlePlayerEvents() {
    if (const auto sei = vidmo->GetSEI()) {
        LogInVideoPlayer(Format("Update sei{0}\t{1}", GetCurrentPosition(), engine::RepairUtf8(*sei)));
        OnVideoSeiData.Raise({reinterpret_cast<const uint8_t*>(sei->data()), sei->size()});
    }
    if (const int32_t error = vidmo ? vidmo->GetErrorCode() : 0) {
        LogInVideoPlayer(Format("Update errorCode={0}", error));
        const int32_t status = Status();
        const bool hasFailed = status == STATE_ERROR || status == STATE_STOPPED;
        if (hasFailed) OnVideoError.Raise(error);
    }
    if (const int32_t info = vidmo ? vidmo->GetInfo() : 0) {
        Log(Format("Update infoCode={0}", info));
        OnInfo(info);
    }
}

/// Handles a message from the SDK's player. After changes of that player's state, sets the volume at once and
/// not only in the next OnFrame().
void VidmoPlayer::OnInfo(int32_t code) {
    switch (code) {
        case MSG_PREPARED:
            OnPrepared();
            return;
        case MSG_COMPLETED:
            OnEnd.Raise();
            return;
        case MSG_VIDEO_SIZE_CHANGED:
            OnResize.Raise();
            return;
        case MSG_VIDEO_RENDERING_START:
        case MSG_AUDIO_RENDERING_START:
            m_hasStartedRendering = true;
            vidmo->SetVolume(volume);
            // Both messages arrive for a film with sound. Raise the event only once.
            if (!m_hasReportedFirstFrame) {
                m_hasReportedFirstFrame = true;
                OnVideoFirstFrameReady.Raise();
            }
            return;
        case MSG_BUFFERING_START:
            OnVideoBuffering.Raise();
            return;
        case MSG_BUFFERING_END:
            OnVideoBufferingEnd.Raise();
            return;
        case MSG_SEEK_COMPLETE:
            m_isSeeking = false;
            m_seekTarget = NoPosition;
            vidmo->SetVolume(volume);
            ApplyPendingSeek();
            return;
        case MSG_PLAYBACK_STATE_CHANGED:
            Log(Format("Update state changed {0}", vidmo->GetStatus()));
            vidmo->SetVolume(volume);
            return;
    }
}

void VidmoPlayer::OnPrepared() {
    // The SDK's player is about to start the film by itself. Pause it if the film shouldn't play yet.
    if (m_pauseWhenPrepared) {
        m_pauseWhenPrepared = false;
        m_isPausing = true;
        LogInAudioPlayer("Update MSG_PREPARED call Pause");
        vidmo->Pause();
    }

    ApplyPendingSeek();
    // Set the volume at once, and not only in the next OnFrame().
    vidmo->SetVolume(volume);
    OnReady.Raise();
}

void VidmoPlayer::OnDestroyed() {
    LogInVideoPlayer("OnDestroy");
    DestroyPlayer();
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
