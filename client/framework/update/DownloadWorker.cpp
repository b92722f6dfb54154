#include "client/framework/update/DownloadWorker.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <limits>

#include "client/framework/FileUtils.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/update/UpdateListDownloader.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"
#include "engine/net/HttpStream.h"

namespace Telvo::APPFramework::Core {

using Utility::LoggerUtils;

namespace {

constexpr size_t PieceSize = 4096;
constexpr int64_t HttpOk = 200, HttpPartialContent = 206;

/// Returns whether the path contains the name of a bundle with its checksum: "_", 32 lower-case hexadecimal
/// digits, ".bundle". The contents of such a file never change, so an interrupted download can be resumed.
bool IsResumable(const std::string& path) {
    constexpr std::string_view extension = ".bundle";
    constexpr size_t checksumSize = 32;
    const auto isLowerHexDigit = [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); };

    // Check the characters before each ".bundle" in the path.
    for (size_t end = path.find(extension); end != path.npos; end = path.find(extension, end + 1)) {
        const bool hasRoomForChecksum = end > checksumSize;
        if (!hasRoomForChecksum) continue;
        const size_t start = end - checksumSize;
        const bool hasUnderscore = path[start - 1] == '_';
        if (!hasUnderscore) continue;
        const std::string_view checksum = std::string_view(path).substr(start, checksumSize);
        if (std::all_of(checksum.begin(), checksum.end(), isLowerHexDigit)) return true;
    }
    return false;
}

/// Returns the progress from 0 to 1.
float ProgressOf(uint64_t doneBytes, uint64_t totalBytes) {
    return totalBytes == 0 ? 1 : static_cast<float>(doneBytes) / static_cast<float>(totalBytes);
}

}  // namespace

/// A file to append to. Bytes aren't buffered in this process, so none are lost if the process is killed.
class DownloadWorker::File {
public:
    /// Opens the file. Creates the file and its parent folders if they don't exist.
    explicit File(const std::string& path) : m_path(path), m_file(Open(path)) {
        const bool lacksFolder = m_file < 0 && errno == ENOENT;
        if (lacksFolder) {
            engine::files::CreateFolder(std::filesystem::path(path).parent_path());
            m_file = Open(path);
        }
        struct stat status;
        if (m_file < 0 || fstat(m_file, &status) != 0) ThrowFileError();
        m_size = static_cast<uint64_t>(status.st_size);
    }
    ~File() { close(m_file); }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    uint64_t Size() const { return m_size; }
    /// Deletes the file's contents, so that the download starts from the beginning.
    void Truncate() {
        if (m_size > 0 && ftruncate(m_file, 0) != 0) ThrowFileError();
        m_size = 0;
    }
    /// Blocks until the file's contents are on the disk. Returns false if the disk has lost some of them.
    ///
    /// The system reports a loss only once, maybe to an earlier process. So this also drops the file from the
    /// system's cache: Verify() then computes the checksum of what is really on the disk.
    bool Sync() {
        // EINVAL only means that this kind of file can't be synced.
        const bool isIntact = fdatasync(m_file) == 0 || errno == EINVAL;
        constexpr off_t WholeFile = 0;
        posix_fadvise(m_file, /*offset=*/0, WholeFile, POSIX_FADV_DONTNEED);
        return isIntact;
    }
    void Append(const char* bytes, size_t count) {
        // Call write() until all bytes are written: it may write fewer, or be interrupted by a signal.
        while (count > 0) {
            const ssize_t written = write(m_file, bytes, count);
            const bool wasInterrupted = written < 0 && errno == EINTR;
            if (wasInterrupted) continue;
            if (written < 0) ThrowFileError();
            bytes += written;
            count -= static_cast<size_t>(written);
            m_size += static_cast<uint64_t>(written);
        }
    }

private:
    static int Open(const std::string& path) {
        return open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
    }
    [[noreturn]] void ThrowFileError() const { throw engine::FileError::FromErrno(errno, m_path); }

    const std::string m_path;
    int m_file;
    uint64_t m_size = 0;
};

