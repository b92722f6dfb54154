#include "client/entrance/Client.h"

#include "client/avatar/face/Assembly.h"
#include "client/avatar/kit/Assembly.h"
#include "client/avatar/service/Assembly.h"
#include "client/backend/Assembly.h"
#include "client/core/Assembly.h"
#include "client/core/analytics/Report.h"
#include "client/entrance/Assembly.h"
#include "client/entrance/KeyCodeManager.h"
#include "client/entrance/MainEntry.h"
#include "client/entrance/MainProcess.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "client/entrance/checks/HotfixViews.h"
#include "client/entrance/guide/Assembly.h"
#include "client/entrance/loading/Assembly.h"
#include "client/entrance/login/Assembly.h"
#include "client/entrance/notices/NoticeWindow.h"
#include "client/entrance/scenes/Welcome.h"
#include "client/entrance/windows/Assembly.h"
#include "client/facade/Assembly.h"
#include "client/framework/Assembly.h"
#include "client/media/Assembly.h"
#include "client/player/Assembly.h"
#include "client/player/control/GesturePanel.h"
#include "client/player/rig/Assembly.h"
#include "client/player/teleport/Assembly.h"
#include "client/scene/Assembly.h"
#include "client/ui/Assembly.h"
#include "client/ui/ChooseScene.h"
#include "client/ui/Utils.h"
#include "client/venue/Assembly.h"
#include "client/voice/Assembly.h"
#include "client/voice/chat/Assembly.h"
#include "client/world/Assembly.h"
#include "engine/device/Device.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL {

void RegisterClient() {
    APPFramework::RegisterFrameworkTypes();
    MetaCore::RegisterCoreTypes();
    APPFramework::InputSDK::RegisterRigTypes();
    APPFramework::InputSDK::RegisterTeleportTypes();
    MetaCore::RegisterPlayerTypes();
    UI::RegisterUiTypes();
    engine::ComponentType::Register<QELBase::Plugin::MainEntry>();
    engine::ComponentType::Register<MetaEntrance::MetaEntrance>();
    engine::ComponentType::Register<MetaEntrance::MetaLogic>();
    engine::ComponentType::Register<MetaEntrance::GesturePanel>();
    engine::ComponentType::Register<MetaEntrance::GestureArea>();
    engine::ComponentType::Register<MetaEntrance::MainProcess>();
    engine::ComponentType::Register<MetaEntrance::HotfixTips>();
    engine::ComponentType::Register<MetaEntrance::HotFixLoading>();
    engine::ComponentType::Register<MetaEntrance::ChooseScene>();
    engine::ComponentType::Register<MetaEntrance::ChooseSceneItem>();
    engine::ComponentType::Register<MetaEntrance::PlayerUI>();
    engine::ComponentType::Register<WelcomeScene::Welcome>();
    engine::ComponentType::Register<VR::Vask::KeyCodeManager>();
    engine::ComponentType::Register<MetaCore::Report>();
    Rtc::RegisterVoiceTypes();
    AIChat::RegisterAIChatTypes();
    LOM::Ivra::RegisterKitTypes();
    LOM::Ivra::RegisterFaceTypes();
    Vask::Internal::UI::RegisterEntryWindows();
    Loading::RegisterLoadingTypes();
    Login::RegisterLoginWindows();
    Notice::RegisterNoticeTypes();
    BeginnerGuide::RegisterGuideTypes();
    SCSceneLoader::RegisterSceneTypes();
    MediaPlayer::RegisterMediaTypes();
    VR::Vask::RegisterFacadeTypes();
    RegisterVenueTypes();

    APPFramework::ServiceManager::AddAssembly(APPFramework::FrameworkServices());
    APPFramework::ServiceManager::AddAssembly(RestApi::BackendServices());
    APPFramework::ServiceManager::AddAssembly(World::WorldServices());
    APPFramework::ServiceManager::AddAssembly(Rtc::VoiceServices());
    APPFramework::ServiceManager::AddAssembly(AIChat::AIChatServices());
    APPFramework::ServiceManager::AddAssembly(MediaPlayer::MediaServices());
    APPFramework::ServiceManager::AddAssembly(Avatar::AvatarServices());
    APPFramework::ServiceManager::AddAssembly(Loading::LoadingServices());
    APPFramework::ServiceManager::AddAssembly(Login::LoginServices());
    APPFramework::ServiceManager::AddAssembly(SCSceneLoader::SceneServices());
    APPFramework::ServiceManager::AddAssembly(MetaEntrance::EntranceServices());

    engine::Device::Get().onNoBrowser = [] { UI::Utils::ShowTips("no_browser"); };
}

}  // namespace Telvo::Zuzi::QEL
