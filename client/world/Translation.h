#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/world/native/Border.h"
#include "engine/base/Delegate.h"
#include "engine/base/Event.h"

// From the world library's messages to the records of the services' callers. `convert` makes a record of a
// message.

namespace Telvo::Zuzi::QEL::World {

template <typename Record>
using RecordEvent = engine::Event<std::shared_ptr<Record>>;
template <typename Record>
using RecordHandler = engine::Delegate<void(int32_t status, std::shared_ptr<Record> record)>;

/// The account left the world servers: it signed out, lost the connection for good, or signed in elsewhere.
/// What services remember of it must not reach the next one.
inline engine::Event<> AccountLeft;

/// Answers `func` once, whatever happens: without a reply, or with one that can't be converted, it gets a
/// record with its defaults. `convert` also gets the status.
template <typename Record, typename Convert>
auto AnyAnswer(RecordHandler<Record> func, Convert convert) {
    return [func = std::move(func), convert = std::move(convert)](int32_t status, const auto& reply) {
        auto record = std::make_shared<Record>();
        if (reply) Frame::Common::CatchAtBorder("World.Answer", [&] { *record = convert(status, *reply); });
        func(status, std::move(record));
    };
}

/// The same where a reply counts only with status 0, as nearly always.
template <typename Record, typename Convert>
auto Answer(RecordHandler<Record> func, Convert convert) {
    return AnyAnswer(std::move(func), [convert = std::move(convert)](int32_t status, const auto& reply) {
        return status == 0 ? convert(reply) : Record();
    });
}

/// Raises `target` with the record of each message of `source`, until the subscription ends.
template <typename Message, typename Record, typename Convert>
engine::Subscription Forward(RecordEvent<Message>& source, RecordEvent<Record>& target, Convert convert) {
    return source.Subscribe([&target, convert = std::move(convert)](std::shared_ptr<Message> message) {
        target.RaiseOrThrow(std::make_shared<Record>(convert(*message)));
    });
}

/// One record for each message. A list without entries is no list.
template <typename Messages, typename Convert>
auto ListOf(const Messages& messages, Convert convert) {
    using Record = std::invoke_result_t<Convert, typename Messages::const_reference>;
    std::optional<std::vector<std::shared_ptr<Record>>> list;
    if (!messages.empty()) list.emplace();
    for (const auto& message : messages) list->push_back(std::make_shared<Record>(convert(message)));
    return list;
}

}  // namespace Telvo::Zuzi::QEL::World
