#include "client/framework/FileUtils.h"

#include <cerrno>
#include <fstream>

#include "client/framework/LoggerUtils.h"
#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"

namespace Telvo::APPFramework::Utility {

namespace {

/// Returns the file's MD5 as lower-case hexadecimal digits, and logs it. Throws a FileError if the file can't
/// be read.
std::string HashFile(const std::string& path) {
    errno = 0;
    std::ifstream file(path, std::ios::binary);
    engine::Hasher hasher(engine::Hasher::Kind::Md5);
    char piece[65536];
    // The last piece is usually shorter than the buffer: read() then fails, but gcount() isn't 0.
    while (file.read(piece, sizeof piece) || file.gcount() > 0) {
        hasher.Add({piece, static_cast<size_t>(file.gcount())});
    }
    // If reading has stopped before the end, or the file couldn't be opened, `errno` tells the reason.
    if (!file.eof()) throw engine::FileError::FromErrno(errno, path);

    const std::string digits = engine::ToHex(hasher.Finish());
    LoggerUtils::Log(digits);
    return digits;
}

}  // namespace

std::string FileUtils::GetFileMD5(const std::string& filePath) {
    try {
        return HashFile(filePath);
    } catch (const engine::FileError& error) {
        // Throw the same error, with this function's name in front of its text.
        throw engine::FileError(error.Code(), std::string("GetFileMD5() fail,error:") + error.what());
    }
}

bool FileUtils::CheckFileMD5(const std::string& filePath, const std::string& expectedMd5) {
    try {
        return HashFile(filePath) == expectedMd5;
    } catch (const std::exception& error) {
        LoggerUtils::LogError(std::string("GetMD5HashFromFile() fail,error:") + error.what());
        return false;
    }
}

bool FileUtils::IsDiskFull(const std::exception* ex) {
    const auto* error = dynamic_cast<const engine::FileError*>(ex);
    if (!error) return false;
    return error->Code() == engine::FileError::DiskFull || error->Code() == engine::FileError::HandleDiskFull;
}

}  // namespace Telvo::APPFramework::Utility
