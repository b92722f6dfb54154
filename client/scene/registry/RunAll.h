#pragma once

#include <vector>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Runs tasks concurrently, at most 16 at a time, and ends when all of them have ended. Each task needs its
/// own time limit.
engine::Task<> RunAll(std::vector<engine::Task<>> tasks);

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