struct DownloadWorker::Attempt {
    /// Path to write to: the final path for a resumable bundle, the path of a temporary file for all others.
    std::string path;
    /// Size of the complete file in bytes. The largest value means that it isn't known yet.
    uint64_t completeSize = std::numeric_limits<uint64_t>::max();
};

DownloadWorker::DownloadWorker(UpdateListDownloader& downloader, DownloadTask task)
    : _downloader(downloader), _task(std::move(task)) {
    _task.SetStatus(TaskStatus::DOWNLOADING);
}

void DownloadWorker::Cancel() {
    std::lock_guard lock(_lock);
    _cancelled = true;
    if (_request) _request->Abort();
}

/// Creates a request that Cancel() aborts. Throws a NetworkError if Cancel() has been called already.
std::shared_ptr<engine::HttpStream> DownloadWorker::CreateRequest() {
    std::lock_guard lock(_lock);
    if (_cancelled) throw engine::NetworkError("The request was aborted");
    const std::chrono::milliseconds timeout(TIME_OUT);
    _request = std::make_shared<engine::HttpStream>(timeout, _downloader.UrlCheck());
    return _request;
}

bool DownloadWorker::IsCancelled() {
    std::lock_guard lock(_lock);
    return _cancelled;
}

void DownloadWorker::Run() {
    for (int retriesLeft = MAX_RETRY; retriesLeft >= 0; --retriesLeft) {
        try {
            _Run();  // one attempt
            _task.SetStatus(TaskStatus::SUCCESS);
            _downloader.OnDownloadSuccess(*this);
            return;
        } catch (const std::exception& error) {
            if (IsCancelled()) {
                _task.SetStatus(TaskStatus::CANCELLED);
                _downloader.OnDownloadCancelled(*this);
                return;
            }
            // Don't try again if the disk is full: that doesn't change by itself, and the user has to know.
            const bool hasFailed = retriesLeft == 0 || Utility::FileUtils::IsDiskFull(&error);
            if (hasFailed) {
                _task.SetStatus(TaskStatus::FAILED);
                _downloader.OnDownloadFailure(*this, error);
                return;
            }
        }
    }
}

/// Makes one attempt to download the file. Throws if it fails.
void DownloadWorker::_Run() {
    // Write a resumable bundle directly to its final path, where a later attempt can continue. Write any
    // other file to a new temporary one.
    const bool isResumable = IsResumable(_task.LocalPath());
    Attempt attempt{.path = isResumable ? _task.LocalPath() : _task.LocalPath() + ".part"};
    File file(attempt.path);
    if (!isResumable) file.Truncate();

    // Continue an earlier download if its file is intact and not longer than the server's.
    if (file.Size() > 0) TruncateIfDamaged(file);
    if (file.Size() > 0) {
        const std::optional<uint64_t> completeSize = RequestCompleteSize();
        const bool canContinue = completeSize && file.Size() <= *completeSize;
        if (!canContinue) file.Truncate();
        if (completeSize) attempt.completeSize = *completeSize;
    }
    // If the complete size isn't known, `completeSize` is larger than any file, so this downloads the file.
    if (file.Size() < attempt.completeSize) DownloadRest(file, attempt);
    Verify(attempt);

    // Replace the old file by the temporary one. A resumable bundle never replaces an old version: its
    // name contains its checksum, so each version has another name.
    if (!isResumable) {
        _downloader.OnBeforeReplace();
        engine::files::Rename(attempt.path, _task.LocalPath());
    }
    _downloader.OnDownloadProgress(*this, 1);
}

/// Empties a file from an interrupted download if the disk has lost a part of it.
void DownloadWorker::TruncateIfDamaged(File& file) {
    // Report the wait for the disk as verifying, so that a slow disk isn't mistaken for a server that doesn't
    // respond.
    _downloader.OnDownloadCheckMD5Begin();
    const bool isIntact = file.Sync();
    _downloader.OnDownloadCheckMD5End();
    if (!isIntact) file.Truncate();
}

