#pragma once

#include <string>

/// Where the figure kit's files are. Scripts name them, so a name that leads out of its folder is refused: a
/// warning, and the empty text.
namespace LOM::Ivra::folders {

/// Phones read what was shipped once, and their own copy from then on.
bool KeepsCopies();

/// The address of a shipped file, for requests.
std::string Shipped(const std::string& name);
/// The path of a file in the persistent data.
std::string Persistent(const std::string& name);

}  // namespace LOM::Ivra::folders
