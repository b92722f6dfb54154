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

/// Throws a FileError for the system call that has just failed.
[[noreturn]] void ThrowErrno(const std::string& path) { throw FileError::FromErrno(errno, path); }

/// An open file. All functions throw a FileError if they fail, unless their comments say otherwise.
class Descriptor {
public:
    Descriptor(const std::string& path, int flags, unsigned mode = 0644)
        : m_path(path), m_number(open(path.c_str(), flags | O_CLOEXEC, mode)) {
        if (m_number < 0) ThrowErrno(path);
    }
    ~Descriptor() {
        if (m_number >= 0) close(m_number);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;

    /// Returns the number of bytes that were read, or 0 at the end of the file.
    size_t Read(char* buffer, size_t size) const {
        for (;;) {
            const ssize_t count = read(m_number, buffer, size);
            if (count >= 0) return static_cast<size_t>(count);
            if (errno != EINTR) ThrowErrno(m_path);
        }
    }
    void Write(std::string_view bytes) const {
        while (!bytes.empty()) {
            const ssize_t count = write(m_number, bytes.data(), bytes.size());
            if (count < 0 && errno != EINTR) ThrowErrno(m_path);
            if (count > 0) bytes.remove_prefix(static_cast<size_t>(count));
        }
    }
    /// Closes the file and throws if that fails. Some file systems report a full disk only at this point.
    void Close() {
        // Forget the number first: even if close() fails, the destructor mustn't call it again.
        const int number = std::exchange(m_number, -1);
        if (close(number) != 0) ThrowErrno(m_path);
    }

    /// Locks the file until it's closed or the process ends. If it's already locked, waits until it's free,
    /// or returns false if `wait` is false. On file systems without locks, always succeeds.
    bool Lock(bool wait = true) const {
        const int operation = wait ? LOCK_EX : LOCK_EX | LOCK_NB;
        while (flock(m_number, operation) != 0) {
            if (errno == EINTR) continue;
            const bool isLockedElsewhere = errno == EWOULDBLOCK;
            return !isLockedElsewhere;
        }
        return true;
    }
    /// Returns whether `path` still leads to this file. It doesn't after the file was renamed or removed.
    bool IsAt(const std::string& path) const {
        struct stat own, found;
        if (fstat(m_number, &own) != 0 || stat(path.c_str(), &found) != 0) return false;
        return own.st_ino == found.st_ino && own.st_dev == found.st_dev;
    }
    void Clear() const {
        if (ftruncate(m_number, 0) != 0) ThrowErrno(m_path);
    }
    /// Throws the errors that Close() would throw, such as a full disk, but keeps the file open and locked.
    void ThrowCloseErrors() const {
        const int duplicate = dup(m_number);
        if (duplicate < 0 || close(duplicate) != 0) ThrowErrno(m_path);
    }
    /// Blocks until all contents are on the disk, if the file system supports that.
    void Flush() const {
        if (fdatasync(m_number) == 0) return;
        const bool isUnsupported = errno == EINVAL;
        if (!isUnsupported) ThrowErrno(m_path);
    }
    /// Keeps the file open until the process ends, even after this object has been destroyed.
    void KeepOpen() { m_number = -1; }

private:
    std::string m_path;
    int m_number;
};

/// Creates the folders in which the file at `path` lies, if they are missing.
void CreateFoldersAbove(const std::string& path) {
    const std::string folder = fs::path(path).parent_path();
    if (!folder.empty()) CreateFolder(folder);
}

/// A temporary file that replaces the file at `path`. Only one writer in all processes can have it at a time.
class ReplacementFile {
public:
    /// Blocks while another writer has the temporary file.
    ReplacementFile(const std::string& path, unsigned mode) : m_path(path), m_temporaryPath(path + ".part") {
        CreateFoldersAbove(path);
        do {
            // All writers use the same temporary name, so the file of a killed writer is used again and
            // doesn't stay behind. O_NOFOLLOW: a link with this name could lead to any other file.
            m_file.emplace(m_temporaryPath, O_RDWR | O_CREAT | O_NOFOLLOW, mode);
            m_file->Lock();
            // If the previous writer has renamed or removed the file in the meantime, open a new one.
        } while (!m_file->IsAt(m_temporaryPath));
    }
    ~ReplacementFile() {
        if (!m_hasReplaced) unlink(m_temporaryPath.c_str());
    }

    /// Writes `bytes` and replaces the file at `path`. If `lasting` is true, even a power failure leaves
    /// either the complete old file or the complete new one.
    void Replace(std::string_view bytes, bool lasting) {
        m_file->Clear();  // a killed writer may have left its text there
        m_file->Write(bytes);
        // Some file systems report a full disk only when a file is closed. Keep the old file in that case.
        m_file->ThrowCloseErrors();
        if (lasting) m_file->Flush();
        Rename(m_temporaryPath, m_path);
        m_hasReplaced = true;
    }

private:
    const std::string m_path, m_temporaryPath;
    /// The temporary file. It's locked until the destructor closes it.
    std::optional<Descriptor> m_file;
    /// Whether the temporary file has been renamed to `m_path`.
    bool m_hasReplaced = false;
};

}  // namespace

bool Exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

uint64_t Size(const std::string& path) {
    struct stat status;
    const bool isFile = stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
    return isFile ? static_cast<uint64_t>(status.st_size) : 0;
}

std::string Read(const std::string& path) {
    const Descriptor file(path, O_RDONLY);
    // Reserve one byte more than the file's size, as room for the last read, which finds the end of the file.
    // Without this byte, the string would have to grow, which copies the whole file.
    std::string bytes(Size(path) + 1, '\0');

    size_t length = 0;
    // Read to the end, whatever the size was: the file may have grown, and some system files have size 0.
    for (;;) {
        const bool isFull = length == bytes.size();
        if (isFull) bytes.resize(length + 4096);
        const size_t count = file.Read(bytes.data() + length, bytes.size() - length);
        if (count == 0) break;
        length += count;
    }

    bytes.resize(length);
    return bytes;
}

void Write(const std::string& path, std::string_view bytes, unsigned mode) {
    ReplacementFile(path, mode).Replace(bytes, /*lasting=*/false);
}

void Change(const std::string& path, const std::function<std::optional<std::string>()>& change,
            unsigned mode) {
    // Other writers of this file wait as long as `replacement` exists.
    ReplacementFile replacement(path, mode);
    const std::optional<std::string> bytes = change();
    if (bytes) replacement.Replace(*bytes, /*lasting=*/true);
}

void Append(const std::string& path, std::string_view bytes) {
    CreateFoldersAbove(path);
    Descriptor file(path, O_WRONLY | O_CREAT | O_APPEND);
    file.Write(bytes);
    file.Close();  // throws if the disk is full, unlike the destructor
}

bool Lock(const std::string& path) {
    CreateFoldersAbove(path);
    constexpr unsigned OnlyForOwner = 0600;
    Descriptor file(path, O_RDWR | O_CREAT, OnlyForOwner);
    const bool isLocked = file.Lock(/*wait=*/false);
    if (!isLocked) return false;
    // Closing the file would unlock it.
    file.KeepOpen();
    return true;
}

void Rename(const std::string& from, const std::string& to) {
    if (rename(from.c_str(), to.c_str()) != 0) ThrowErrno(to);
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
    const bool isMissing = error == std::errc::no_such_file_or_directory;
    if (error && !isMissing) throw FileError::FromErrno(error.value(), folder);
    std::sort(paths.begin(), paths.end());
    return paths;
}

}  // namespace engine::files
