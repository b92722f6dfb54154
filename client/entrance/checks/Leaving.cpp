#include "client/entrance/checks/Leaving.h"

#include "client/core/analytics/Report.h"
#include "client/framework/App.h"
#include "client/framework/device/DeviceInterface.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

engine::Task<> Leave(std::function<void()> quit) {
    co_await MetaCore::Report::Sent();
    if (quit) quit();
    APPFramework::Native::DeviceInterface::Instance()->ExitApp();
}

}  // namespace

void ReportAndLeave(const std::vector<std::string>& report, std::function<void()> quit) {
    MetaCore::Report::ReportEnterWorld(report);
    APPFramework::Utility::App::Instance()->StartTask(Leave(std::move(quit)));
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
