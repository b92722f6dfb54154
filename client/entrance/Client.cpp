#include "client/entrance/Client.h"

#include "client/backend/Assembly.h"
#include "client/backend/Report.h"
#include "client/core/Assembly.h"
#include "client/entrance/GesturePanel.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "client/entrance/windows/Assembly.h"
#include "client/framework/Assembly.h"
#include "client/framework/ServiceFetcher.h"
#include "client/framework/update/Assets.h"
#include "client/player/Assembly.h"
#include "client/player/rig/Assembly.h"
#include "client/ui/Assembly.h"
#include "client/voice/Assembly.h"
#include "client/world/Assembly.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL {

namespace {

/// The client's own content is never updated: nobody says yet where from.
class AssetsCreatorFetcher : public APPFramework::Core::ServiceFetcher<APPFramework::Protocol::IAssetsCreator,
                                                                       APPFramework::Impl::AssetsCreator> {};

}  // namespace

void RegisterClient() {
    APPFramework::RegisterFrameworkTypes();
    MetaCore::RegisterCoreTypes();
    APPFramework::InputSDK::RegisterRigTypes();
    MetaCore::RegisterPlayerTypes();
    UI::RegisterUiTypes();
    engine::ComponentType::Register<MetaEntrance::MetaEntrance>();
    engine::ComponentType::Register<MetaEntrance::MetaLogic>();
    engine::ComponentType::Register<MetaEntrance::GesturePanel>();
    engine::ComponentType::Register<MetaCore::Report>();
    Vask::Internal::UI::RegisterEntryWindows();

    APPFramework::ServiceManager::AddAssembly(APPFramework::FrameworkServices());
    APPFramework::ServiceManager::AddAssembly(RestApi::BackendServices());
    APPFramework::ServiceManager::AddAssembly(World::WorldServices());
    APPFramework::ServiceManager::AddAssembly(Rtc::VoiceServices());
    APPFramework::ServiceManager::AddAssembly(
        APPFramework::Assembly::Of<AssetsCreatorFetcher>("Telvo.Zuzi.QEL"));
}

}  // namespace Telvo::Zuzi::QEL
