#pragma once

#include "client/media/MediaPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

/// A media player that can be placed in scenes. OnStarted() creates the actual player with
/// IMediaPlayerManager. From then on, all calls are forwarded to that player, and changed fields are copied
/// to it once a frame.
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

    /// The actual player, which all calls are forwarded to; null before OnStarted().
    engine::Ref<MediaPlayer> player;
    std::string url;
    std::vector<engine::Ref<engine::SceneObject>> targets;
    bool loop = false;
    bool autoPlay = false;
    /// Name of the provider that creates the actual player; see IMediaPlayerManager.
    std::string preferredProvider;

    VideoResize OnResize;
    VideoReady OnReady;
    VideoEnd OnEnd;
    VideoError OnVideoError;
    VideoFirstFrameReady OnVideoFirstFrameReady;
    VideoBuffering OnVideoBuffering;
    VideoBufferingEnd OnVideoBufferingEnd;
    VideoSeiData OnVideoSeiData;

    // While `player` is null, Load() only stores the address in `url`. The other functions below do nothing,
    // and return 0, NOT_READY, null or false.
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

    /// Stores the result of Check() in `player->allows`. Returns true if this check allows `address`;
    /// otherwise logs a warning. Forbidden addresses are never played, whether they were passed to Load() or
    /// assigned to `url`.
    bool ApplyCheck(const std::string& address);
    /// Returns true if both addresses are equal or mean the same file. `url` may be a file:// address or a
    /// path in the folder of shipped content, and `otherUrl` the file's full path.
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
    /// Returns the function that decides which addresses may be played from now on. An empty function allows
    /// all.
    virtual engine::AddressCheck Check() const { return {}; }
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
