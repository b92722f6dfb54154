#include "outside/server/File.h"

#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <tuple>

namespace outside {

namespace {

/// Permissions of new files. They may contain keys and private messages.
constexpr mode_t kOnlyForOwner = 0600;

/// Writes `text` to an open file. Returns false if the file isn't open, or if not all of the text could be
/// written.
bool WriteAll(int file, const std::string& text) {
    return file >= 0 && write(file, text.data(), text.size()) == ssize_t(text.size());
}

}  // namespace

void WriteFile(const std::filesystem::path& file, const std::string& text) {
    // Don't write the same text again, so that this succeeds even on a full disk.
    std::error_code ignored;
    if (std::filesystem::exists(file, ignored) && ReadFile(file) == text) return;

    // The process id keeps two servers that write this file at once from using the same temporary file.
    const std::string temporary = file.string() + ".new" + std::to_string(getpid());
    const int handle = open(temporary.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, kOnlyForOwner);
    const bool isWritten = WriteAll(handle, text);
    if (handle >= 0) close(handle);

    const bool isReplaced = isWritten && rename(temporary.c_str(), file.c_str()) == 0;
    if (isReplaced) return;

    std::filesystem::remove(temporary, ignored);
    throw std::runtime_error("cannot write " + file.string());
}

void AppendToFile(const std::filesystem::path& file, const std::string& text) {
    const int handle = open(file.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, kOnlyForOwner);
    const bool isOpen = handle >= 0;
    const off_t oldSize = isOpen ? lseek(handle, 0, SEEK_END) : 0;
    const bool isWritten = WriteAll(handle, text);

    // On a full disk, a part of the text may have been written. Remove that part.
    if (isOpen && !isWritten) std::ignore = ftruncate(handle, oldSize);
    if (isOpen) close(handle);
    if (!isWritten) throw std::runtime_error("cannot write " + file.string());
}

std::string ReadFile(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

std::string ModificationTime(const std::filesystem::path& file) {
    std::error_code error;
    const auto time = std::filesystem::last_write_time(file, error);
    if (error) return "0";

    const auto sinceEpoch = std::chrono::file_clock::to_sys(time).time_since_epoch();
    return std::to_string(sinceEpoch / std::chrono::seconds(1));
}

}  // namespace outside
