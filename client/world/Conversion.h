#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/world/native/Border.h"
#include "engine/base/Delegate.h"
#include "engine/base/Event.h"

// Functions that convert protobuf messages to records, the structs that the services return. The messages
// come from the world library, the native library for the world servers. The parameter `convert` is a
// function that makes a record from a message.

namespace Telvo::Zuzi::QEL::World {

template <typename Record>
using RecordEvent = engine::Event<std::shared_ptr<Record>>;
template <typename Record>
using RecordHandler = engine::Delegate<void(int32_t status, std::shared_ptr<Record> record)>;

/// Raised when the account has left the world servers: it has signed out, lost the connection for good, or
/// signed in on another device. Also raised before each login. Services must then clear their caches, so that
/// the next account doesn't see the previous one's data.
inline engine::Event<> AccountLeft;

/// Returns a handler that converts a response to a record, and passes the record to `func`. Unlike
/// ReplyHandler(), also converts the responses to failed requests. `convert` gets the status and the
/// response. If there's no response, or if `convert` throws, `func` gets a record with default values.
template <typename Record, typename Convert>
auto AnyReplyHandler(RecordHandler<Record> func, Convert convert) {
    // `reply` points to the response's message. It's null if there is none.
    return [func = std::move(func), convert = std::move(convert)](int32_t status, const auto& reply) {
        auto record = std::make_shared<Record>();
        const auto fillRecord = [&] { *record = convert(status, *reply); };
        if (reply) Frame::Common::LogExceptions("World.Answer", fillRecord);
        func(status, std::move(record));
    };
}

/// Returns a handler that converts a successful response to a record, and passes the record to `func`. If the
/// request has failed, `func` gets a record with default values. Nearly all requests use this function.
template <typename Record, typename Convert>
auto ReplyHandler(RecordHandler<Record> func, Convert convert) {
    auto convertSuccess = [convert = std::move(convert)](int32_t status, const auto& reply) {
        return status == 0 ? convert(reply) : Record();
    };
    return AnyReplyHandler(std::move(func), std::move(convertSuccess));
}

/// Forwards an event: whenever `source` is raised with a message, converts the message to a record, and
/// raises `target` with the record. Stops when the returned subscription ends.
template <typename Message, typename Record, typename Convert>
engine::Subscription ForwardEvent(RecordEvent<Message>& source, RecordEvent<Record>& target,
                                  Convert convert) {
    return source.Subscribe([&target, convert = std::move(convert)](std::shared_ptr<Message> message) {
        target.RaiseOrThrow(std::make_shared<Record>(convert(*message)));
    });
}

/// Converts each message to a record. Returns std::nullopt if there are no messages.
template <typename Messages, typename Convert>
auto ListOf(const Messages& messages, Convert convert) {
    using Record = std::invoke_result_t<Convert, typename Messages::const_reference>;
    std::optional<std::vector<std::shared_ptr<Record>>> list;
    if (messages.empty()) return list;

    list.emplace();
    for (const auto& message : messages) list->push_back(std::make_shared<Record>(convert(message)));
    return list;
}

}  // namespace Telvo::Zuzi::QEL::World
