#include "engine/device/Files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <utility>

#include "engine/base/Errors.h"

namespace engine::files {

namespace {

namespace fs = std::filesystem;

[[noreturn]] void Fail(const std::string& path) { throw FileError::FromErrno(errno, path); }

class Descriptor {
public:
    Descriptor(const std::string& path, int flags, unsigned mode = 0644)
        : m_path(path), m_number(open(path.c_str(), flags | O_CLOEXEC, mode)) {
        if (m_number < 0) Fail(path);
    }
    ~Descriptor() {
        if (m_number >= 0) close(m_number);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    size_t Read(char* buffer, size_t size) const {
        for (;;) {
            const ssize_t count = read(m_number, buffer, size);
            if (count >= 0) return static_cast<size_t>(count);
            if (errno != EINTR) Fail(m_path);
        }
    }
    void Write(std::string_view bytes) const {
        while (!bytes.empty()) {
            const ssize_t count = write(m_number, bytes.data(), bytes.size());
            if (count < 0 && errno != EINTR) Fail(m_path);
            if (count > 0) bytes.remove_prefix(static_cast<size_t>(count));
        }
    }
    /// Some systems report a full disk only here.
    void Close() {
        if (close(std::exchange(m_number, -1)) != 0) Fail(m_path);
    }

private:
    std::string m_path;
    int m_number;
};

void CreateFoldersAbove(const std::string& path) {
    const std::string folder = fs::path(path).parent_path();
    if (!folder.empty()) CreateFolder(folder);
}

}  // namespace

bool Exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

uint64_t Size(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) ? static_cast<uint64_t>(status.st_size)
                                                                       : 0;
}

std::string Read(const std::string& path) {
    const Descriptor file(path, O_RDONLY);
    std::string bytes(Size(path), '\0');
    size_t length = 0;
    // The file may have grown since, or be one that has no size.
    for (;;) {
        if (length == bytes.size()) bytes.resize(length + 4096);
        const size_t count = file.Read(bytes.data() + length, bytes.size() - length);
        if (count == 0) break;
        length += count;
    }
    bytes.resize(length);
    return bytes;
}

void Write(const std::string& path, std::string_view bytes, unsigned mode) {
    CreateFoldersAbove(path);
    static std::atomic<unsigned> count;
    const std::string beside =
        path + "." + std::to_string(getpid()) + "-" + std::to_string(++count) + ".part";
    try {
        Descriptor file(beside, O_WRONLY | O_CREAT | O_EXCL, mode);
        file.Write(bytes);
        file.Close();
        Rename(beside, path);
    } catch (const FileError&) {
        unlink(beside.c_str());
        throw;
    }
}

void Append(const std::string& path, std::string_view bytes) {
    CreateFoldersAbove(path);
    Descriptor file(path, O_WRONLY | O_CREAT | O_APPEND);
    file.Write(bytes);
    file.Close();
}

void Rename(const std::string& from, const std::string& to) {
    if (rename(from.c_str(), to.c_str()) != 0) Fail(to);
}

void CreateFolder(const std::string& path) {
    std::error_code error;
    fs::create_directories(path, error);
    if (error) throw FileError::FromErrno(error.value(), path);
}

void Remove(const std::string& path) {
    std::error_code error;
    fs::remove_all(path, error);
    if (error) throw FileError::FromErrno(error.value(), path);
}

std::vector<std::string> List(const std::string& folder) {
    std::vector<std::string> paths;
    std::error_code error;
    fs::recursive_directory_iterator entry(folder, error), end;
    for (; !error && entry != end; entry.increment(error)) {
        if (entry->is_regular_file(error)) paths.push_back(entry->path().lexically_relative(folder));
    }
    if (error && error != std::errc::no_such_file_or_directory)
        throw FileError::FromErrno(error.value(), folder);
    std::sort(paths.begin(), paths.end());
    return paths;
}

}  // namespace engine::files
