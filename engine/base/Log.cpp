#include "engine/base/Log.h"

#include <cstdio>
#include <mutex>
#include <utility>

#include "engine/base/Settings.h"

namespace engine {

namespace {

/// Holds the current sink. Never destroyed, because destructors of static objects may still log.
struct SharedSink {
    /// Recursive, because a sink may log something itself.
    std::recursive_mutex mutex;
    Logger::Sink sink;
};

SharedSink& GetSharedSink() {
    static SharedSink& sharedSink = *new SharedSink;
    return sharedSink;
}

/// Writes an entry as one line and with one call, so that the entries of several processes don't mix.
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
    // Never destroyed, because destructors of static objects may still log.
    static Logger& logger = *new Logger;
    return logger;
}

bool Logger::Enabled() const { return m_enabled || Settings::Get().log == "always"; }

bool Logger::Passes(Severity severity) const {
    const Severity filter = m_filter;
    const bool isException = severity == Severity::Exception;
    // Smaller numbers are more urgent. With the filter Exception, nothing but exceptions passes.
    const bool isUrgentEnough = filter != Severity::Exception && severity <= filter;
    if (!isException && !isUrgentEnough) return false;
    return Enabled();
}

void Logger::Write(Severity severity, std::string_view line) {
    if (!Passes(severity)) return;
    SharedSink& sharedSink = GetSharedSink();
    std::lock_guard lock(sharedSink.mutex);
    // Copy the sink, because it may call SetSink() while it runs.
    const Sink sink = sharedSink.sink;
    try {
        if (sink)
            sink(severity, line);
        else
            WriteToStandardError(severity, line);
    } catch (...) {
        // Ignore a sink's exception. It can't be logged, and code that logs shouldn't have to handle it.
    }
}

void Logger::Write(Severity severity, std::string_view tag, std::string_view message) {
    if (Passes(severity)) Write(severity, Format("{0}: {1}", tag, message));
}

Logger::Sink Logger::SetSink(Sink sink) {
    SharedSink& sharedSink = GetSharedSink();
    std::lock_guard lock(sharedSink.mutex);
    return std::exchange(sharedSink.sink, std::move(sink));
}

void LogException(std::string_view where, const std::exception& error) {
    Logger::Shared().Write(Severity::Exception, where, error.what());
}

}  // namespace engine
