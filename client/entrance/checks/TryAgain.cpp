#include "client/entrance/checks/TryAgain.h"

#include <cstdio>
#include <optional>

#include "client/core/Lang.h"
#include "client/entrance/windows/Question.h"
#include "client/framework/FileUtils.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/base/Log.h"
#include "engine/device/Folders.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::Native::DeviceInterface;
using MetaCore::Lang;
using Vask::Internal::UI::Question;

namespace {

constexpr const char *NoRoom = "存储空间不足", *Retry = "retry";

/// Answers whether the user confirms.
engine::Task<bool> Ask(std::string title, std::string text, std::string cancel) {
    Question question;
    std::optional<bool> answer;
    Question::Window& window =
        question.Open(title, text, Question::Type::TwoChoosen, cancel, Lang::Instance().FormatString(Retry));
    window.onConfirmClick() += {&window, [&answer] { answer = true; }};
    window.onCancelClick() += {&window, [&answer] { answer = false; }};
    // Somebody else may close all windows.
    co_await engine::Until([&] { return answer || !question; });
    co_return answer.value_or(true);
}

std::string TextFor(const std::exception& error) {
    engine::LogException("Start", error);
    return APPFramework::Utility::FileUtils::IsDiskFull(&error) ? "存储空间不足，请释放空间后重试。"
                                                                : "启动时遇到问题，请重试。";
}

}  // namespace

engine::Task<> TryUntilDone(std::function<engine::Task<>()> step) {
    while (true) {
        std::string problem;
        try {
            engine::Task<> attempt = step();
            co_await std::move(attempt);
            co_return;
        } catch (const std::exception& error) {
            problem = TextFor(error);
        } catch (...) {
            problem = TextFor(std::runtime_error("unknown error"));
        }
        bool again = false;
        try {
            engine::Task<bool> question =
                Ask("启动失败", problem, Lang::Instance().FormatString("settings_exitApplication"));
            again = co_await std::move(question);
        } catch (const std::exception& error) {
            // The log is off by now.
            std::fprintf(stderr, "The start has failed, and no window can tell it: %s\n", error.what());
        }
        if (again) continue;
        DeviceInterface::Instance()->ExitApp();
        co_await engine::Until([] { return false; });
    }
}

engine::Task<bool> AskForRoom() {
    while (!engine::folders::HaveRoom()) {
        engine::Task<bool> question = Ask(
            NoRoom, "部分内容可能无法显示，您的设置和登录状态也可能无法保存。请释放空间后重试，或直接继续。",
            "继续");
        if (!co_await std::move(question)) co_return true;
    }
    co_return false;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
