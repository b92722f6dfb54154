#include "client/entrance/MainProcess.h"

#include "client/backend/IRestApiManager.h"
#include "client/core/GlobalData.h"
#include "client/entrance/Login.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

constexpr double AnswerLimit = 15, Pause = 2;

engine::Task SignIn() {
    // Shared, since an answer may come after this has given up.
    const auto answered = std::make_shared<bool>(false);
    RestApi::Protocol::RestApiManager::LoginTelvoTessera(
        "",
        [answered](const std::string& accountId, const std::string& token) {
            if (std::exchange(*answered, true)) return;
            MetaCore::GlobalData::Instance().isAnonymousLogin = true;
            Login::OnLoginSucceed(accountId, token);
        },
        [answered](int64_t responseCode, int32_t code, const std::string&) {
            if (std::exchange(*answered, true)) return;
            engine::LogError("No sign-in: status {0}, code {1}", responseCode, code);
        },
        true);
    const auto done = [answered] { return *answered; };
    co_await engine::Until(done, AnswerLimit);
    *answered = true;
}

engine::Task StartOnce() {
    co_await MetaEntrance::Instance()->QelComponentsSDKInit();
    co_await SignIn();
}

}  // namespace

engine::Task MainProcess() {
    const auto signedIn = [] { return MetaCore::GlobalData::Instance().accountInfo->isLogin; };
    while (true) {
        try {
            co_await StartOnce();
        } catch (const std::exception& error) {
            engine::LogException("Start", error);
        }
        if (signedIn()) break;
        co_await engine::Seconds(Pause);
    }
    MetaLogic::Instance->StepFinished = true;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
