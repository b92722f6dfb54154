#include "client/entrance/checks/LoginErrorWindow.h"

#include "client/core/Lang.h"
#include "client/entrance/login/ILoginService.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::Utility::LoggerUtils;
using engine::JsonData;
using MetaCore::Lang;
using Type = Vask::Internal::UI::Question::Type;

namespace {

constexpr int32_t Blocked = 20057, BlockedForATime = 20073;

/// Details of a failed login, parsed from its JSON text. The constructor throws a JsonError for any other
/// text.
struct Failure {
    explicit Failure(const std::string& text) {
        const JsonData json = JsonData::Parse(text);
        code = json.GetValue("errorCode", code);
        detail = json.GetValue("detailErrorCode", detail);
        message = json.GetValue("message", "登录失败");
        if (message.empty()) return;
        const JsonData server = JsonData::Parse(message);
        serverCode = server.GetValue("error_code", 0);
        if (const JsonData* data = server.GetValue("data")) {
            hint = data->GetValue("hint_message", "");
            banTime = data->GetValue("ban_left_time", int64_t{0});
        }
    }

    int32_t code = 1001, detail = 1003, serverCode = 0;
    std::string message, hint;
    int64_t banTime = 0;
};

}  // namespace

void LoginErrorWindow::Open(const std::string& failure, Action tryAgain) {
    if (OpenBlocked(failure, tryAgain)) return;
    try {
        const Failure read(failure);
        constexpr int32_t LoginInvalid = -5;
        if (read.serverCode == LoginInvalid)
            APPFramework::ServiceManager::Get<QEL::Login::ILoginService>()->Logout();
        Show(engine::Format("登录失败 {0}:{1}:{2}", read.code, read.detail, read.message),
             std::move(tryAgain));
    } catch (const engine::JsonError&) {
        LoggerUtils::LogError("An unexpected error has occurred: " + failure, "LoginTag");
        Show(Lang::Instance().FormatString("login_failed"), std::move(tryAgain));
    }
}

void LoginErrorWindow::OpenClosed(Action tryAgain) { Show("您还没有登录。", std::move(tryAgain)); }

bool LoginErrorWindow::OpenBlocked(const std::string& failure, Action tryAgain) {
    try {
        const Failure read(failure);
        if (read.detail != Blocked && read.detail != BlockedForATime) return false;
        auto& window = m_window.Open(Lang::Instance().FormatString("error_prompt"), read.hint,
                                     Type::NoneChoosen, "", Lang::Instance().FormatString("retry"));
        window.remainTimeTxt->Owner().SetActive(read.detail == BlockedForATime);
        if (read.detail == Blocked) return true;
        window.SetTimer(static_cast<uint64_t>(std::max<int64_t>(read.banTime, 0)));
        window.onConfirmClick() += {&window, [this, tryAgain = std::move(tryAgain)] {
                                        // Copy the action, because Close() destroys the window, to which
                                        // this lambda belongs.
                                        const Action action = tryAgain;
                                        Close();
                                        if (action) action();
                                    }};
        m_ban = APPFramework::Utility::App::Instance()->StartTask(WaitForBanEnd(&window));
        return true;
    } catch (const engine::JsonError&) {
        return false;
    }
}

engine::Task<> LoginErrorWindow::WaitForBanEnd(engine::Ref<Vask::Internal::UI::Question::Window> window) {
    co_await engine::Until([window] { return !window || window->remainTime == 0; });
    if (window) window->confirmBtn->Owner().SetActive(true);
}

void LoginErrorWindow::Show(const std::string& text, Action tryAgain) {
    const auto answer = [tryAgain = std::move(tryAgain)](bool) {
        if (tryAgain) tryAgain();
    };
    m_window.Ask(Lang::Instance().FormatString("error_prompt"), text, "",
                 Lang::Instance().FormatString("retry"), answer);
}

void LoginErrorWindow::Close() {
    m_ban.Stop();
    m_window.Close();
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
