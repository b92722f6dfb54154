#pragma once

namespace Telvo::Zuzi::QEL {

/// Tells the engine and the service registry what this client consists of: every folder's component types and
/// services, in one list. Once, before the first scene.
void RegisterClient();

}  // namespace Telvo::Zuzi::QEL
