#pragma once

#include "client/media/MetaMediaPlayer.h"

namespace Telvo::VR::Vask {

/// Which player a screen gets, by the numbers that scenes know.
enum class PlayerMode : int32_t { MODE_DEFAULT = -1, MODE_X = 0, MODE_A, MODE_E, MODE_R, MODE_O };

/// A video screen in the world: settings and callbacks of a player that the registry chooses. It plays from
/// allowed places only, and as loud as the user likes.
class MediaPlayerCtrlX : public Zuzi::QEL::MediaPlayer::MetaMediaPlayer {
    using Base = Zuzi::QEL::MediaPlayer::MetaMediaPlayer;

public:
    using MediaState = Zuzi::QEL::MediaPlayer::MediaState;

    bool autoFlipTexture = false;
    bool useAndroidMediaPlayer = false;
    /// The sound comes from the screen's place.
    bool useResonanceAudio = false;
    /// When no provider is named.
    PlayerMode mode = PlayerMode::MODE_DEFAULT;

    void LoadWithSeek(const std::string& address, int64_t positionInMilliSeconds);
    void Play();
    void SetWanosEnable(bool wanosEnable);
    void SetWanosTargetTransform(engine::Transform* transform);
    void SetWanosConfig(const std::string& config);
    void SetAccurateSeek(bool enableAccurateSeek);
    void SetMaxProbeSize(int64_t maxProbeSize);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(MediaPlayerCtrlX, (Base),
                         (autoFlipTexture, useAndroidMediaPlayer, useResonanceAudio, mode, Play), (), ())

protected:
    engine::AddressCheck Check() const override;

private:
    void RegisterSound();
};

}  // namespace Telvo::VR::Vask
