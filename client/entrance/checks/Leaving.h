#pragma once

#include <functional>
#include <string>
#include <vector>

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Reports why the user leaves the start, and quits once the report is on its way, a second later at most.
/// `quit` is called before that.
void ReportAndLeave(const std::vector<std::string>& report, std::function<void()> quit = nullptr);

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
