#include "app/Trace.h"

#include <cmath>
#include <cstdio>
#include <fstream>
#include <memory>
#include <string_view>

#include "client/core/CoreEvent.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/scene/Application.h"

namespace {

/// Returns the name of the type of a message's payload, without its namespaces. If the payload is a shared
/// pointer, returns the name of the type that it points to.
std::string PayloadType(const engine::Message& message) {
    // The type of a shared pointer ends with the other type's name in angle brackets.
    constexpr std::string_view Pointer = "shared_ptr<";
    std::string type = message.payload.KindName();
    const size_t pointer = type.find(Pointer);
    if (pointer != std::string::npos) {
        const size_t target = pointer + Pointer.size();
        type = type.substr(target, type.rfind('>') - target);
    }
    // In the engine's type names, dots separate namespaces.
    return type.substr(type.find_last_of('.') + 1);
}

}  // namespace

/// Writes each message on the message bus to a file, as a line of JSON.
void TraceMessages(engine::Application& application, const std::string& file) {
    const auto out = std::make_shared<std::ofstream>(file);
    if (!*out) throw engine::InvalidArgumentError("Can't write the trace to " + file);
    application.bus.SetTrace([out, &clock = application.clock](const engine::Message& message) {
        engine::JsonData line;
        // The time in seconds, to the millisecond.
        line["t"] = std::round(clock.Time() * 1000) / 1000;
        line["topic"] = message.topic;
        if (const auto event = message.payload.GetShared<Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent>())
            line["event"] = event->type;
        line["payload"] = PayloadType(message);

        // After an error, the stream stays invalid, so the error is reported only once.
        if (!*out) return;
        *out << line.Write() << std::endl;
        if (!*out) std::fputs("Can't write to the trace any more, so its end is missing\n", stderr);
    });
}
