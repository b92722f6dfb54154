#pragma once

#include "client/media/IMediaPlayerManager.h"
#include "engine/media/VideoPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo {

/// The default media player. Adds an engine::VideoPlayer to its object and plays films with it. The sound is
/// only spatial with `useOrbixAudio`. OnVideoSeiData is never raised.
class PlayerCinevo : public MediaPlayer {
public:
    void Load(const std::string& address) override;
    void Play() override;
    void Stop() override;
    void Pause() override;
    void UnLoad() override;
    void SeekTo(int32_t position) override;
    void SetVolume(float value) override;
    int32_t GetVideoWidth() override { return m_videoPlayer ? m_videoPlayer->Width() : 0; }
    int32_t GetVideoHeight() override { return m_videoPlayer ? m_videoPlayer->Height() : 0; }
    /// Returns the duration in milliseconds; -1 for a live stream.
    int32_t GetDuration() override;
    int32_t GetCurrentPosition() override;
    MediaState GetCurrentState() override;
    engine::Asset<engine::Texture> GetVideoTexture() override { return m_frameCopy; }
    bool RequiresVerticalFlip() override {
        return !autoFlipTexture && m_videoPlayer && m_videoPlayer->PictureNeedsFlip();
    }
    void LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) override;

    // The next five functions aren't supported: they only log an error.
    void SetWanosEnable(bool enable) override;
    void SetWanosConfig(const std::string& config) override;
    void SetWanosTargetTransform(engine::Transform* transform) override;
    void SetAccurateSeek(bool enableAccurateSeek) override;
    void SetMaxProbeSize(int64_t maxProbeSize) override;

    void OnStarted() override;
    void OnFrame() override;
    void OnAfterFrame() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(PlayerCinevo, (MediaPlayer), (), (), ())

private:
    void Open();
    void StartPlaying();
    void OnVideoEvent(engine::VideoEvent type, int errorCode);
    void OnFilmLoaded();
    void OnFilmError(int errorCode);
    void ReleaseVideoFrame();

    engine::Ref<engine::VideoPlayer> m_videoPlayer;
    float volume = 1;
    /// State according to the events of `m_videoPlayer`. It remains PLAYING while the film is paused or has
    /// ended.
    MediaState state = MediaState::NOT_READY;
    /// `m_openInOnStarted`: whether OnStarted() opens the film at `url`. `m_playWhenLoaded`: whether Play()
    /// was called before the film could be played.
    bool m_openInOnStarted = true, m_playWhenLoaded = false;
    /// Whether the film should be playing. If the video player has stopped by itself, OnFrame() starts it
    /// again.
    bool m_shouldBePlaying = false;
    /// Position in milliseconds to which the film is set as soon as it has loaded; 0 for none.
    int32_t m_seekWhenLoaded = 0;
    /// Copy of the current video frame. This is the texture that all `targets` show.
    engine::Asset<engine::RenderTexture> m_frameCopy;
    /// VideoPlayer::PictureCount() when `m_frameCopy` was last updated.
    int m_copiedFrameNumber = 0;
    /// Whether to update `m_frameCopy` next time even if no target is visible.
    bool m_mustUpdateCopy = false;
    /// Whether the video player had stopped by itself when OnFrame() last checked.
    bool m_hadStalled = false;
};

class CinevoProvider : public Protocol::IMediaPlayerProvider {
public:
    static Protocol::MediaPlayerProviderAttribute Provider() { return {"Cinevo"}; }
    engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go) override {
        return go.AddComponent<PlayerCinevo>();
    }
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Cinevo
