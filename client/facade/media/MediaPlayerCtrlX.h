#pragma once

#include "client/media/MetaMediaPlayer.h"

namespace Telvo::VR::Vask {

/// Selects which kind of media player a screen uses. Scenes store these numbers, so don't change them.
enum class PlayerMode : int32_t { MODE_DEFAULT = -1, MODE_X = 0, MODE_A, MODE_E, MODE_R, MODE_O };

/// A video screen in the world. It plays only addresses that ScreenAddressCheck() accepts, at the volume that
/// the user has set. IMediaPlayerManager creates the player that decodes the film.
class MediaPlayerCtrlX : public Zuzi::QEL::MediaPlayer::MetaMediaPlayer {
    using Base = Zuzi::QEL::MediaPlayer::MetaMediaPlayer;

public:
    using MediaState = Zuzi::QEL::MediaPlayer::MediaState;

    bool autoFlipTexture = false;
    bool useAndroidMediaPlayer = false;
    /// Whether the sound is heard from the screen's position in the world.
    bool useResonanceAudio = false;
    /// The kind of media player to use if `preferredProvider` is empty.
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
