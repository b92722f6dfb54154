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

void WriteFile(const std::filesystem::path& file, const std::string& text) {
    // Don't write the same text again, so that this succeeds even on a full disk.
    std::error_code ignored;
    if (std::filesystem::exists(file, ignored) && ReadFile(file) == text) return;
    // The process id keeps two servers that write this file at once from using the same temporary file.
    std::string beside = file.string() + ".new" + std::to_string(getpid());
    int handle = open(beside.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    bool written = handle >= 0 && write(handle, text.data(), text.size()) == ssize_t(text.size());
    if (handle >= 0) close(handle);
    if (written && rename(beside.c_str(), file.c_str()) == 0) return;
    std::filesystem::remove(beside, ignored);
    throw std::runtime_error("cannot write " + file.string());
}

void AppendToFile(const std::filesystem::path& file, const std::string& text) {
    int handle = open(file.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    const off_t before = handle >= 0 ? lseek(handle, 0, SEEK_END) : 0;
    bool written = handle >= 0 && write(handle, text.data(), text.size()) == ssize_t(text.size());
    if (handle >= 0 && !written) std::ignore = ftruncate(handle, before);
    if (handle >= 0) close(handle);
    if (!written) throw std::runtime_error("cannot write " + file.string());
}

std::string ReadFile(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

std::string ModificationTime(const std::filesystem::path& file) {
    std::error_code absent;
    const auto time = std::filesystem::last_write_time(file, absent);
    return std::to_string(
        absent ? 0 : std::chrono::file_clock::to_sys(time).time_since_epoch() / std::chrono::seconds(1));
}

}  // namespace outside
