#pragma once

#include "engine/base/CallStack.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::Avatar {

/// A mistake of the caller, with the way that led here. The way is only sought when the line is written.
inline void LogWithStack(engine::Severity severity, std::string_view line) {
    if (engine::Logger::Shared().Passes(severity))
        engine::Logger::Shared().Write(severity, std::string(line) + engine::CallStack());
}

}  // namespace Telvo::Zuzi::QEL::Avatar
