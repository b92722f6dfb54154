#pragma once

#include <string>

namespace engine {

/// The functions that led here, the innermost first, one a line; for log lines of errors that nobody expects.
std::string CallStack();

}  // namespace engine
