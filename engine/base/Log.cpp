#include "engine/base/Log.h"

#include <cstdio>
#include <mutex>
#include <utility>

#include "engine/base/Settings.h"

namespace engine {

namespace {

/// Lives as long as the process: others log while statics end.
struct Outlet {
    /// A sink may log itself.
    std::recursive_mutex mutex;
    Logger::Sink sink;
};

Outlet& TheOutlet() {
    static Outlet& outlet = *new Outlet;
    return outlet;
}

/// One line an entry, in one piece, so that entries of several processes stay apart.
void WriteToStandardError(Severity severity, std::string_view line) {
    static constexpr const char* Names[] = {"ERROR ", "ASSERT ", "WARNING ", "LOG ", "EXCEPTION "};
    std::string entry = Names[static_cast<size_t>(severity)];
    for (const char c : line) {
        if (c == '\n')
            entry += "\\n";
        else if (c != '\r')
            entry += c;
    }
    entry += '\n';
    std::fwrite(entry.data(), 1, entry.size(), stderr);
}

}  // namespace

Logger& Logger::Shared() {
    static Logger& logger = *new Logger;
    return logger;
}

bool Logger::Enabled() const { return m_enabled || Settings::Get().log == "always"; }

bool Logger::Passes(Severity severity) const {
    const Severity filter = m_filter;
    if (severity != Severity::Exception && (filter == Severity::Exception || severity > filter)) return false;
    return Enabled();
}

void Logger::Write(Severity severity, std::string_view line) {
    if (!Passes(severity)) return;
    Outlet& outlet = TheOutlet();
    std::lock_guard lock(outlet.mutex);
    // A copy, because the sink may replace itself.
    const Sink sink = outlet.sink;
    try {
        if (sink)
            sink(severity, line);
        else
            WriteToStandardError(severity, line);
    } catch (...) {
        // Nobody who logs wants to hear of it, and there is no second log to tell.
    }
}

void Logger::Write(Severity severity, std::string_view tag, std::string_view message) {
    if (Passes(severity)) Write(severity, Format("{0}: {1}", tag, message));
}

Logger::Sink Logger::SetSink(Sink sink) {
    Outlet& outlet = TheOutlet();
    std::lock_guard lock(outlet.mutex);
    return std::exchange(outlet.sink, std::move(sink));
}

void LogException(std::string_view where, const std::exception& error) {
    Logger::Shared().Write(Severity::Exception, where, error.what());
}

}  // namespace engine
