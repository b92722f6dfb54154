#pragma once

#include "client/framework/Service.h"
#include "client/media/MediaPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Protocol {

/// Makes one kind of player. A provider class names itself in a static function, and stands in its module's
/// list (see MediaPlayerManager.h):
///
///     class TapeProvider : public IMediaPlayerProvider {
///     public:
///         static MediaPlayerProviderAttribute Provider() { return {"Tape"}; }
///         engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go) override {
///             return go.AddComponent<TapePlayer>();
///         }
///     };
class IMediaPlayerProvider {
public:
    virtual ~IMediaPlayerProvider() = default;
    virtual engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go) = 0;
};

struct MediaPlayerProviderAttribute {
    std::string Name;
};

/// Gives players to those who show a film or play a stream:
///
///     const auto player = ServiceManager::Get<IMediaPlayerManager>()->CreateMediaPlayer(screen, "Vidmo");
///     player->targets = {&screen};
///     player->Load("films/Ostrel.mp4");
class IMediaPlayerManager : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"MediaPlayer", "Player"}; }

    enum class PlayerType : int32_t { PLAYER_CINEVO = 0, PLAYER_X = 1, PLAYER_X_AUDIO = 2 };

    /// For callers that know the kinds by number.
    virtual engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go, PlayerType type) = 0;
    /// Who is asked when the caller names nobody, or nobody known.
    virtual void SetDefaultProvider(const std::string& name) = 0;
    /// Adds a player to the object: "Vidmo", "Vidmo_Audio", "Cinevo" or what modules bring. Any other name
    /// gives the default one. None only when there are no providers at all.
    virtual engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go,
                                                         const std::string& preferredProvider) = 0;
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Protocol
