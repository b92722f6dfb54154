#include "client/entrance/MetaLogic.h"

#include <map>

#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/entrance/KeyCodeManager.h"
#include "client/entrance/Login.h"
#include "client/entrance/MainEntry.h"
#include "client/entrance/ScenePreload.h"
#include "client/entrance/checks/CheckHotfixUpdate.h"
#include "client/entrance/login/tessera/LoginService.h"
#include "client/facade/ClientManager.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/assets/Content.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using MetaCore::Message::Type;

void MetaLogic::OnCreated() {
    Instance = this;
    m_deployment = Deployment::Read();
}

const std::string& MetaLogic::PageAddress(std::string_view path) {
    static std::map<std::string, std::string, std::less<>> pages;
    const auto known = pages.find(path);
    if (known != pages.end()) return known->second;
    return pages.emplace(path, Deployment::Read().webHost + std::string(path)).first->second;
}

engine::Task<> MetaLogic::WaitStepFinished() {
    co_await engine::Until([this] { return StepFinished; });
}

engine::Task<> MetaLogic::OnComponentsInit(std::function<void()> InitClient) {
    VR::DebugWrapper::identified = "[Vask]";
    VR::Vask::KeyCodeManager::Instance()->Init();
    VR::Vask::ClientManager::InitCompatibility();
    if (InitClient) InitClient();
    co_await engine::NextFrame();
}

void MetaLogic::OnInitQELBase(QELBase::Plugin::MainEntry& _qelb) {
    _qelb.log = "0";
    _qelb.logLevel = "-1";
    // Add a word by which the server recognises headsets. Other clients then show this user's hands.
    if (APPFramework::Utility::App::IsVR()) _qelb.deviceName = _qelb.deviceName.value_or("") + " (headset)";
}

engine::Task<> MetaLogic::OnInitQELBaseError() {
    constexpr int Reported = 3;
    co_await HotfixUpdateErrorWindow::Create(Reported);
}

engine::Task<> MetaLogic::OnInitClient() {
    for (const auto& [scene, mode] : {std::pair("Welcome", engine::SceneMode::Single),
                                      std::pair("Initialize", engine::SceneMode::Additive)}) {
        StepFinished = false;
        const auto load = engine::LoadScene(scene, mode);
        co_await load;
        if (load->Status() == engine::LoadStatus::Failed) throw std::runtime_error(load->Error());
        if (mode == engine::SceneMode::Single) StartTask(ScenePreload::Begin());
        co_await WaitStepFinished();
    }
}

engine::Task<> MetaLogic::OnSDKInit() {
    QEL::Login::Tessera::LoginService::Init();
    VR::Vask::ClientManager::InitCompatibilitySdk(Owner());
    co_await engine::NextFrame();
}

void MetaLogic::OnComponentsUnInit() { QEL::Login::Tessera::LoginService::UnInit(); }

void MetaLogic::OnAddListener() { VR::Vask::ClientManager::AddCompatibilityListener(); }

void MetaLogic::OnRemoveListener() { VR::Vask::ClientManager::RemoveCompatibilityListener(); }

void MetaLogic::OnCreatePlayer() {
    VR::Vask::ClientManager::InitCompatibilityGlobalDataMe();
    // Read the id before posting the message, since its handlers may replace the player.
    const uint64_t user = MetaCore::GlobalData::Instance().Me->playerInfo->UserId.value_or(0);
    engine::MessageBus::Get().Post("GlobalDataMeCreated");
    PostFlutterUserID(user);
}

void MetaLogic::OnRefreshPlayer() {
    VR::Vask::ClientManager::InitCompatibilityGlobalDataMe();
    engine::MessageBus::Get().Post("GlobalDataMeCreated");
}

void MetaLogic::OnLoginStatusChanged() { Login::OnLoginStatusChanged(); }

void MetaLogic::PostFlutterUserID(uint64_t userId) {
    engine::LogInfo("PostFlutter UserID:{0}", userId);
    engine::JsonData message;
    message["mtd"] = "onUserId";
    message["args"]["userId"] = engine::ToText(userId);
    engine::MessageBus::Get().Post(Type::PostMsgToFlutter, message.Write());
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
