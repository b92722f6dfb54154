#pragma once

#include <vector>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Runs many works, several at once, and ends when they have ended. Each needs a time limit of its own.
engine::Task<> SideBySide(std::vector<engine::Task<>> works);

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
