#pragma once

#include "client/media/MediaPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

/// A player for scenes: placed and set up in scene data, it gets the real one from the registry when it
/// starts, and hands on what can be asked of it. Changed settings reach the real one in the next frame.
class MetaMediaPlayer : public engine::Component {
public:
    using VideoResize = MediaPlayer::VideoResize;
    using VideoReady = MediaPlayer::VideoReady;
    using VideoEnd = MediaPlayer::VideoEnd;
    using VideoError = MediaPlayer::VideoError;
    using VideoFirstFrameReady = MediaPlayer::VideoFirstFrameReady;
    using VideoBuffering = MediaPlayer::VideoBuffering;
    using VideoBufferingEnd = MediaPlayer::VideoBufferingEnd;
    using VideoSeiData = MediaPlayer::VideoSeiData;

    /// None before the start.
    engine::Ref<MediaPlayer> player;
    std::string url;
    std::vector<engine::Ref<engine::SceneObject>> targets;
    bool loop = false;
    bool autoPlay = false;
    /// See IMediaPlayerManager.
    std::string preferredProvider;

    VideoResize OnResize;
    VideoReady OnReady;
    VideoEnd OnEnd;
    VideoError OnVideoError;
    VideoFirstFrameReady OnVideoFirstFrameReady;
    VideoBuffering OnVideoBuffering;
    VideoBufferingEnd OnVideoBufferingEnd;
    VideoSeiData OnVideoSeiData;

    // Without a player nothing happens, and the answers are 0, NOT_READY, none and false.
    void Load(const std::string& address);
    void Play();
    void Stop();
    void Pause();
    void UnLoad();
    void SeekTo(int32_t position);
    void SetVolume(float volume);
    int32_t GetVideoWidth() const;
    int32_t GetVideoHeight() const;
    int32_t GetDuration() const;
    int32_t GetCurrentPosition() const;
    MediaState GetCurrentState() const;
    engine::Asset<engine::Texture> GetVideoTexture() const;
    bool RequiresVerticalFlip() const;

    /// Whether it may be played. An address that may not is left out, whoever asks for it. The player holds
    /// all that the film leads to against the same check.
    bool Allows(const std::string& address);
    /// Whether `url` names what `otherUrl` does, as a path below the shipped data or as a file's address.
    static bool UrlEquals(const std::string& url, const std::string& otherUrl);

    void OnStarted() override;
    void OnFrame() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(MetaMediaPlayer, (engine::Component),
                         (url, targets, loop, autoPlay, preferredProvider, OnResize, OnReady, OnEnd,
                          OnVideoError, OnVideoFirstFrameReady, OnVideoBuffering, OnVideoBufferingEnd, Load,
                          Play, Stop, Pause, UnLoad, SeekTo, SetVolume),
                         (), ())

protected:
    /// What may be played from here on.
    virtual engine::AddressCheck Check() const { return {}; }
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
