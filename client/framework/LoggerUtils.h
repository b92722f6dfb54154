#pragma once

#include <string>
#include <string_view>

#include "engine/base/Describe.h"
#include "engine/base/Log.h"

namespace Telvo::APPFramework::Utility {

/// Writes log lines with the local time, an optional coloured tag and the message. The client disables the
/// shared logger after its start; from then on, nothing is written unless the setting `log` is "always".
class LoggerUtils {
public:
    /// Colours for tags. Log viewers know them by these names.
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
    /// Writes a line with the local time, the tag in its colour, and the message. Ignores lines whose
    /// severity `type` isn't Log, Warning or Error.
    static void FormatLog(engine::Severity type, std::string_view msg, std::string_view tag, Colour color);
};
BOOST_DESCRIBE_ENUM(LoggerUtils::Colour, white, black, teal, cyan, lightblue, purple, orange, olive, brown,
                    maroon, red, yellow)

/// Another name for LoggerUtils::Colour. Downloaded modules use this name.
using ColourProtocol = LoggerUtils::Colour;

}  // namespace Telvo::APPFramework::Utility

namespace Telvo::VR {

/// Writes log lines that all begin with the text `identified`, without time and tag.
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
