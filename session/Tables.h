#pragma once

#include <string>

#include "engine/scene/Task.h"

namespace Hotfix {

/// Loads the configuration tables, and then the icons, which depend on them. Call this once per process.
engine::Task<> LoadTables();

/// Returns one of thousands of random names. Another player may already have it.
std::string RandomRoleName();

}  // namespace Hotfix
