#pragma once

#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config {

// The text of a table, or the bytes of a binary one, by catalog key. The package of the current world may
// have its own; what it doesn't have comes from the client's. Both throw when neither has it.

engine::Task<std::string> LoadText(std::string key);
/// Blocks until it's there.
std::string LoadTextNow(const std::string& key);

}  // namespace Telvo::Zuzi::QEL::Config
