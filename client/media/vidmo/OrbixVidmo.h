#pragma once

#include "client/media/vidmo/IVidmoNativeAndroid.h"
#include "engine/render/Texture.h"

namespace Vidmo {

/// Owns a media player from the device maker's SDK. Stop() ends that player for good: to play again, create
/// another OrbixVidmo.
///
/// After Stop(), or if the SDK's player couldn't be created, most functions return -1. Sizes, errors and
/// infos are 0 then, and GetSEI() returns `std::nullopt`.
class OrbixVidmo {
public:
    // Categories for SetOption().
    static constexpr int32_t OPT_CATEGORY_FORMAT = 1, OPT_CATEGORY_CODEC = 2, OPT_CATEGORY_SWS = 3,
                             OPT_CATEGORY_PLAYER = 4;

    OrbixVidmo();
    ~OrbixVidmo() { Stop(); }
    OrbixVidmo(const OrbixVidmo&) = delete;
    OrbixVidmo& operator=(const OrbixVidmo&) = delete;

    const IVidmoNativeAndroid::Handle& GetPlayer() const { return player; }

    /// Sets an option. Takes effect with the next OpenUrl().
    void SetOption(int32_t category, const std::string& key, int64_t value);
    int32_t OpenUrl(const std::string& url);
    int32_t Pause();
    int32_t Resume();
    int32_t IsPlaying() const;
    int32_t IsLooping() const;
    /// Returns the duration in milliseconds; 0 for a live stream.
    int32_t GetDuration() const;
    int32_t GetCurrentPosition() const;
    /// Returns a MediaStatus.
    int32_t GetStatus() const;
    int32_t SeekTo(int32_t time);
    int32_t Stop();
    int32_t SetVolume(float volume);
    int32_t SetLooping(int32_t looping);
    void EnableWanos(bool enable);
    void SetWanosConfig(const std::string& config);
    int32_t SetYawAndPitch(float yaw, float pitch);
    int32_t GetVideoWidth() const;
    int32_t GetVideoHeight() const;
    int32_t CreateSurface();
    int32_t GetOesTex() const;
    int32_t DestroySurface();
    int32_t GetErrorCode();
    /// Takes the oldest MediaInfo from the queue and returns it; 0 if the queue is empty.
    int32_t GetInfo();
    std::optional<std::string> GetSEI();

    // The next two functions take effect on the main thread after the current frame has been drawn, unless
    // the player is stopped before that.

    /// Creates the surface and the texture on which the SDK's player draws its video.
    void RequestSurface();
    /// Updates that texture with the newest video frame.
    void RequestNewestFrame();

private:
    enum RenderEvent { CREATE_SURFACE_INTERNAL = 103, UPDATE_TEX = 104 };
    void RunOnRenderThread(RenderEvent event);

    IVidmoNativeAndroid::Handle player;
};

/// The OpenGL texture into which the SDK's player draws its video, wrapped in an engine texture.
class OesTexture {
public:
    using Log = void (*)(const std::string& line);

    OesTexture(std::string logPrefix, Log log) : m_logPrefix(std::move(logPrefix)), m_log(log) {}

    /// Returns the texture; null before the first video frame.
    const engine::Asset<engine::Texture>& Texture() const { return m_texture; }
    /// Creates the engine texture, or updates it if the player's texture or the video's size has changed.
    /// Returns false if the player has no texture yet, and logs that once.
    bool Update(const OrbixVidmo& vidmo);
    void Destroy();

private:
    void LogMissingVideo(int32_t textureId);

    std::string m_logPrefix;
    Log m_log;
    engine::Asset<engine::Texture> m_texture;
    /// OpenGL name of the player's texture.
    int32_t m_textureId = 0;
    bool m_hasLoggedMissingVideo = false;
};

}  // namespace Vidmo
