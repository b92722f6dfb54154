#pragma once

#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config {

// LoadText() and LoadTextNow() return the text of a configuration table, or the bytes of a binary table, by
// catalog key. They look in the package of the current space first, and then among the client's own assets.
// They throw a std::runtime_error if neither has the key.

engine::Task<std::string> LoadText(std::string key);
/// Blocks until the text has been loaded.
std::string LoadTextNow(const std::string& key);

}  // namespace Telvo::Zuzi::QEL::Config
