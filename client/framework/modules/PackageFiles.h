#pragma once

#include <string>

namespace Telvo::APPFramework::Core {

/// Where a file of a package is: in the package's folder when it's there, else among what was shipped. Throws
/// an InvalidArgumentError for a path that leaves the folder.
std::string FindPackageFile(const std::string& resourceDir, const std::string& relative);

}  // namespace Telvo::APPFramework::Core
