#pragma once

#include <vector>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Runs many short works, several at once, and ends when they have ended.
///
/// One that hangs keeps the others waiting for a moment only: when nothing more has come for so long, this
/// ends without it, and it goes on by itself.
engine::Task<> SideBySide(std::vector<engine::Task<>> works);

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
