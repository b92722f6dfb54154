#pragma once

#include <string>

namespace Telvo::APPFramework::Core {

/// Returns the path of a package's file: the downloaded file in the folder `resourceDir` if it exists,
/// otherwise the shipped one. Throws an InvalidArgumentError if `relative` leads out of the package's folder.
std::string FindPackageFile(const std::string& resourceDir, const std::string& relative);

}  // namespace Telvo::APPFramework::Core
