#pragma once

#include <optional>

#include "client/media/MediaPlayer.h"
#include "client/media/vidmo/OrbixVidmo.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

/// What the players over the maker's cloud player have in common.
///
/// That one works by itself and changes its state meanwhile. So nothing is asked of it while it is on the way
/// from one state to another: wishes wait in flags, and each frame hands over those whose time has come.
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
    /// Pictures begin with their bottom row here, as the cloud player's do.
    bool RequiresVerticalFlip() override { return false; }
    void LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds) override;
    void SetWanosEnable(bool enable) override { wanosEnable = enable; }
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

    /// "[Vask][PlayerVidmo] " and the text.
    void Log(const std::string& text) const;
    /// What only the player with pictures tells.
    virtual void LogDetail(const std::string&) const {}
    /// What only the player without them tells.
    virtual void LogStep(const std::string&) const {}
    virtual void OnOpening() {}
    /// In each frame, once the cloud player has begun to show something.
    virtual void ShowPicture() {}

    std::unique_ptr<OrbixVidmo> vidmo;
    engine::Ref<engine::Transform> listenerTransform;

private:
    /// Also when there is no player.
    int32_t Status() const;
    OrbixVidmo& Ready();
    void DropPlayer();
    void BeginLoad(const std::string& address, bool makesPlayer);
    void ForgetWishes();
    void End();
    void OpenPending();
    void OpenUrlInternal(const std::string& address);
    engine::Task<> DownloadStreamingVideoAndLoad(std::string address);
    void HandOverWishes();
    void TakeReports();
    void OnInfo(int32_t code);
    void Seek(int32_t time, bool alsoNear);
    void Hold(const char* event, bool& playAfterwards);

    const char* m_name;
    float volume = 1;
    bool isFirst = false, isVideoStartRendering = false;
    /// What waits for the next frame, or for a state in which it can be done.
    bool pendingLoad = false, pendingPlay = false, pendingPause = false;
    /// What was asked of the cloud player and hasn't happened yet.
    bool callingPlay = false, callingPause = false;
    bool playOnResume = false, playOnEnable = false;
    /// A film that is prepared begins by itself, unless it is paused at that moment.
    bool needPause = false;
    bool seeking = false, wanosEnable = true;
    int32_t pendingSeekPos = -1, seekingPos = -1;
    /// Where the film begins, in milliseconds, whichever cloud player opens it.
    std::optional<int64_t> m_start;
    /// The copy of a shipped film that will be opened.
    engine::TaskHandle m_copying;
    std::string m_copied;
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
