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

/// Signs the account out, and then logs out of the world server.
void Login::OnLogout() {
    // The response to the invitation check could still log the user in to the world server.
    s_invitationCheck.Stop();

    // Forget the account and its possessions, and return to the application's own tenant.
    GlobalData::Instance().SetIsLogin(false);
    NetworkManager::ClearPossessions();
    RestApi::Protocol::RestApiManager::SetAccountId("");
    RestApi::Protocol::RestApiManager::SetToken("");
    if (const auto& logic = NetworkManager::Instance()->metaLogic)
        RestApi::Protocol::RestApiManager::SetTenantId(logic->AppTenantId());

    GlobalData::SendCoreEvent(Events::Logout, "");
    OnLoginStatusChanged();

    // Log out of the world server.
    const auto onLoggedOut = [](NetworkErrorCode, const auto&) {
        // If the user has signed in again in the meantime, keep the new connection. Otherwise disconnect,
        // even if the logout has failed: without that, the next login would continue the old session.
        const bool isSignedInAgain = GlobalData::Instance().accountInfo->isLogin;
        if (isSignedInAgain) return;
        constexpr bool WithoutEvent = true;  // don't raise NetworkEvent::Disconnect
        engine::CatchAndLog("Logout disconnect",
                            [] { NetworkManager::Instance()->Disconnect(WithoutEvent); });
    };
    engine::CatchAndLog("Logout", [&] { NetworkManager::Instance()->Logout(onLoggedOut); });
}

void Login::OnLoginStatusChanged() {
    engine::MessageBus::Get().Post(MetaCore::Message::Type::PostMsgToFlutter,
                                   R"({"mtd":"onLoginStatusChanged"})");
}

// ---- Login to the world server

void Login::CheckLoginGameServer() {
    // The developers' sandbox needs no invitation. Elsewhere, CheckInviteCode() asks the back end first, and
    // logs in if the account needs none.
    if (IsSandbox())
        LoginGameServer();
    else
        CheckInviteCode();
}

void Login::CheckInviteCode() {
    using namespace RestApi::Protocol;
    engine::LogInfo("[Vask] CheckInviteCode");

    const auto onResponse = [](int64_t, const engine::HttpHeaders&, const std::string& body) {
        engine::LogInfo("[Vask] CheckInviteCode Response message:{0}", body);
        BasicHttpResponse response;
        // If the response can't be parsed, `code` stays 0, so log in anyway: the world server itself decides
        // who may enter.
        engine::CatchAndLog("CheckInviteCode", [&] {
            response = engine::FromJson<BasicHttpResponse>(engine::JsonData::Parse(body));
        });

        const bool needsInvitation = response.code != 0;
        if (needsInvitation)
            GlobalData::SendCoreEvent(Events::ShowInviteCodeWindow, response.message);
        else
            LoginGameServer();
    };
    // If the request fails, log in anyway, as after a response that can't be parsed.
    const auto onFailure = [](int64_t, const std::string&) { LoginGameServer(); };

    constexpr int TimeoutSeconds = 15;
    constexpr bool WithAccount = true;
    s_invitationCheck.Stop();
    s_invitationCheck = APPFramework::Utility::App::Instance()->StartTask(
        RestApiManager::_http(HttpProtocol::INVITE_CODE_STATUS(), "GET", /*param=*/"", /*reqHeaders=*/{},
                              onResponse, onFailure, TimeoutSeconds, WithAccount));
}

void Login::LoginGameServer() {
    constexpr int32_t ReconnectTimeoutSeconds = 30;
    MetaEntrance::SetReconnectTimeout(ReconnectTimeoutSeconds);
    if (IsSandbox())
        MetaEntrance::Instance()->LoginDevelop(ChooseDevelopServer);
    else
        MetaEntrance::Login(/*isDebug=*/false);
}

/// Lets the user choose one of the world servers in the developers' sandbox.
void Login::ChooseDevelopServer(const DevelopResponse& response) {
    if (response.code != 0 || !response.data) return;

    const bool hasChoice = !response.data->list.empty();
    if (hasChoice) {
        GlobalData::SendCoreEvent(
            Events::ShowDevelopCompanyChooseWindow,
            std::make_shared<std::vector<RestApi::Protocol::DevelopInfo>>(response.data->list));
        return;
    }

    // Without a list, the response has the address of a single server. Post it as if the user had chosen it.
    const auto server = std::make_shared<MetaCore::Message::Args2>();
    server->arg1 = response.data->ip;
    server->arg2 = response.data->port;
    engine::MessageBus::Get().Post(MetaCore::Message::Type::DevelopCompanyChoosed, server);
}

void Account::Init() { QEL::Login::Tessera::LoginService::Init(); }
void Account::UnInit() { QEL::Login::Tessera::LoginService::UnInit(); }

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
