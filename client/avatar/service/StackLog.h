#pragma once

#include "engine/base/CallStack.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// Logs a caller's mistake together with the call stack. Captures the stack only if the line is written.
inline void LogWithStack(engine::Severity severity, std::string_view line) {
    if (engine::Logger::Shared().Passes(severity))
        engine::Logger::Shared().Write(severity, std::string(line) + engine::CallStack());
}

}  // namespace Telvo::Zuzi::QEL::Avatar
