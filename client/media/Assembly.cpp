#include "client/media/Assembly.h"

#include "client/framework/ServiceFetcher.h"
#include "client/media/MediaPlayerManager.h"
#include "client/media/MetaMediaPlayer.h"
#include "client/media/cinevo/PlayerCinevo.h"
#include "client/media/vidmo/AudioVidmo.h"
#include "client/media/vidmo/Player.h"
#include "client/media/vidmo/PlayerVidmo.h"
#include "client/media/web/Assembly.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

namespace {

/// Name of this module in the log.
constexpr const char* MediaModule = "Telvo.Zuzi.QEL.MediaPlayer";

}  // namespace

class MediaPlayerManagerFetcher
    : public APPFramework::Core::ServiceFetcher<Protocol::IMediaPlayerManager, MediaPlayerManager> {};

APPFramework::Assembly MediaServices() {
    return APPFramework::Assembly::Of<MediaPlayerManagerFetcher>(MediaModule);
}

void RegisterMediaTypes() {
    engine::ComponentType::Register<MetaMediaPlayer>();
    engine::ComponentType::Register<Vidmo::PlayerVidmo>();
    engine::ComponentType::Register<Vidmo::AudioVidmo>();
    engine::ComponentType::Register<Cinevo::PlayerCinevo>();
    engine::ComponentType::Register<::Vidmo::Player>();
    Spheral::RegisterWebViews();
    MediaPlayerManager::AddAssembly(
        ProviderAssembly::Of<Vidmo::VidmoProvider, Vidmo::AudioVidmoProvider, Cinevo::CinevoProvider>(
            MediaModule));
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
