#pragma once

#include <string>
#include <string_view>

#include "engine/base/Describe.h"
#include "engine/base/Log.h"

namespace Telvo::APPFramework::Utility {

/// The client's log lines: local time, an optional coloured tag, the message. Nothing is written while the
/// shared logger is off, as it is after start-up.
class LoggerUtils {
public:
    /// Colours by the names that log viewers know.
    enum Colour { white, black, teal, cyan, lightblue, purple, orange, olive, brown, maroon, red, yellow };

    static void SetLogEnabled(bool isEnable) { engine::Logger::Shared().SetEnabled(isEnable); }
    static void SetFilterLogType(engine::Severity type) { engine::Logger::Shared().SetFilter(type); }

    static void Log(std::string_view msg, std::string_view tag = "", Colour color = white) {
        FormatLog(engine::Severity::Log, msg, tag, color);
    }
    static void LogWarning(std::string_view msg, std::string_view tag = "", Colour color = white) {
        FormatLog(engine::Severity::Warning, msg, tag, color);
    }
    static void LogError(std::string_view msg, std::string_view tag = "", Colour color = white) {
        FormatLog(engine::Severity::Error, msg, tag, color);
    }
    /// Writes nothing for other severities than these three.
    static void FormatLog(engine::Severity type, std::string_view msg, std::string_view tag, Colour color);
};
BOOST_DESCRIBE_ENUM(LoggerUtils::Colour, white, black, teal, cyan, lightblue, purple, orange, olive, brown,
                    maroon, red, yellow)

/// The same colours for session modules.
using ColourProtocol = LoggerUtils::Colour;

}  // namespace Telvo::APPFramework::Utility

namespace Telvo::VR {

/// Plain log lines that begin with one fixed mark.
class DebugWrapper {
public:
    static inline std::string identified = "[DebugWrapper] ";

    template <typename T = std::string_view>
    static void Log(const T& message = {}) {
        engine::LogInfo("{0}{1}", identified, message);
    }
    template <typename T = std::string_view>
    static void LogWarning(const T& message = {}) {
        engine::LogWarning("{0}{1}", identified, message);
    }
    template <typename T = std::string_view>
    static void LogError(const T& message = {}) {
        engine::LogError("{0}{1}", identified, message);
    }
    template <typename T = std::string_view>
    static void LogException(const T& message = {}) {
        engine::Logger::Shared().Write(engine::Severity::Exception, identified + engine::ToText(message));
    }
    template <typename... Args>
    static void LogFormat(std::string_view format, const Args&... args) {
        engine::LogInfo(identified + std::string(format), args...);
    }
    template <typename... Args>
    static void LogErrorFormat(std::string_view format, const Args&... args) {
        engine::LogError(identified + std::string(format), args...);
    }
};

}  // namespace Telvo::VR
