#pragma once

#include "client/media/IMediaPlayerManager.h"
#include "client/media/vidmo/VidmoPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo {

/// Films over the maker's cloud player, with sound in space as the player itself makes it.
class PlayerVidmo : public VidmoPlayer {
public:
    PlayerVidmo();

    engine::Asset<engine::Texture> GetVideoTexture() override { return renderTexture; }

    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(PlayerVidmo, (VidmoPlayer), (), (), ())

protected:
    void LogDetail(const std::string& text) const override { Log(text); }
    void ShowPicture() override;

private:
    /// Tells the player where the screen is, as its listener hears it.
    void updateYawAndPitch();

    ::Vidmo::OesTexture texOES;
    engine::Asset<engine::Material> material;
    engine::Asset<engine::RenderTexture> renderTexture;
};

class VidmoProvider : public Protocol::IMediaPlayerProvider {
public:
    static Protocol::MediaPlayerProviderAttribute Provider() { return {"Vidmo"}; }
    engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go) override {
        return go.AddComponent<PlayerVidmo>();
    }
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Vidmo
