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
    /// No film is open, or the film is still loading.
    NOT_READY = 0,
    READY = 1,
    END = 2,
    PLAYING = 3,
    PAUSED = 4,
    STOPPED = 5,
    ERROR = 6
};
BOOST_DESCRIBE_ENUM(MediaState, NOT_READY, READY, END, PLAYING, PAUSED, STOPPED, ERROR)

/// Plays a film, a sound or a live stream, and shows the video on meshes and UI images.
///
/// Create players with IMediaPlayerManager. Set the fields and event handlers right after that, so that they
/// are in effect from the start. A player is destroyed with its object. Use players on the main thread only;
/// event handlers run there, too. All times are in milliseconds.
class MediaPlayer : public engine::Component {
public:
    // For all these events, `=` replaces all handlers and `+=` adds one.
    using VideoResize = engine::Event<>;
    using VideoReady = engine::Event<>;
    using VideoEnd = engine::Event<>;
    using VideoError = engine::Event<int32_t /*errorCode*/>;
    using VideoFirstFrameReady = engine::Event<>;
    using VideoBuffering = engine::Event<>;
    using VideoBufferingEnd = engine::Event<>;
    /// Raised with user data from the video stream (SEI messages).
    using VideoSeiData = engine::Event<std::span<const uint8_t> /*data*/>;

    static constexpr engine::Vector2 scaleFlip{1, -1};
    static constexpr engine::Rectangle uvRectFlip{0, 1, 1, -1}, uvRectNormal{0, 0, 1, 1};

    /// Web address, file:// address, or path in the folder of shipped content.
    std::string url;
    /// Objects that show the video: on their MeshRenderer, on their RawImage, or on both.
    std::vector<engine::Ref<engine::SceneObject>> targets;
    bool loop = false;
    bool autoPlay = false;
    /// Whether the player itself flips videos that are upside down. RequiresVerticalFlip() is false then.
    bool autoFlipTexture = false;
    /// Whether to use the platform's own decoder, if the player supports that.
    bool useAndroidMediaPlayer = false;
    /// Whether an AudioSource on the player's object plays the sound, which makes the sound spatial.
    bool useOrbixAudio = false;
    /// Decides which web addresses may be fetched for a film, including redirect targets and the parts of
    /// playlists. Has no effect on players that use the device maker's SDK, which fetches films by itself.
    engine::AddressCheck allows;

    VideoResize OnResize;
    VideoReady OnReady;
    VideoEnd OnEnd;
    VideoError OnVideoError;
    VideoFirstFrameReady OnVideoFirstFrameReady;
    VideoBuffering OnVideoBuffering;
    VideoBufferingEnd OnVideoBufferingEnd;
    VideoSeiData OnVideoSeiData;

    /// Opens a film. Once it has loaded, it starts to play if autoPlay is set or Play() was called.
    virtual void Load(const std::string& url) = 0;
    virtual void Play() = 0;
    virtual void Stop() = 0;
    virtual void Pause() = 0;
    virtual void UnLoad() = 0;
    virtual void SeekTo(int32_t position) = 0;
    /// Sets the volume; 1 is full volume.
    virtual void SetVolume(float volume) = 0;
    /// GetVideoWidth() and GetVideoHeight() return the video's size in pixels, or 0 while the size isn't
    /// known.
    virtual int32_t GetVideoWidth() = 0;
    virtual int32_t GetVideoHeight() = 0;
    virtual int32_t GetDuration() = 0;
    virtual int32_t GetCurrentPosition() = 0;
    virtual MediaState GetCurrentState() = 0;
    /// Returns the texture with the video; null until the first frame has arrived.
    virtual engine::Asset<engine::Texture> GetVideoTexture() = 0;
    virtual bool RequiresVerticalFlip() = 0;
    virtual void LoadWithSeek(const std::string& url, int64_t positionInMilliSeconds) = 0;
    /// Turns on or off the spatial sound that the player computes itself, without an AudioSource.
    /// SetWanosTargetTransform() sets the listener.
    virtual void SetWanosEnable(bool enable) = 0;
    virtual void SetWanosConfig(const std::string& config) = 0;
    virtual void SetWanosTargetTransform(engine::Transform* transform) = 0;
    virtual void SetAccurateSeek(bool enableAccurateSeek) = 0;
    /// Sets the maximum number of bytes that are read to find a stream's tracks.
    virtual void SetMaxProbeSize(int64_t maxProbeSize) = 0;

    BOOST_DESCRIBE_CLASS(MediaPlayer, (engine::Component),
                         (url, targets, loop, autoPlay, autoFlipTexture, useAndroidMediaPlayer, useOrbixAudio,
                          OnResize, OnReady, OnEnd, OnVideoError, OnVideoFirstFrameReady, OnVideoBuffering,
                          OnVideoBufferingEnd, Play, Stop, Pause, UnLoad),
                         (), ())

protected:
    /// Shows the current video frame on all `targets`.
    void UpdateRenderTarget();
    /// Copies a video frame from a decoder's texture to `to`, which is created or resized if necessary. The
    /// copy doesn't change when the decoder draws the next frame, and it has a second mip level for distant
    /// screens. Pass a `material` if the decoder's texture can only be read with a special shader.
    static void CopyVideoFrame(const engine::Asset<engine::Texture>& from,
                               engine::Asset<engine::RenderTexture>& to,
                               engine::Material* material = nullptr);
};

/// Returns the folder of shipped content. Relative addresses of films are paths in this folder.
std::string ShippedMediaPath();

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
