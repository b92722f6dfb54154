#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engine/base/Event.h"
#include "engine/net/Url.h"
#include "engine/render/Material.h"
#include "engine/render/Texture.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

enum class MediaState : int32_t {
    /// No media, or still opening.
    NOT_READY = 0,
    READY = 1,
    END = 2,
    PLAYING = 3,
    PAUSED = 4,
    STOPPED = 5,
    ERROR = 6
};
BOOST_DESCRIBE_ENUM(MediaState, NOT_READY, READY, END, PLAYING, PAUSED, STOPPED, ERROR)

/// Plays a film, a sound or a live stream, and shows its pictures on things and on UI pictures.
///
/// Made by IMediaPlayerManager, ended with its object. Settings and callbacks given right after that count
/// from the start. Everything happens on the main thread; times are milliseconds.
class MediaPlayer : public engine::Component {
public:
    // Assigning a handler replaces what was there.
    using VideoResize = engine::Event<>;
    using VideoReady = engine::Event<>;
    using VideoEnd = engine::Event<>;
    using VideoError = engine::Event<int32_t /*errorCode*/>;
    using VideoFirstFrameReady = engine::Event<>;
    using VideoBuffering = engine::Event<>;
    using VideoBufferingEnd = engine::Event<>;
    /// What the film's maker has written into the stream beside the pictures.
    using VideoSeiData = engine::Event<std::span<const uint8_t> /*data*/>;

    static constexpr engine::Vector2 scaleFlip{1, -1};
    static constexpr engine::Rectangle uvRectFlip{0, 1, 1, -1}, uvRectNormal{0, 0, 1, 1};

    /// An absolute address, a file's address, or a path below the shipped data.
    std::string url;
    /// Each shows the pictures on its mesh, on its raw image, or on both.
    std::vector<engine::Ref<engine::SceneObject>> targets;
    bool loop = false;
    bool autoPlay = false;
    /// The player itself turns the pictures upright, so that targets needn't.
    bool autoFlipTexture = false;
    /// Wishes for the platform's own decoder, where there is a choice.
    bool useAndroidMediaPlayer = false;
    /// The sound comes from the player's object, through an audio source there.
    bool useOrbixAudio = false;
    /// Asked for every web address that a film is fetched from, also by redirects and playlists. Players of
    /// other makers fetch by themselves and can't ask it.
    engine::AddressCheck allows;

    VideoResize OnResize;
    VideoReady OnReady;
    VideoEnd OnEnd;
    VideoError OnVideoError;
    VideoFirstFrameReady OnVideoFirstFrameReady;
    VideoBuffering OnVideoBuffering;
    VideoBufferingEnd OnVideoBufferingEnd;
    VideoSeiData OnVideoSeiData;

    /// Plays once it can if autoPlay is set or Play() was called.
    virtual void Load(const std::string& url) = 0;
    virtual void Play() = 0;
    virtual void Stop() = 0;
    virtual void Pause() = 0;
    virtual void UnLoad() = 0;
    virtual void SeekTo(int32_t position) = 0;
    /// 1 is full volume.
    virtual void SetVolume(float volume) = 0;
    /// 0 while there is no size.
    virtual int32_t GetVideoWidth() = 0;
    virtual int32_t GetVideoHeight() = 0;
    virtual int32_t GetDuration() = 0;
    virtual int32_t GetCurrentPosition() = 0;
    virtual MediaState GetCurrentState() = 0;
    /// None before the first picture.
    virtual engine::Asset<engine::Texture> GetVideoTexture() = 0;
    virtual bool RequiresVerticalFlip() = 0;
    virtual void LoadWithSeek(const std::string& url, int64_t positionInMilliSeconds) = 0;
    /// Sound in space by the player itself, as heard by the target of SetWanosTargetTransform.
    virtual void SetWanosEnable(bool enable) = 0;
    virtual void SetWanosConfig(const std::string& config) = 0;
    virtual void SetWanosTargetTransform(engine::Transform* transform) = 0;
    virtual void SetAccurateSeek(bool enableAccurateSeek) = 0;
    /// Bytes that are read at most to learn what a stream holds.
    virtual void SetMaxProbeSize(int64_t maxProbeSize) = 0;

    BOOST_DESCRIBE_CLASS(MediaPlayer, (engine::Component),
                         (url, targets, loop, autoPlay, autoFlipTexture, useAndroidMediaPlayer, useOrbixAudio,
                          OnResize, OnReady, OnEnd, OnVideoError, OnVideoFirstFrameReady, OnVideoBuffering,
                          OnVideoBufferingEnd, Play, Stop, Pause, UnLoad),
                         (), ())

protected:
    /// Puts the present picture on the targets.
    void UpdateRenderTarget();
    /// Copies what a decoder shows into a picture that lasts, made or resized where needed, and that looks
    /// well from near and far. The material is for pictures that can't be read like others.
    static void CopyPicture(const engine::Asset<engine::Texture>& from,
                            engine::Asset<engine::RenderTexture>& to, engine::Material* material = nullptr);
};

/// Where relative addresses begin.
std::string ShippedMediaPath();

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
