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

/// Details of a failed login.
struct LoginErrorWindow::Failure {
    /// Values of `detail` for a banned account.
    static constexpr int32_t BannedForever = 20057, BannedForATime = 20073;

    /// Returns null if `text` isn't the JSON text of a failed login.
    static std::optional<Failure> Read(const std::string& text) {
        try {
            return Failure(text);
        } catch (const engine::JsonError&) {
            return std::nullopt;
        }
    }
    bool IsBan() const { return detail == BannedForever || detail == BannedForATime; }

    /// `code` and `detail`: error codes of the failure. `serverCode`: error code in the server's response.
    int32_t code = 1001, detail = 1003, serverCode = 0;
    std::string message;
    /// Text for the user about a ban.
    std::string hint;
    /// Seconds until a ban ends.
    int64_t banTime = 0;

private:
    /// Throws a JsonError if `text` or the message in it isn't JSON.
    explicit Failure(const std::string& text) {
        const JsonData json = JsonData::Parse(text);
        code = json.GetValue("errorCode", code);
        detail = json.GetValue("detailErrorCode", detail);
        message = json.GetValue("message", "登录失败");
        if (message.empty()) return;

        // The message is the server's response, which is JSON, too. The default text above isn't, so Parse()
        // throws, and the window shows a general text.
        const JsonData response = JsonData::Parse(message);
        serverCode = response.GetValue("error_code", 0);
        if (const JsonData* data = response.GetValue("data")) {
            hint = data->GetValue("hint_message", "");
            banTime = data->GetValue("ban_left_time", int64_t{0});
        }
    }
};

void LoginErrorWindow::Open(const std::string& failure, Action tryAgain) {
    const std::optional<Failure> details = Failure::Read(failure);
    if (!details) {
        LoggerUtils::LogError("An unexpected error has occurred: " + failure, "LoginTag");
        Show(Lang::Instance().FormatString("login_failed"), std::move(tryAgain));
        return;
    }
    if (details->IsBan()) {
        ShowBan(*details, std::move(tryAgain));
        return;
    }

    // The server no longer accepts the account's sign-in, so the user has to sign in anew.
    constexpr int32_t LoginInvalid = -5;
    if (details->serverCode == LoginInvalid)
        APPFramework::ServiceManager::Get<QEL::Login::ILoginService>()->Logout();
    Show(engine::Format("登录失败 {0}:{1}:{2}", details->code, details->detail, details->message),
         std::move(tryAgain));
}

void LoginErrorWindow::ShowNotSignedIn(Action tryAgain) { Show("您还没有登录。", std::move(tryAgain)); }

bool LoginErrorWindow::ShowIfBanned(const std::string& failure, Action tryAgain) {
    const std::optional<Failure> details = Failure::Read(failure);
    if (!details || !details->IsBan()) return false;
    ShowBan(*details, std::move(tryAgain));
    return true;
}

/// Tells the user that the account is banned. If the ban ends some day, the user can try again after that.
void LoginErrorWindow::ShowBan(const Failure& ban, Action tryAgain) {
    const bool isForever = ban.detail == Failure::BannedForever;
    auto& window = m_window.Open(Lang::Instance().FormatString("error_prompt"), ban.hint, Type::NoneChoosen,
                                 "", Lang::Instance().FormatString("retry"));
    window.remainTimeTxt->Owner().SetActive(!isForever);
    if (isForever) return;

    // Show the time until the ban ends, and then the button with which the user can try again.
    window.SetTimer(static_cast<uint64_t>(std::max<int64_t>(ban.banTime, 0)));
    const auto onConfirm = [this, tryAgain = std::move(tryAgain)] {
        // Copy the action, because Close() destroys the window, to which this lambda belongs.
        const Action action = tryAgain;
        Close();
        if (action) action();
    };
    window.onConfirmClick() += {&window, onConfirm};
    m_banEndTask = APPFramework::Utility::App::Instance()->StartTask(WaitForBanEnd(&window));
}

/// Shows the confirm button when the window's timer has reached 0.
engine::Task<> LoginErrorWindow::WaitForBanEnd(engine::Ref<Vask::Internal::UI::Question::Window> window) {
    co_await engine::Until([window] { return !window || window->remainTime == 0; });
    if (window) window->confirmBtn->Owner().SetActive(true);
}

/// Opens the window with `text` and a button to try again.
void LoginErrorWindow::Show(const std::string& text, Action tryAgain) {
    // The window has only one button, so the answer is always the same.
    const auto onAnswer = [tryAgain = std::move(tryAgain)](bool) {
        if (tryAgain) tryAgain();
    };
    m_window.Ask(Lang::Instance().FormatString("error_prompt"), text, /*cancel=*/"",
                 Lang::Instance().FormatString("retry"), onAnswer);
}

void LoginErrorWindow::Close() {
    m_banEndTask.Stop();
    m_window.Close();
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
