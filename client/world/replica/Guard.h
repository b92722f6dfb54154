#pragma once

#include <type_traits>

#include "client/world/native/Border.h"
#include "engine/base/Errors.h"
#include "engine/base/Event.h"

// The server sends a change once. So what goes wrong with one part of a message must not take the others with
// it: it ends as the same line in the log as at the native border.

namespace Telvo::Zuzi::QEL::World::Core {

template <typename Call>
void Guard(Call&& call) {
    Frame::Common::CatchAtBorder("World.WorldEventCallback", std::forward<Call>(call));
}

/// Raises an event in the middle of an update. A listener that throws keeps those after it from hearing it.
template <typename... Args>
void Tell(const engine::Event<Args...>& event, const std::type_identity_t<Args>&... args) {
    if (!event.Empty()) Guard([&] { event.RaiseOrThrow(args...); });
}

/// Whether a message as it came has this part: the getters answer the type's one default instance for an
/// absent one. (In a message that was cleared and filled again, an optional part may look present.)
template <typename Message>
bool IsPresent(const Message& part) {
    return &part != &Message::default_instance();
}

/// The part, or an error where nothing can be done without it.
template <typename Message>
const Message& Needed(const Message& part) {
    if (!IsPresent(part)) throw engine::InvalidArgumentError("No " + Message::descriptor()->name());
    return part;
}

}  // namespace Telvo::Zuzi::QEL::World::Core
