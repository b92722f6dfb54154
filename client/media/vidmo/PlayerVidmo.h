#pragma once

#include "client/media/IMediaPlayerManager.h"
#include "client/media/vidmo/VidmoPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

/// Plays films with the media player in the device maker's SDK, which also computes their spatial sound.
class PlayerVidmo : public VidmoPlayer {
public:
    PlayerVidmo();

    engine::Asset<engine::Texture> GetVideoTexture() override { return m_videoFrame; }

    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(PlayerVidmo, (VidmoPlayer), (), (), ())

protected:
    void LogInVideoPlayer(const std::string& text) const override { Log(text); }
    void ShowVideoFrame() override;

private:
    void updateYawAndPitch();

    ::Vidmo::OesTexture m_sdkTexture;
    engine::Asset<engine::Material> material;
    engine::Asset<engine::RenderTexture> m_videoFrame;
};

class VidmoProvider : public Protocol::IMediaPlayerProvider {
public:
    static Protocol::MediaPlayerProviderAttribute Provider() { return {"Vidmo"}; }
    engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go) override {
        return go.AddComponent<PlayerVidmo>();
    }
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
