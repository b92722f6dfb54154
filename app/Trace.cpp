#include "app/Trace.h"

#include <cmath>
#include <cstdio>
#include <fstream>
#include <memory>

#include "client/core/CoreEvent.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/scene/Application.h"

void TraceMessages(engine::Application& application, const std::string& file) {
    const auto out = std::make_shared<std::ofstream>(file);
    if (!*out) throw engine::InvalidArgumentError("Can't write the trace to " + file);
    application.bus.SetTrace([out, &clock = application.clock](const engine::Message& message) {
        engine::JsonData line;
        line["t"] = std::round(clock.Time() * 1000) / 1000;
        line["topic"] = message.topic;
        if (const auto event = message.payload.GetShared<Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent>())
            line["event"] = event->type;
        // If the payload is a shared pointer, write the name of the type that it points to.
        std::string kind = message.payload.KindName();
        if (const size_t inner = kind.find("shared_ptr<"); inner != std::string::npos) {
            kind = kind.substr(inner + 11, kind.rfind('>') - inner - 11);
        }
        line["payload"] = kind.substr(kind.find_last_of('.') + 1);
        if (*out && !(*out << line.Write() << std::endl))
            std::fputs("Can't write to the trace any more, so its end is missing\n", stderr);
    });
}
