#pragma once

#include <functional>
#include <string>
#include <vector>

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Reports why the user quits during the start. When the report has been sent, but after a second at the
/// latest, calls `onQuit` and quits the application. Doesn't block. `report` contains key, value, key, value
/// and so on.
void ReportAndQuit(const std::vector<std::string>& report, std::function<void()> onQuit = nullptr);

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
