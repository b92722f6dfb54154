#pragma once

#include <functional>
#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Asks a server, and again after a while as long as `ask` answers that this may help: most are only busy, or
/// away for a moment.
engine::Task<> AskPatiently(std::function<engine::Task<bool>()> ask);
/// The small file at a safe address. Throws when it can't be had.
engine::Task<std::string> ReadPatiently(std::string url);

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
