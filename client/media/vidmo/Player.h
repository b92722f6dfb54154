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
    /// A MediaInfo.
    virtual int32_t OnInfo(int32_t /*infoCode*/) { return 0; }
};

/// The cloud player as a thing that scenes place and their scripts drive.
///
/// A stream of unknown length can't wait: pausing ends it, and going on opens it anew. Hidden, the player
/// waits, and goes on afterwards if it was playing.
class Player : public engine::Component {
public:
    /// Their shared materials show the pictures.
    std::vector<engine::Ref<engine::Renderer>> rendererList;
    bool disableVideo = false;
    /// Off for those who want the sound alone.
    bool isExternalTex = true;

    int32_t OpenUrl(const std::string& url);
    int32_t Stop();
    int32_t Pause();
    int32_t Resume();
    int32_t SeekTo(int32_t time);
    int32_t GetDuration() const { return vidmo ? vidmo->GetDuration() : -1; }
    int32_t GetCurrentPosition() const { return vidmo ? vidmo->GetCurrentPosition() : -1; }
    int32_t GetStatus() const { return vidmo ? vidmo->GetStatus() : -1; }
    int32_t IsPlaying() const { return vidmo ? vidmo->IsPlaying() : -1; }
    int32_t IsLooping() const { return vidmo ? vidmo->IsLooping() : -1; }
    int32_t SetLooping(int32_t looping) { return vidmo ? vidmo->SetLooping(looping) : -1; }
    int32_t SetVolume(float volume) { return vidmo ? vidmo->SetVolume(volume) : -1; }
    /// -1, and nothing else, for a yaw outside 0 to 360 or a pitch outside -90 to 90.
    int32_t SetYawAndPitch(float yaw, float pitch);
    void EnableWanos(bool enable);
    bool IsWanosEnabled() const { return isWanosEnabled; }
    void SetWanosConfig(const std::string& config);
    /// Counts for the next opening.
    void DisableVideo(bool disable) { disableVideo = disable; }
    const std::string& GetUrl() const { return tempUrl; }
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
    void ShowPicture();

    std::unique_ptr<OrbixVidmo> vidmo;
    OesTexture texOES{"", [](const std::string& line) { engine::LogInfo("{0}", line); }};
    std::string tempUrl;
    bool isVideoStartRendering = false, isWanosEnabled = false, m_goesOn = false;
    std::shared_ptr<OrbixVidmoSEIListener> seiListener;
    std::shared_ptr<OrbixVidmoErrorListener> errorListener;
    std::shared_ptr<OrbixVidmoInfoListener> infoListener;
};

}  // namespace Vidmo
