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

namespace {

/// Loads and opens a scene of the start. Throws an exception if that fails.
engine::Task<> OpenScene(const char* name, engine::SceneMode mode) {
    const auto load = engine::LoadScene(name, mode);
    co_await load;
    if (load->Status() == engine::LoadStatus::Failed) throw std::runtime_error(load->Error());
}

}  // namespace

void MetaLogic::OnCreated() {
    Instance = this;
    m_deployment = Deployment::Read();
}

/// Returns the address of a page on our web server. `path`: the part after the host name.
const std::string& MetaLogic::PageAddress(std::string_view path) {
    // Keep the addresses, because callers get references to them.
    static std::map<std::string, std::string, std::less<>> pages;
    const auto known = pages.find(path);
    if (known != pages.end()) return known->second;

    const std::string address = Deployment::Read().webHost + std::string(path);
    return pages.emplace(path, address).first->second;
}

engine::Task<> MetaLogic::WaitStepFinished() {
    co_await engine::Until([this] { return StepFinished; });
}

/// Prepares the back key and what scripts need, then calls `startClient` to continue the start.
engine::Task<> MetaLogic::OnComponentsInit(std::function<void()> startClient) {
    // Log lines of the DebugWrapper begin with this text.
    VR::DebugWrapper::identified = "[Vask]";
    // Create the component that handles the back key.
    VR::Vask::KeyCodeManager::Instance()->Init();
    // Prepare what scripts need.
    VR::Vask::ClientManager::InitCompatibility();
    if (startClient) startClient();
    co_await engine::NextFrame();
}

/// Changes the settings of the native core before it starts.
void MetaLogic::OnInitQELBase(QELBase::Plugin::MainEntry& core) {
    // Switch the native core's own log off.
    core.log = "0";
    core.logLevel = "-1";
    // Add a word by which the server recognises headsets. Other clients then show this user's hands.
    if (APPFramework::Utility::App::IsVR()) core.deviceName = core.deviceName.value_or("") + " (headset)";
}

/// Tells the user that the native core can't be started. Ends when the user wants to try again.
engine::Task<> MetaLogic::OnInitQELBaseError() {
    // Only the report that is sent when the user quits contains this number.
    constexpr int ReportedRetries = 3;
    co_await HotfixUpdateErrorWindow::Create(ReportedRetries);
}

/// Runs the two scenes of the start. Ends when both have done their work.
engine::Task<> MetaLogic::OnInitClient() {
    // The component of each scene, Welcome or MainProcess, sets `StepFinished` when its work is done.
    StepFinished = false;
    co_await OpenScene("Welcome", engine::SceneMode::Single);
    // Preload the next screens while the welcome scene is shown.
    StartTask(ScenePreload::Begin());
    co_await WaitStepFinished();

    StepFinished = false;
    co_await OpenScene("Initialize", engine::SceneMode::Additive);
    co_await WaitStepFinished();
}

engine::Task<> MetaLogic::OnSDKInit() {
    QEL::Login::Tessera::LoginService::Init();
    VR::Vask::ClientManager::InitCompatibilitySdk(Owner());
    co_await engine::NextFrame();
}

void MetaLogic::OnComponentsUnInit() { QEL::Login::Tessera::LoginService::UnInit(); }

void MetaLogic::OnAddListener() { VR::Vask::ClientManager::AddCompatibilityListener(); }

void MetaLogic::OnRemoveListener() { VR::Vask::ClientManager::RemoveCompatibilityListener(); }

/// Called when the user's own player has been created.
void MetaLogic::OnCreatePlayer() {
    // Let scripts know the new player.
    VR::Vask::ClientManager::InitCompatibilityGlobalDataMe();
    // Read the id before posting the message, since its handlers may replace the player.
    const uint64_t userId = MetaCore::GlobalData::Instance().Me->playerInfo->UserId.value_or(0);
    engine::MessageBus::Get().Post("GlobalDataMeCreated");
    PostFlutterUserID(userId);
}

/// Does the same as OnCreatePlayer(), but doesn't send the user's id again: it's still the same user.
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
