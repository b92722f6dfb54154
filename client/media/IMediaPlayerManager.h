#pragma once

#include "client/framework/Service.h"
#include "client/media/MediaPlayer.h"

namespace Telvo::Zuzi::QEL::MediaPlayer::Protocol {

/// Creates media players of one kind. Subclasses need a static function Provider() that returns their name,
/// and have to be registered with MediaPlayerManager::AddAssembly():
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

/// Creates media players, which play films, sounds and streams:
///
///     const auto player = ServiceManager::Get<IMediaPlayerManager>()->CreateMediaPlayer(screen, "Vidmo");
///     player->targets = {&screen};
///     player->Load("films/Ostrel.mp4");
class IMediaPlayerManager : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"MediaPlayer", "Player"}; }

    enum class PlayerType : int32_t { PLAYER_CINEVO = 0, PLAYER_X = 1, PLAYER_X_AUDIO = 2 };

    /// Adds a player to the object. The types stand for the providers "Cinevo", "Vidmo" and "Vidmo_Audio", in
    /// this order; any other number selects the default provider.
    virtual engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go, PlayerType type) = 0;
    /// Sets the default provider, which creates the player if the requested provider doesn't exist.
    virtual void SetDefaultProvider(const std::string& name) = 0;
    /// Adds a player to the object. `preferredProvider` is "Vidmo", "Vidmo_Audio", "Cinevo" or a name that a
    /// module has registered; any other name selects the default provider. Returns null only if there are no
    /// providers.
    virtual engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go,
                                                         const std::string& preferredProvider) = 0;
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer::Protocol
