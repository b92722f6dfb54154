#pragma once

#include <string>

namespace engine {
class Application;
}

/// Writes a line for each post on the message bus, for tests and for whoever looks for a fault:
///
///     {"t":1.25,"topic":"NewCoreEvent","event":"EnterSpace","payload":"CoreEvent"}
///
/// Names only, never what a payload holds: that may be a secret.
void TraceMessages(engine::Application& application, const std::string& file);
