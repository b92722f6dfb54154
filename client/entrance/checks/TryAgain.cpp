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

/// Logs the error, and returns the text that tells the user about it.
std::string LogAndDescribe(const std::exception& error) {
    engine::LogException("Start", error);
    return APPFramework::Utility::FileUtils::IsDiskFull(&error) ? FullDisk::NoStart
                                                                : "启动时遇到问题，请重试。";
}

/// Tells the user about the problem. Returns whether to try again; false if the window can't be opened.
engine::Task<bool> AskAfterFailure(std::string problem) {
    try {
        // Store the task before awaiting it, because of the fault in g++ 12 that engine::Task describes.
        engine::Task<bool> question = Question::Ask(
            "启动失败", problem, Lang::Instance().FormatString("settings_exitApplication"), RetryText());
        const bool triesAgain = co_await std::move(question);
        co_return triesAgain;
    } catch (const std::exception& error) {
        // Write to stderr, because the client switches its log off when it starts.
        std::fprintf(stderr, "The client can't start, and can't open a window that says so: %s\n",
                     error.what());
    }
    co_return false;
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
            problem = LogAndDescribe(error);
        } catch (...) {
            problem = LogAndDescribe(std::runtime_error("unknown error"));
        }

        // Ask the user here, because a coroutine can't wait inside a catch block.
        const bool triesAgain = co_await AskAfterFailure(problem);
        if (triesAgain) continue;

        DeviceInterface::Instance()->ExitApp();
        // Never return, so that the start doesn't continue while the application quits.
        co_await engine::Until([] { return false; });
    }
}

engine::Task<bool> AskForDiskSpace() {
    while (!engine::folders::HasFreeSpace()) {
        engine::Task<bool> question =
            Question::Ask(FullDisk::StartTitle, FullDisk::NothingKept, "继续", RetryText());
        const bool checksAgain = co_await std::move(question);
        // The other button, "继续", means "continue", although the disk is still full.
        if (!checksAgain) co_return true;
    }
    co_return false;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
