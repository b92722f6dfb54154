#pragma once

namespace Telvo::Zuzi::QEL {

/// Registers the component types and services of all the client's folders. Call this once, before the first
/// scene is loaded.
void RegisterClient();

}  // namespace Telvo::Zuzi::QEL
