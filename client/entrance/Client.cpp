#include "client/entrance/Client.h"

#include "client/avatar/Assembly.h"
#include "client/backend/Assembly.h"
#include "client/core/Assembly.h"
#include "client/effects/Assembly.h"
#include "client/entrance/Assembly.h"
#include "client/entrance/windows/PrivacyProtection.h"
#include "client/facade/Assembly.h"
#include "client/framework/Assembly.h"
#include "client/media/Assembly.h"
#include "client/player/Assembly.h"
#include "client/scene/Assembly.h"
#include "client/ui/Assembly.h"
#include "client/ui/Utils.h"
#include "client/venue/Assembly.h"
#include "client/voice/Assembly.h"
#include "client/world/Assembly.h"
#include "engine/device/Device.h"

namespace Telvo::Zuzi::QEL {

void RegisterClient() {
    APPFramework::RegisterFrameworkTypes();
    RegisterEffectTypes();
    Avatar::RegisterAvatarTypes();
    MetaCore::RegisterCoreTypes();
    MetaCore::RegisterPlayerTypes();
    UI::RegisterUiTypes();
    MediaPlayer::RegisterMediaTypes();
    SCSceneLoader::RegisterSceneTypes();
    Rtc::RegisterVoiceTypes();
    VR::Vask::RegisterFacadeTypes();
    RegisterVenueTypes();
    MetaEntrance::RegisterEntranceTypes();

    using APPFramework::ServiceManager;
    ServiceManager::AddAssembly(APPFramework::FrameworkServices());
    ServiceManager::AddAssembly(RestApi::BackendServices());
    ServiceManager::AddAssembly(World::WorldServices());
    ServiceManager::AddAssembly(Avatar::AvatarServices());
    ServiceManager::AddAssembly(MediaPlayer::MediaServices());
    ServiceManager::AddAssembly(SCSceneLoader::SceneServices());
    ServiceManager::AddAssembly(Rtc::VoiceServices());
    ServiceManager::AddAssembly(MetaEntrance::EntranceServices());

    engine::Device::Get().onNoBrowser = [] {
        // There is no browser to show a web page. Only the privacy dialog can show its pages in a window of
        // the client instead: users have to be able to read the policy before they accept it.
        const bool isPageShown = Vask::Internal::UI::PrivacyProtection::ShowPageInWebView();
        if (!isPageShown) UI::Utils::ShowTips("no_browser");
    };
}

}  // namespace Telvo::Zuzi::QEL
