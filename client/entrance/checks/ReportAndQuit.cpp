#include "client/entrance/checks/ReportAndQuit.h"

#include "client/core/analytics/Report.h"
#include "client/framework/App.h"
#include "client/framework/device/DeviceInterface.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

/// Waits until the report has been sent, but at most one second. Then calls `onQuit` and quits the
/// application.
engine::Task<> QuitAfterReport(std::function<void()> onQuit) {
    co_await MetaCore::Report::WaitUntilSent();
    if (onQuit) onQuit();
    APPFramework::Native::DeviceInterface::Instance()->ExitApp();
}

}  // namespace

void ReportAndQuit(const std::vector<std::string>& report, std::function<void()> onQuit) {
    MetaCore::Report::ReportEnterWorld(report);
    APPFramework::Utility::App::Instance()->StartTask(QuitAfterReport(std::move(onQuit)));
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