/// Asks the server for the size of the complete file. If the server doesn't tell it, returns the size from
/// the version list, or std::nullopt if that doesn't contain the size either.
std::optional<uint64_t> DownloadWorker::RequestCompleteSize() {
    const auto head = CreateRequest();
    try {
        head->Open({.method = "HEAD", .url = _task.RemoteUrl(), .secureOnly = true});
    } catch (const engine::NetworkError& error) {
        // Servers that don't support HEAD requests respond with an error status. That's handled below.
        const bool hasResponse = error.Status() != 0;
        if (!hasResponse) throw;
    }

    if (head->Status() == HttpOk && head->Length()) return *head->Length();
    if (_task.Size() > 0) return static_cast<uint64_t>(_task.Size());
    return std::nullopt;
}

/// Requests what is missing in `file`. If the server sends the whole file instead, empties `file`.
std::shared_ptr<engine::HttpStream> DownloadWorker::RequestRest(File& file) {
    const auto stream = CreateRequest();
    engine::HttpCall call{.url = _task.RemoteUrl(), .secureOnly = true};
    if (file.Size() > 0) call.SetRange(file.Size());
    stream->Open(std::move(call));
    LoggerUtils::Log("UpdateListDownloader GetResponse " + _task.Key());
    const bool hasContent = stream->Status() == HttpOk || stream->Status() == HttpPartialContent;
    if (!hasContent) throw std::runtime_error("download failed");

    // The server may send the whole file (offset 0), although only the missing part was requested.
    if (stream->Offset() == 0) file.Truncate();
    if (stream->Offset() != file.Size()) throw engine::NetworkError("The response begins at the wrong byte");
    return stream;
}

/// Downloads what is missing in `file`.
void DownloadWorker::DownloadRest(File& file, Attempt& attempt) {
    const auto stream = RequestRest(file);
    // This is 0 if the version list doesn't contain the file's size.
    const auto listedSize = static_cast<uint64_t>(_task.Size());
    // If the response contains the whole file, its length is the file's size.
    if (file.Size() == 0) attempt.completeSize = stream->Length().value_or(listedSize);
    _downloader.OnDownloadProgress(*this, ProgressOf(file.Size(), attempt.completeSize));

    const uint64_t maxSize = listedSize > 0 ? listedSize : attempt.completeSize;
    char piece[PieceSize];
    while (const size_t count = stream->Read(piece, sizeof piece)) {
        file.Append(piece, count);
        // Stop if the file becomes longer than it should be. It's wrong anyway, and might fill the disk.
        if (file.Size() > maxSize) break;
        _downloader.OnDownloadProgress(*this, ProgressOf(file.Size(), attempt.completeSize));
    }
}

/// Throws if the downloaded file doesn't have the right size and checksum.
void DownloadWorker::Verify(const Attempt& attempt) {
    const uint64_t size = engine::files::Size(attempt.path);
    // This is 0 if the version list doesn't contain the file's size.
    const auto listedSize = static_cast<uint64_t>(_task.Size());
    const bool isComplete = size == attempt.completeSize && (listedSize == 0 || size == listedSize);
    if (!isComplete) {
        LoggerUtils::LogError("UpdateListDownloader " + _task.Key() + " 文件下载失败");
        // Keep a file that is too short: if it's a bundle, the next attempt downloads only the rest.
        const bool isTooShort = size < attempt.completeSize && (listedSize == 0 || size <= listedSize);
        if (!isTooShort) std::remove(attempt.path.c_str());
        throw std::runtime_error("download failed");
    }

    // Report the verification, so that the pause in the progress isn't mistaken for a stuck download.
    _downloader.OnDownloadCheckMD5Begin();
    const bool hasRightChecksum = Utility::FileUtils::CheckFileMD5(attempt.path, _task.Md5());
    _downloader.OnDownloadCheckMD5End();
    if (!hasRightChecksum) {
        LoggerUtils::LogError("UpdateListDownloader " + _task.Key() + " 文件MD5校验失败");
        std::remove(attempt.path.c_str());
        throw std::runtime_error("MD5 check failed");
    }
}

}  // namespace Telvo::APPFramework::Core
