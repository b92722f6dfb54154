#pragma once

#include <string>

/// Paths of the files that classes in LOM::Ivra read and write. File names may come from scripts. If a name
/// leads out of its folder, the functions log a warning and return an empty string.
namespace LOM::Ivra::folders {

/// Returns true on phones, which save their own copies of the shipped files that they read.
bool ShouldSaveCopies();

/// Returns the address of a shipped file, for an HttpRequest.
std::string ShippedFileUrl(const std::string& name);
/// Returns the path of a file in the folder for persistent data.
std::string PersistentFilePath(const std::string& name);

}  // namespace LOM::Ivra::folders
