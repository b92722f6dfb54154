#pragma once

#include <string>

namespace engine {
class Application;
}

/// Writes each message on the message bus to a file, a line each, for tests and for debugging:
///
///     {"t":1.25,"topic":"NewCoreEvent","event":"EnterSpace","payload":"CoreEvent"}
///
/// Only the payload's type is written, since its content may be secret.
void TraceMessages(engine::Application& application, const std::string& file);
