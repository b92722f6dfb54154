#pragma once

#include <type_traits>

#include "client/world/native/Border.h"
#include "engine/base/Errors.h"
#include "engine/base/Event.h"

// Helpers for reading the server's messages. The server sends each change only once, so an error in one part
// of a message must not keep the other parts from being read.

namespace Telvo::Zuzi::QEL::World::Core {

/// Runs `call`. If it throws, logs the exception.
template <typename Call>
void CatchAndLog(Call&& call) {
    Frame::Common::LogExceptions("World.WorldEventCallback", std::forward<Call>(call));
}

/// Raises an event while a message is being read. If a listener throws, logs the exception and skips the
/// listeners after it.
template <typename... Args>
void RaiseOrLog(const engine::Event<Args...>& event, const std::type_identity_t<Args>&... args) {
    if (!event.Empty()) CatchAndLog([&] { event.RaiseOrThrow(args...); });
}

/// Returns whether a received message contains `part`, one of its submessages. Pass the getter's result
/// directly, not a copy: for a missing submessage, getters return the type's default instance, and this
/// function compares the addresses. Doesn't work for messages that were cleared and filled again.
template <typename Message>
bool IsPresent(const Message& part) {
    return &part != &Message::default_instance();
}

/// Returns `part`, a submessage. Throws an InvalidArgumentError if the received message doesn't contain it.
template <typename Message>
const Message& RequirePresent(const Message& part) {
    if (!IsPresent(part)) throw engine::InvalidArgumentError("No " + Message::descriptor()->name());
    return part;
}

}  // namespace Telvo::Zuzi::QEL::World::Core
