#pragma once

#include <exception>
#include <string>

namespace Telvo::APPFramework::Utility {

class FileUtils {
public:
    /// 32 lower-case digits. Throws a FileError when the file can't be read.
    static std::string GetFileMD5(const std::string& filePath);
    /// Exactly, letter case included. An unreadable file is logged and matches nothing.
    static bool CheckFileMD5(const std::string& filePath, const std::string& originMd5);
    /// Tells a full disk from other failures.
    static bool IsDiskFull(const std::exception* ex);
};

}  // namespace Telvo::APPFramework::Utility
