#include "client/backend/Report.h"

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MetaCore {

void Report::ReportEnterWorld(const std::vector<std::string>& args) {
    if (args.empty() || args.size() % 2 != 0) return;
    std::string pairs;
    for (size_t i = 0; i < args.size(); i += 2) pairs += " " + args[i] + "=" + args[i + 1];
    engine::LogInfo("Start step:{0}", pairs);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
