#pragma once

#include "client/media/IMediaPlayerManager.h"
#include "client/media/vidmo/VidmoPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

/// Plays only the sound of films, with the media player in the device maker's SDK. The video isn't even
/// decoded.
class AudioVidmo : public VidmoPlayer {
public:
    AudioVidmo() : VidmoPlayer("AudioVidmo") {}

    void OnStarted() override {
        if (useAndroidMediaPlayer) Log("useAndroidMediaPlayer is not supported");
        VidmoPlayer::OnStarted();
    }

    BOOST_DESCRIBE_CLASS(AudioVidmo, (VidmoPlayer), (), (), ())

protected:
    void LogInAudioPlayer(const std::string& text) const override { Log(text); }
    void SetFilmOptions() override { vidmo->SetOption(OrbixVidmo::OPT_CATEGORY_PLAYER, "vn", 1); }
};

class AudioVidmoProvider : public Protocol::IMediaPlayerProvider {
public:
    static Protocol::MediaPlayerProviderAttribute Provider() { return {"Vidmo_Audio"}; }
    engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go) override {
        return go.AddComponent<AudioVidmo>();
    }
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
