#pragma once

#include <string>

#include "engine/scene/Task.h"

namespace Hotfix {

/// Brings the configuration tables into the session and then the icons, which need them. Once a process.
engine::Task<> LoadTables();

/// A pleasant one of thousands; somebody else may have it.
std::string RandomRoleName();

}  // namespace Hotfix
