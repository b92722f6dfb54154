#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// Registers this folder's components, which move the user, the camera and the hands, so that scenes can
/// refer to them by name.
void RegisterPlayerTypes();

}  // namespace Telvo::Zuzi::QEL::MetaCore
