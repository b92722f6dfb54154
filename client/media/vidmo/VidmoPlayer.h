#pragma once

#include <optional>

#include "client/media/MediaPlayer.h"
#include "client/media/vidmo/OrbixVidmo.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

/// Base class of the media players that use the player in the device maker's SDK.
///
/// The SDK's player works asynchronously, and must not get requests while its state is changing. So this
/// class stores requests in flags. OnFrame() passes them on as soon as the state of the SDK's player allows
/// it.
class VidmoPlayer : public MediaPlayer {
public:
    void Load(const std::string& address) override;
    void Play() override;
    void Stop() override;
    void Pause() override;
    void UnLoad() override;
    void SeekTo(int32_t time) override;
    void SetVolume(float value) override;
    int32_t GetVideoWidth() override { return vidmo ? vidmo->GetVideoWidth() : 0; }
    int32_t GetVideoHeight() override { return vidmo ? vidmo->GetVideoHeight() : 0; }
    int32_t GetDuration() override { return vidmo ? vidmo->GetDuration() : 0; }
    int32_t GetCurrentPosition() override;
    MediaState GetCurrentState() override;
    engine::Asset<engine::Texture> GetVideoTexture() override { return nullptr; }
    /// Returns false, since the SDK's textures start with the bottom row, as the engine's do.
    bool RequiresVerticalFlip() override { return false; }
    void LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) override;
    void SetWanosEnable(bool enable) override { m_hasSpatialSound = enable; }
    void SetWanosConfig(const std::string& config) override;
    void SetWanosTargetTransform(engine::Transform* transform) override { listenerTransform = transform; }
    void SetAccurateSeek(bool enableAccurateSeek) override;
    void SetMaxProbeSize(int64_t maxProbeSize) override;

    void OnStarted() override;
    void OnFrame() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnPause(bool paused) override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(VidmoPlayer, (MediaPlayer), (), (), ())

protected:
    using OrbixVidmo = ::Vidmo::OrbixVidmo;

    explicit VidmoPlayer(const char* name) : m_name(name) {}

    /// Logs the text with the name of the player in front, for example "[Vask][PlayerVidmo] Play".
    void Log(const std::string& text) const;
    /// Logs the text in PlayerVidmo, and does nothing in AudioVidmo.
    virtual void LogInVideoPlayer(const std::string&) const {}
    /// Logs the text in AudioVidmo, and does nothing in PlayerVidmo.
    virtual void LogInAudioPlayer(const std::string&) const {}
    /// Sets options of the SDK's player just before it opens a film. AudioVidmo turns off the video here.
    virtual void SetFilmOptions() {}
    /// Called in every frame once the SDK's player has started to play video or sound.
    virtual void ShowVideoFrame() {}

    std::unique_ptr<OrbixVidmo> vidmo;
    engine::Ref<engine::Transform> listenerTransform;

private:
    /// Value of `pendingSeekPos` and `m_seekTarget` while there is no seek.
    static constexpr int32_t NoPosition = -1;

    int32_t Status() const;
    void CreatePlayerIfMissing();
    void DestroyPlayer();
    void BeginLoad(const std::string& address, bool createsPlayer);
    void ClearRequests();
    void CloseFilm();
    void OpenFilm();
    void OpenUrlInternal(const std::string& address);
    engine::Task<> DownloadStreamingVideoAndLoad(std::string address);
    void OnDownloadFailed(std::string_view error);
    void ApplyPlayRequests();
    void HandlePlayerEvents();
    void OnInfo(int32_t code);
    void OnPrepared();
    void Seek(int32_t time, bool alsoNear);
    void ApplyPendingSeek();
    std::optional<bool> Suspend(const char* event);
    bool SuspendLoading();
    std::optional<bool> SuspendPlayback(const char* event, bool isPlaying);

    const char* m_name;
    float volume = 1;
    /// `m_hasReportedFirstFrame`: whether OnVideoFirstFrameReady was raised for the current film.
    /// `m_hasStartedRendering`: whether the SDK's player has started to play video or sound.
    bool m_hasReportedFirstFrame = false, m_hasStartedRendering = false;
    /// Requests that OnFrame() passes on as soon as the state of the SDK's player allows it.
    bool pendingLoad = false, pendingPlay = false, pendingPause = false;
    /// Whether the SDK's player was told to resume or pause, but its status hasn't changed yet.
    bool m_isResuming = false, m_isPausing = false;
    /// Whether to play the film when the application comes back from the background, or when this component
    /// is enabled.
    bool playOnResume = false, playOnEnable = false;
    /// Whether to pause the film as soon as it is prepared. Otherwise it starts by itself.
    bool m_pauseWhenPrepared = false;
    /// `m_isSeeking`: whether the SDK's player is still moving to `m_seekTarget`. `m_hasSpatialSound`:
    /// whether it computes spatial sound.
    bool m_isSeeking = false, m_hasSpatialSound = true;
    /// Positions in milliseconds, or NoPosition. `pendingSeekPos`: where to seek next, once the film is
    /// prepared or the current seek has finished. `m_seekTarget`: target of the current seek.
    int32_t pendingSeekPos = NoPosition, m_seekTarget = NoPosition;
    /// Position at which the film starts, in milliseconds. Needed again if the application is paused or this
    /// component is disabled while the film is loading: the film is then opened a second time.
    std::optional<int64_t> m_startPosition;
    /// `m_copying`: task that copies a shipped film and opens the copy. `m_copiedAddress`: address of that
    /// film.
    engine::TaskHandle m_copying;
    std::string m_copiedAddress;
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
