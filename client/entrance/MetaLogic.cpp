#include "client/entrance/MetaLogic.h"

#include "client/core/GlobalData.h"
#include "client/core/MainEntry.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/entrance/Login.h"
#include "client/entrance/MainProcess.h"
#include "client/entrance/login/tessera/LoginService.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using MetaCore::Message::Type;

void MetaLogic::OnCreated() {
    Instance = this;
    m_deployment = Deployment::Read();
}

const std::string& MetaLogic::USERAGREEMENT() {
    static const std::string page = Deployment::Read().webHost + "/xr/#/ostrel/s/agreement";
    return page;
}

const std::string& MetaLogic::PRIVACYGREEMENT() {
    static const std::string page = Deployment::Read().webHost + "/xr/#/ostrel/s/privacy";
    return page;
}

engine::Task<> MetaLogic::WaitStepFinished() {
    co_await engine::Until([this] { return StepFinished; });
}

engine::Task<> MetaLogic::OnComponentsInit(std::function<void()> InitClient) {
    VR::DebugWrapper::identified = "[Vask]";
    if (InitClient) InitClient();
    co_await engine::NextFrame();
}

void MetaLogic::OnInitQELBase(QELBase::Plugin::MainEntry& _qelb) {
    _qelb.log = "0";
    _qelb.logLevel = "-1";
}

engine::Task<> MetaLogic::OnInitQELBaseError() {
    engine::LogError("The native core didn't start; trying again");
    co_await engine::NextFrame();
}

engine::Task<> MetaLogic::OnInitClient() {
    StepFinished = false;
    StartTask(MainProcess());
    co_await WaitStepFinished();
}

engine::Task<> MetaLogic::OnSDKInit() {
    QEL::Login::Tessera::LoginService::Init();
    co_await engine::NextFrame();
}

void MetaLogic::OnComponentsUnInit() { QEL::Login::Tessera::LoginService::UnInit(); }

void MetaLogic::OnCreatePlayer() {
    engine::MessageBus::Get().Post("GlobalDataMeCreated");
    PostFlutterUserID(MetaCore::GlobalData::Instance().Me->playerInfo->UserId.value_or(0));
}

void MetaLogic::OnRefreshPlayer() { engine::MessageBus::Get().Post("GlobalDataMeCreated"); }

void MetaLogic::OnLoginStatusChanged() { Login::OnLoginStatusChanged(); }

void MetaLogic::PostFlutterUserID(uint64_t userId) {
    engine::LogInfo("PostFlutter UserID:{0}", userId);
    engine::JsonData message;
    message["mtd"] = "onUserId";
    message["args"]["userId"] = engine::ToText(userId);
    engine::MessageBus::Get().Post(Type::PostMsgToFlutter, message.Write());
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
