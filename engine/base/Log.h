#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <string>
#include <string_view>

#include "engine/base/Text.h"

namespace engine {

enum class Severity { Error = 0, Assert = 1, Warning = 2, Log = 3, Exception = 4 };

/// The process's only logger; all log functions write to it. Any thread may use it.
///
/// A line is written if the logger is enabled and the line's severity passes the filter. Exceptions always
/// pass. Other severities pass if their number is at most the filter's. The filter Exception differs:
/// although its number is the highest, only exceptions pass.
class Logger {
public:
    /// Receives each line that passes the filter. Called on the thread that logged the line, but never on two
    /// threads at once.
    using Sink = std::function<void(Severity, std::string_view line)>;

    static Logger& Shared();

    /// Switches the logger on or off. With the setting `log=always`, it stays on.
    void SetEnabled(bool enabled) { m_enabled = enabled; }
    bool Enabled() const;
    void SetFilter(Severity filter) { m_filter = filter; }
    Severity Filter() const { return m_filter; }

    bool Passes(Severity severity) const;
    void Write(Severity severity, std::string_view line);
    /// Writes "{tag}: {message}".
    void Write(Severity severity, std::string_view tag, std::string_view message);

    /// Sends lines to `sink` from now on, or to standard error if it's null. Returns the previous sink.
    Sink SetSink(Sink sink);

private:
    std::atomic<bool> m_enabled{true};
    std::atomic<Severity> m_filter{Severity::Log};
};

/// Logs `format` with "{0}", "{1}" and so on replaced by the arguments. Formats only lines that pass the
/// filter. Without arguments, logs `format` unchanged.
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
/// Logs an exception. Exceptions pass every filter.
void LogException(std::string_view where, const std::exception& error);

/// Runs `call`. If it throws, logs the exception with `where` in front of its text, and returns false.
template <typename Call>
bool CatchAndLog(std::string_view where, Call&& call) {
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

/// Calls `hook` unless it's null. Logs its exceptions, so that they don't reach the caller.
template <typename Hook, typename... Args>
void CallHook(const Hook& hook, const Args&... args) {
    if (hook) CatchAndLog("Listener", [&] { hook(args...); });
}

}  // namespace engine
