#include "client/entrance/Login.h"

#include <cstdio>
#include <utility>

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/backend/RestRecords.h"
#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/login/tessera/LoginService.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonMapping.h"
#include "engine/scene/AwaitableCallback.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using MetaCore::GlobalData;
using MetaCore::NetworkErrorCode;
using MetaCore::NetworkManager;
using RestApi::Protocol::DevelopResponse;
using Events = MetaCore::Message::CoreEventType;

namespace {

/// Task of the request that checks whether the account still needs an invitation.
engine::TaskHandle s_invitationCheck;

/// Returns whether this client is for developers, who work in a sandbox with its own servers.
bool IsSandbox() {
    using namespace QEL::Environment::Protocol;
    return APPFramework::ServiceManager::Get<IEnvironmentManager>()->Version() == RunVersion::DEVELOP;
}

}  // namespace

// ---- Sign-in and sign-out

void Login::OnLoginSucceed(const std::string& accountID, const std::string& token) {
    engine::LogInfo("OnLoginSucceed========= start login LoginGameServer");
    GlobalData& data = GlobalData::Instance();
    data.accountInfo->isLogin = true;
    data.vr_account_id = accountID;
    data.vr_token = token;
    OnLoginStatusChanged();
}

void Login::OnLoginFail(int32_t resultCode, const std::string& resultMsg) {
    GlobalData::Instance().SetIsLogin(false);
    engine::LogError("[Vask] OnLoginFail");
    errorTips = "泰沃账号登录失败";
    errorTipsReal =
        "Telvo Tessera Login Error.resultCode:" + engine::ToText(resultCode) + " resultMsg:" + resultMsg;
    GlobalData::SendCoreEvent(Events::LoginFailed, errorTips);
}

void Login::OnLogout() {
    s_invitationCheck.Stop();
    GlobalData::Instance().SetIsLogin(false);
    NetworkManager::ClearPossessions();
    RestApi::Protocol::RestApiManager::SetAccountId("");
    RestApi::Protocol::RestApiManager::SetToken("");
    if (const auto& logic = NetworkManager::Instance()->metaLogic)
        RestApi::Protocol::RestApiManager::SetTenantId(logic->AppTenantId());
    GlobalData::SendCoreEvent(Events::Logout, "");
    OnLoginStatusChanged();
    engine::CatchAndLog("Logout", [] {
        NetworkManager::Instance()->Logout([](NetworkErrorCode, const auto&) {
            // If the user has signed in again in the meantime, keep the new connection. Otherwise disconnect,
            // even after an error: if the logout hasn't reached the server, the next connection would
            // continue the old session.
            if (GlobalData::Instance().accountInfo->isLogin) return;
            engine::CatchAndLog("Logout disconnect", [] { NetworkManager::Instance()->Disconnect(true); });
        });
    });
}

void Login::OnLoginStatusChanged() {
    engine::MessageBus::Get().Post(MetaCore::Message::Type::PostMsgToFlutter,
                                   R"({"mtd":"onLoginStatusChanged"})");
}

// ---- Login to the world server

void Login::CheckLoginGameServer() {
    if (IsSandbox())
        LoginGameServer();
    else
        CheckInviteCode();
}

void Login::CheckInviteCode() {
    using namespace RestApi::Protocol;
    engine::LogInfo("[Vask] CheckInviteCode");
    const auto onAnswer = [](int64_t, const engine::HttpHeaders&, const std::string& body) {
        engine::LogInfo("[Vask] CheckInviteCode Response message:{0}", body);
        BasicHttpResponse response;
        // If the response can't be parsed, log in anyway: the world server itself decides who may enter.
        engine::CatchAndLog("CheckInviteCode", [&] {
            response = engine::FromJson<BasicHttpResponse>(engine::JsonData::Parse(body));
        });
        if (response.code == 0) return LoginGameServer();
        GlobalData::SendCoreEvent(Events::ShowInviteCodeWindow, response.message);
    };
    constexpr int Seconds = 15;
    s_invitationCheck.Stop();
    s_invitationCheck = APPFramework::Utility::App::Instance()->StartTask(RestApiManager::_http(
        HttpProtocol::INVITE_CODE_STATUS(), "GET", "", {}, onAnswer,
        [](int64_t, const std::string&) { LoginGameServer(); }, Seconds, true));
}

void Login::LoginGameServer() {
    constexpr int32_t ReconnectSeconds = 30;
    MetaEntrance::SetReconnectTimeout(ReconnectSeconds);
    if (IsSandbox())
        MetaEntrance::Instance()->LoginDevelop(ChooseDevelopServer);
    else
        MetaEntrance::Login(false);
}

void Login::ChooseDevelopServer(const DevelopResponse& response) {
    if (response.code != 0 || !response.data) return;
    if (!response.data->list.empty()) {
        // Let the user choose a server from the list.
        GlobalData::SendCoreEvent(
            Events::ShowDevelopCompanyChooseWindow,
            std::make_shared<std::vector<RestApi::Protocol::DevelopInfo>>(response.data->list));
        return;
    }
    const auto server = std::make_shared<MetaCore::Message::Args2>();
    server->arg1 = response.data->ip;
    server->arg2 = response.data->port;
    engine::MessageBus::Get().Post(MetaCore::Message::Type::DevelopCompanyChoosed, server);
}

void Account::Init() { QEL::Login::Tessera::LoginService::Init(); }
void Account::UnInit() { QEL::Login::Tessera::LoginService::UnInit(); }

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
