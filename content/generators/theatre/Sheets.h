#pragma once

#include <string>

namespace content {

/// Writes sprite sheets of distant spectators to `resources`, with text files that describe the sheets.
/// `pictures`: the folder "spectators", in which the scene "Spectators" has saved pictures of the figures.
void WriteSheets(const std::string& pictures, const std::string& resources);

}  // namespace content
