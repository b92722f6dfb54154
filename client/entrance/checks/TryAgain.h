#pragma once

#include <functional>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Runs a step of the start until it comes to its end. Whatever it throws is told to the user, who tries
/// again or leaves: nobody else notices that a start has stopped.
engine::Task<> TryUntilDone(std::function<engine::Task<>()> step);
/// The same with an operation of somebody who outlives it.
template <typename T>
engine::Task<> TryUntilDone(T* owner, engine::Task<> (T::*step)()) {
    return TryUntilDone([owner, step] { return (owner->*step)(); });
}

/// Tells the user while the disk is too full for settings and accounts. Ends when there is room, or with true
/// when the user goes on without.
engine::Task<bool> AskForRoom();

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
