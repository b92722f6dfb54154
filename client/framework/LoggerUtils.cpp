#include "client/framework/LoggerUtils.h"

#include <ctime>

#include "engine/scene/Clock.h"

namespace Telvo::APPFramework::Utility {

void LoggerUtils::FormatLog(engine::Severity type, std::string_view msg, std::string_view tag, Colour color) {
    engine::Logger& logger = engine::Logger::Shared();
    const bool isSupported =
        type == engine::Severity::Error || type == engine::Severity::Warning || type == engine::Severity::Log;
    if (!isSupported || !logger.Passes(type)) return;

    // Don't use the application's own clock: other threads may log while the application is being destroyed.
    const auto milliseconds = std::time(nullptr) * 1000;
    const std::tm now = engine::Clock::LocalTime(milliseconds);
    char time[16];
    std::strftime(time, sizeof time, "[%H:%M:%S]", &now);

    if (tag.empty()) {
        logger.Write(type, time, msg);
    } else {
        const std::string timeAndTag =
            engine::Format("{0} <b><color={1}>[{2}]</color></b>", time, engine::EnumName(color), tag);
        logger.Write(type, timeAndTag, msg);
    }
}

}  // namespace Telvo::APPFramework::Utility
