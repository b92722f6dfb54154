#include "client/entrance/Assembly.h"

#include "client/entrance/KeyCodeManager.h"
#include "client/entrance/MainEntry.h"
#include "client/entrance/MainProcess.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "client/entrance/TelvoAssetsCreator.h"
#include "client/entrance/checks/HotfixViews.h"
#include "client/entrance/guide/Assembly.h"
#include "client/entrance/hotfix/HotFixManager.h"
#include "client/entrance/loading/Assembly.h"
#include "client/entrance/login/Assembly.h"
#include "client/entrance/notices/NoticeWindow.h"
#include "client/entrance/scenes/Welcome.h"
#include "client/entrance/windows/Assembly.h"
#include "client/framework/ServiceFetcher.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::Core::ServiceFetcher;

class HotFixManagerFetcher : public ServiceFetcher<HotFix::Protocol::IHotFixManager, HotFix::HotFixManager> {
};
class TelvoAssetsCreatorFetcher
    : public ServiceFetcher<APPFramework::Protocol::IAssetsCreator, TelvoAssetsCreator> {};

void RegisterEntranceTypes() {
    using engine::ComponentType;
    ComponentType::Register<QELBase::Plugin::MainEntry>();
    ComponentType::Register<MetaEntrance>();
    ComponentType::Register<MetaLogic>();
    ComponentType::Register<MainProcess>();
    ComponentType::Register<HotfixTips>();
    ComponentType::Register<HotFixLoading>();
    ComponentType::Register<WelcomeScene::Welcome>();
    ComponentType::Register<VR::Vask::KeyCodeManager>();
    Vask::Internal::UI::RegisterEntryWindows();
    Loading::RegisterLoadingTypes();
    Login::RegisterLoginWindows();
    Notice::RegisterNoticeTypes();
    BeginnerGuide::RegisterGuideTypes();
}

APPFramework::Assembly EntranceServices() {
    return APPFramework::Assembly::Of<HotFixManagerFetcher, TelvoAssetsCreatorFetcher>("Telvo.Zuzi.QEL")
        .With(Loading::LoadingServices())
        .With(Login::LoginServices());
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
