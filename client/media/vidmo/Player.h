#pragma once

#include "client/media/vidmo/OrbixVidmo.h"
#include "engine/base/Log.h"
#include "engine/render/Renderer.h"

namespace Vidmo {

class OrbixVidmoSEIListener {
public:
    virtual ~OrbixVidmoSEIListener() = default;
    virtual int32_t OnSEI(const std::string& /*buf*/) { return 0; }
};

class OrbixVidmoErrorListener {
public:
    virtual ~OrbixVidmoErrorListener() = default;
    virtual int32_t OnError(int32_t /*errorCode*/) { return 0; }
};

class OrbixVidmoInfoListener {
public:
    virtual ~OrbixVidmoInfoListener() = default;
    /// `infoCode` is a MediaInfo.
    virtual int32_t OnInfo(int32_t /*infoCode*/) { return 0; }
};

/// Plays films with the media player in the device maker's SDK, for scenes and their scripts.
///
/// A live stream can't pause: Pause() stops it, and Resume() opens it again. Disabling the component pauses
/// the film, and enabling it resumes the film if it was playing.
class Player : public engine::Component {
public:
    /// Renderers whose shared materials show the video.
    std::vector<engine::Ref<engine::Renderer>> rendererList;
    bool disableVideo = false;
    /// Whether `rendererList` shows the video. To save the decoding, too, set `disableVideo`.
    bool isExternalTex = true;

    int32_t OpenUrl(const std::string& url);
    /// Ends the film and the SDK's player. OpenUrl() creates a new one. Returns 0, which means success.
    int32_t Stop();
    int32_t Pause();
    int32_t Resume();
    /// Seeks to `time`, in milliseconds.
    int32_t SeekTo(int32_t time);
    int32_t GetDuration() const { return vidmo ? vidmo->GetDuration() : -1; }
    int32_t GetCurrentPosition() const { return vidmo ? vidmo->GetCurrentPosition() : -1; }
    int32_t GetStatus() const { return vidmo ? vidmo->GetStatus() : -1; }
    int32_t IsPlaying() const { return vidmo ? vidmo->IsPlaying() : -1; }
    int32_t IsLooping() const { return vidmo ? vidmo->IsLooping() : -1; }
    int32_t SetLooping(int32_t looping) { return vidmo ? vidmo->SetLooping(looping) : -1; }
    int32_t SetVolume(float volume) { return vidmo ? vidmo->SetVolume(volume) : -1; }
    /// Sets the direction from which the sound comes, in degrees. Does nothing and returns -1 if `yaw` is
    /// outside 0 to 360 or `pitch` is outside -90 to 90.
    int32_t SetYawAndPitch(float yaw, float pitch);
    void EnableWanos(bool enable);
    bool IsWanosEnabled() const { return isWanosEnabled; }
    void SetWanosConfig(const std::string& config);
    /// Sets whether to play only the sound, without decoding the video. Takes effect with the next OpenUrl().
    void DisableVideo(bool disable) { disableVideo = disable; }
    const std::string& GetUrl() const { return m_lastUrl; }
    void SetOrbixVidmoSEIListener(std::shared_ptr<OrbixVidmoSEIListener> listener) {
        seiListener = std::move(listener);
    }
    void SetOrbixVidmoErrorListener(std::shared_ptr<OrbixVidmoErrorListener> listener) {
        errorListener = std::move(listener);
    }
    void SetOrbixVidmoInfoListener(std::shared_ptr<OrbixVidmoInfoListener> listener) {
        infoListener = std::move(listener);
    }

    void OnStarted() override;
    void OnFrame() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Player, (engine::Component),
                         (rendererList, disableVideo, isExternalTex, OpenUrl, Stop, Pause, Resume, SeekTo),
                         (), ())

private:
    /// Returns whether a film of known length is open, and no live stream. Only such a film can pause, resume
    /// and seek.
    bool HasDuration() const { return GetDuration() > 0; }
    void ShowVideoFrame();

    std::unique_ptr<OrbixVidmo> vidmo;
    OesTexture m_sdkTexture{"", [](const std::string& line) { engine::LogInfo("{0}", line); }};
    /// The address that was last passed to OpenUrl().
    std::string m_lastUrl;
    /// `m_hasStartedRendering`: whether the SDK's player has started to draw video frames.
    bool m_hasStartedRendering = false, isWanosEnabled = false, m_resumeWhenEnabled = false;
    std::shared_ptr<OrbixVidmoSEIListener> seiListener;
    std::shared_ptr<OrbixVidmoErrorListener> errorListener;
    std::shared_ptr<OrbixVidmoInfoListener> infoListener;
};

}  // namespace Vidmo
