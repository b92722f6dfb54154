#pragma once

#include <string>

#include "engine/base/JsonData.h"

namespace engine {

/// The object in a file of ours, empty when there is no file. A damaged one is reported as `what` and kept
/// beside.
JsonData ReadKeptValues(const std::string& path, const std::string& what);

}  // namespace engine
