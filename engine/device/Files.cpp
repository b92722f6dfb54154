#include "engine/device/Files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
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

    /// Holds the file's only lock until it's closed, also by the end of the process. Where another one has
    /// it: waits, or answers false. On a file system without locks everybody gets it.
    bool Lock(bool wait = true) const {
        while (flock(m_number, LOCK_EX | (wait ? 0 : LOCK_NB)) != 0) {
            if (errno != EINTR) return errno != EWOULDBLOCK;
        }
        return true;
    }
    bool IsAt(const std::string& path) const {
        struct stat own, there;
        return fstat(m_number, &own) == 0 && stat(path.c_str(), &there) == 0 && own.st_ino == there.st_ino &&
               own.st_dev == there.st_dev;
    }
    void Clear() const {
        if (ftruncate(m_number, 0) != 0) Fail(m_path);
    }
    /// Reports what Close() would, while the file stays locked.
    void Settle() const {
        const int other = dup(m_number);
        if (other < 0 || close(other) != 0) Fail(m_path);
    }
    /// Waits until the disk has it, where the file system knows how to.
    void Flush() const {
        if (fdatasync(m_number) != 0 && errno != EINVAL) Fail(m_path);
    }
    /// Leaves the file open for the rest of the process.
    void Keep() { m_number = -1; }

private:
    std::string m_path;
    int m_number;
};

void CreateFoldersAbove(const std::string& path) {
    const std::string folder = fs::path(path).parent_path();
    if (!folder.empty()) CreateFolder(folder);
}

/// The file that takes the place of another one. Only one writer at a time has it, over all processes.
class Successor {
public:
    /// Waits for the writer before.
    Successor(const std::string& path, unsigned mode) : m_path(path), m_beside(path + ".part") {
        CreateFoldersAbove(path);
        do {
            // One name for all, so that what a killed writer left is the next one's file. Whoever had the
            // lock before has renamed the file or removed it.
            m_file.emplace(m_beside, O_RDWR | O_CREAT | O_NOFOLLOW, mode);
            m_file->Lock();
        } while (!m_file->IsAt(m_beside));
    }
    ~Successor() {
        if (!m_replaced) unlink(m_beside.c_str());
    }

    /// `lasting`: a power failure, too, leaves either the old file or the new one.
    void Replace(std::string_view bytes, bool lasting) {
        m_file->Clear();
        m_file->Write(bytes);
        m_file->Settle();
        if (lasting) m_file->Flush();
        Rename(m_beside, m_path);
        m_replaced = true;
    }

private:
    const std::string m_path, m_beside;
    std::optional<Descriptor> m_file;
    bool m_replaced = false;
};

}  // namespace

bool Exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

uint64_t Size(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) ? static_cast<uint64_t>(status.st_size)
                                                                       : 0;
}

std::string Read(const std::string& path) {
    const Descriptor file(path, O_RDONLY);
    // With room for the read that finds the end, or a large file would be copied for it.
    std::string bytes(Size(path) + 1, '\0');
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
    Successor(path, mode).Replace(bytes, false);
}

void Change(const std::string& path, const std::function<std::optional<std::string>()>& change,
            unsigned mode) {
    Successor next(path, mode);
    if (const std::optional<std::string> bytes = change()) next.Replace(*bytes, true);
}

void Append(const std::string& path, std::string_view bytes) {
    CreateFoldersAbove(path);
    Descriptor file(path, O_WRONLY | O_CREAT | O_APPEND);
    file.Write(bytes);
    file.Close();
}

bool Claim(const std::string& path) {
    CreateFoldersAbove(path);
    Descriptor file(path, O_RDWR | O_CREAT, 0600);
    if (!file.Lock(false)) return false;
    file.Keep();
    return true;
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
