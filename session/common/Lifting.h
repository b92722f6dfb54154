#pragma once

#include "engine/scene/Task.h"

namespace Hotfix {

/// Whether the finger or mouse button that has just come down is let go where it is. One that moves on before
/// turns the view instead, and the second of two clicks was meant for the window that the first one closed.
engine::Task<bool> LiftsInPlace();

}  // namespace Hotfix
