#include "client/entrance/checks/TryAgain.h"

#include <cstdio>

#include "client/core/Lang.h"
#include "client/entrance/windows/FullDisk.h"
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

std::string RetryText() { return Lang::Instance().FormatString("retry"); }

std::string ErrorText(const std::exception& error) {
    engine::LogException("Start", error);
    return APPFramework::Utility::FileUtils::IsDiskFull(&error) ? FullDisk::NoStart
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
            problem = ErrorText(error);
        } catch (...) {
            problem = ErrorText(std::runtime_error("unknown error"));
        }
        bool again = false;
        try {
            engine::Task<bool> question = Question::Ask(
                "启动失败", problem, Lang::Instance().FormatString("settings_exitApplication"), RetryText());
            again = co_await std::move(question);
        } catch (const std::exception& error) {
            // Write to stderr, because the client switches its log off when it starts.
            std::fprintf(stderr, "The client can't start, and can't open a window that says so: %s\n",
                         error.what());
        }
        if (again) continue;
        DeviceInterface::Instance()->ExitApp();
        co_await engine::Until([] { return false; });
    }
}

engine::Task<bool> AskForDiskSpace() {
    while (!engine::folders::HasFreeSpace()) {
        engine::Task<bool> question =
            Question::Ask(FullDisk::StartTitle, FullDisk::NothingKept, "继续", RetryText());
        const bool again = co_await std::move(question);
        if (!again) co_return true;
    }
    co_return false;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
