#pragma once

#include <functional>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Runs a step of the client's start until it succeeds. If the step throws an exception, asks the user
/// whether to try again or to quit. Without this question, the start would stop silently.
engine::Task<> TryUntilDone(std::function<engine::Task<>()> step);
/// Runs the member function `step` of `owner` until it succeeds. After each failure, asks the user whether to
/// try again or to quit. `owner` has to outlive the returned task.
template <typename T>
engine::Task<> TryUntilDone(T* owner, engine::Task<> (T::*step)()) {
    return TryUntilDone([owner, step] { return (owner->*step)(); });
}

/// Checks whether the disk has room for settings and accounts. As long as it hasn't, asks the user to free
/// some space or to continue without it. Returns true if the user has chosen to continue.
engine::Task<bool> AskForDiskSpace();

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
