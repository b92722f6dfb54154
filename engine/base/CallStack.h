#pragma once

#include <string>

namespace engine {

/// Returns the names of the functions on the call stack, one per line, innermost first. Meant for the log
/// entries of unexpected errors.
std::string CallStack();

}  // namespace engine
