#pragma once

#include "client/media/vidmo/IVidmoNativeAndroid.h"
#include "engine/render/Texture.h"

namespace Vidmo {

/// One player of the maker's cloud SDK. Once stopped it is gone for good: who wants to play again makes
/// another.
///
/// Without a player, whether stopped or never there, numbers read -1, and what waits reads 0 or none.
class OrbixVidmo {
public:
    // Categories of SetOption.
    static constexpr int32_t OPT_CATEGORY_FORMAT = 1, OPT_CATEGORY_CODEC = 2, OPT_CATEGORY_SWS = 3,
                             OPT_CATEGORY_PLAYER = 4;

    OrbixVidmo();
    ~OrbixVidmo() { Stop(); }
    OrbixVidmo(const OrbixVidmo&) = delete;
    OrbixVidmo& operator=(const OrbixVidmo&) = delete;

    const IVidmoNativeAndroid::Handle& GetPlayer() const { return player; }

    /// Counts for the next opening.
    void SetOption(int32_t category, const std::string& key, int64_t value);
    int32_t OpenUrl(const std::string& url);
    int32_t Pause();
    int32_t Resume();
    int32_t IsPlaying() const;
    int32_t IsLooping() const;
    /// Milliseconds; 0 for a live stream.
    int32_t GetDuration() const;
    int32_t GetCurrentPosition() const;
    /// A MediaStatus.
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
    /// A MediaInfo.
    int32_t GetInfo();
    std::optional<std::string> GetSEI();

    // The SDK's texture lives where drawing happens: these two are done there, after this frame's drawing,
    // unless the player is gone by then.

    void RequestSurface();
    void RequestPicture();

private:
    enum RenderEvent { CREATE_SURFACE_INTERNAL = 103, UPDATE_TEX = 104 };
    void RunOnRenderThread(RenderEvent event);

    IVidmoNativeAndroid::Handle player;
};

/// The texture that a player draws its pictures into, as one of the engine's.
class OesTexture {
public:
    using Log = void (*)(const std::string& line);

    /// `who` begins the log's lines.
    OesTexture(std::string who, Log log) : m_who(std::move(who)), m_log(log) {}

    /// None before the first picture.
    const engine::Asset<engine::Texture>& Texture() const { return m_texture; }
    /// Follows the player's texture and its size. False while it has none, which is told once.
    bool Update(const OrbixVidmo& vidmo);
    void Destroy();

private:
    std::string m_who;
    Log m_log;
    engine::Asset<engine::Texture> m_texture;
    int32_t m_name = 0;
    bool m_failed = false;
};

}  // namespace Vidmo
