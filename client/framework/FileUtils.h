#pragma once

#include <exception>
#include <string>

namespace Telvo::APPFramework::Utility {

class FileUtils {
public:
    /// Returns the file's MD5 as 32 lower-case hexadecimal digits. Throws a FileError if the file can't be
    /// read.
    static std::string GetFileMD5(const std::string& filePath);
    /// Returns whether the file's MD5 equals `expectedMd5`, which must be in lower-case digits. If the file
    /// can't be read, logs the error and returns false.
    static bool CheckFileMD5(const std::string& filePath, const std::string& expectedMd5);
    /// Returns whether `ex` is a FileError that was caused by a full disk.
    static bool IsDiskFull(const std::exception* ex);
};

}  // namespace Telvo::APPFramework::Utility
