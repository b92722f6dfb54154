#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <string>
#include <string_view>

#include "engine/base/Text.h"

namespace engine {

enum class Severity { Error = 0, Assert = 1, Warning = 2, Log = 3, Exception = 4 };

/// The one logger behind every outlet, usable from any thread.
///
/// A line passes when the logger is on and either it is an exception, or the filter isn't Exception and the
/// line's severity is at or below the filter's.
class Logger {
public:
    /// Gets each line that passes, one at a time, on the thread that wrote it.
    using Sink = std::function<void(Severity, std::string_view line)>;

    static Logger& Shared();

    /// Off means off, except while the setting `log=always` holds.
    void SetEnabled(bool enabled) { m_enabled = enabled; }
    bool Enabled() const;
    void SetFilter(Severity filter) { m_filter = filter; }
    Severity Filter() const { return m_filter; }

    bool Passes(Severity severity) const;
    void Write(Severity severity, std::string_view line);
    /// Writes "{tag}: {message}".
    void Write(Severity severity, std::string_view tag, std::string_view message);

    /// Replaces where lines go and returns the sink before it; none means standard error.
    Sink SetSink(Sink sink);

private:
    std::atomic<bool> m_enabled{true};
    std::atomic<Severity> m_filter{Severity::Log};
};

/// The plain log: `format` with "{0}", "{1}" and so on filled in. Nothing is composed for a line that
/// wouldn't pass.
template <typename... Args>
void LogAs(Severity severity, std::string_view format, const Args&... args) {
    Logger& logger = Logger::Shared();
    if (!logger.Passes(severity)) return;
    if constexpr (sizeof...(Args) == 0) {
        logger.Write(severity, format);
    } else {
        logger.Write(severity, Format(format, args...));
    }
}
template <typename... Args>
void LogInfo(std::string_view format, const Args&... args) {
    LogAs(Severity::Log, format, args...);
}
template <typename... Args>
void LogWarning(std::string_view format, const Args&... args) {
    LogAs(Severity::Warning, format, args...);
}
template <typename... Args>
void LogError(std::string_view format, const Args&... args) {
    LogAs(Severity::Error, format, args...);
}
/// An exception entry: passes every filter.
void LogException(std::string_view where, const std::exception& error);

/// Runs `call`; an error that it throws is logged with `where` and goes no further. True when none came.
template <typename Call>
bool Guarded(std::string_view where, Call&& call) {
    try {
        call();
        return true;
    } catch (const std::exception& error) {
        LogException(where, error);
    } catch (...) {
        LogError("{0}: unknown error", where);
    }
    return false;
}

/// Calls a hook, where there is one. What a listener does wrong is logged and doesn't concern the caller.
template <typename Hook, typename... Args>
void Tell(const Hook& hook, const Args&... args) {
    if (hook) Guarded("Listener", [&] { hook(args...); });
}

}  // namespace engine
