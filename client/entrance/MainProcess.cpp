#include "client/entrance/MainProcess.h"

#include "client/core/GlobalData.h"
#include "client/entrance/Login.h"
#include "client/entrance/MetaEntrance.h"
#include "client/entrance/MetaLogic.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

constexpr double Pause = 2;

engine::Task<> StartOnce() {
    co_await MetaEntrance::Instance()->QelComponentsSDKInit();
    co_await Login::SignIn();
}

}  // namespace

engine::Task<> MainProcess() {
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
