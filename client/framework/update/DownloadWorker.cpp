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

/// A file to append to. Bytes aren't buffered in this process, so none are lost if the process is killed.
class GrowingFile {
public:
    /// Opens the file. Creates the file and its parent folders if they don't exist.
    explicit GrowingFile(const std::string& path) : m_path(path), m_file(Open(path)) {
        if (m_file < 0 && errno == ENOENT) {
            engine::files::CreateFolder(std::filesystem::path(path).parent_path());
            m_file = Open(path);
        }
        struct stat status;
        if (m_file < 0 || fstat(m_file, &status) != 0) ThrowFileError();
        m_size = static_cast<uint64_t>(status.st_size);
    }
    ~GrowingFile() { close(m_file); }
    GrowingFile(const GrowingFile&) = delete;
    GrowingFile& operator=(const GrowingFile&) = delete;

    uint64_t Size() const { return m_size; }
    void Restart() {
        if (m_size > 0 && ftruncate(m_file, 0) != 0) ThrowFileError();
        m_size = 0;
    }
    /// Blocks until the file's contents are on the disk. Returns false if the disk has lost some of them.
    ///
    /// The system reports such a loss only once, maybe to an earlier process. So this also drops the file
    /// from the system's cache: the checksum is then computed from what is really on the disk.
    bool Sync() {
        const bool kept = fdatasync(m_file) == 0 || errno == EINVAL;
        posix_fadvise(m_file, 0, 0, POSIX_FADV_DONTNEED);
        return kept;
    }
    void Append(const char* bytes, size_t count) {
        while (count > 0) {
            const ssize_t written = write(m_file, bytes, count);
            if (written < 0 && errno == EINTR) continue;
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

/// Returns whether the file is a bundle with its checksum in its name: "_", 32 lower-case hexadecimal digits,
/// ".bundle". The contents of such a file never change, so an interrupted download can continue later.
bool IsResumable(const std::string& path) {
    constexpr std::string_view end = ".bundle";
    for (size_t at = path.find(end); at != path.npos; at = path.find(end, at + 1)) {
        if (at < 33 || path[at - 33] != '_') continue;
        const auto digits = path.begin() + static_cast<ptrdiff_t>(at) - 32;
        if (std::all_of(digits, digits + 32,
                        [](char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); }))
            return true;
    }
    return false;
}

float Part(uint64_t done, uint64_t total) {
    return total == 0 ? 1 : static_cast<float>(done) / static_cast<float>(total);
}

}  // namespace

struct DownloadWorker::Attempt {
    /// Path to write to: the final path for a resumable bundle, the path of a temporary file for all others.
    std::string path;
    /// Size of the complete file in bytes. The largest value means that it isn't known yet.
    uint64_t total = std::numeric_limits<uint64_t>::max();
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

std::shared_ptr<engine::HttpStream> DownloadWorker::Request() {
    std::lock_guard lock(_lock);
    if (_cancelled) throw engine::NetworkError("The request was aborted");
    return _request =
               std::make_shared<engine::HttpStream>(std::chrono::milliseconds(TIME_OUT), _downloader.Check());
}

void DownloadWorker::Run() {
    for (int left = MAX_RETRY; true; --left) {
        try {
            _Run();
            _task.SetStatus(TaskStatus::SUCCESS);
            return _downloader.OnDownloadSuccess(*this);
        } catch (const std::exception& error) {
            const bool cancelled = [this] {
                std::lock_guard lock(_lock);
                return _cancelled;
            }();
            // Don't try again if the disk is full: that doesn't change by itself, and the user has to know.
            if (!cancelled && left > 0 && !Utility::FileUtils::IsDiskFull(&error)) continue;
            _task.SetStatus(cancelled ? TaskStatus::CANCELLED : TaskStatus::FAILED);
            return cancelled ? _downloader.OnDownloadCancelled(*this)
                             : _downloader.OnDownloadFailure(*this, error);
        }
    }
}

void DownloadWorker::_Run() {
    const bool resumable = IsResumable(_task.LocalPath());
    Attempt attempt{resumable ? _task.LocalPath() : _task.LocalPath() + ".part"};
    const uint64_t listed = static_cast<uint64_t>(_task.Size());
    GrowingFile file(attempt.path);
    if (!resumable) file.Restart();
    if (file.Size() > 0) {
        // Report the wait for the disk as verifying, so that a slow disk isn't mistaken for a server that
        // doesn't respond.
        _downloader.OnDownloadCheckMD5Begin();
        const bool kept = file.Sync();
        _downloader.OnDownloadCheckMD5End();
        if (!kept) file.Restart();
    }

    if (file.Size() > 0) {
        const auto head = Request();
        try {
            head->Open({.method = "HEAD", .url = _task.RemoteUrl(), .secureOnly = true});
        } catch (const engine::NetworkError& error) {
            if (error.Status() == 0) throw;
        }
        // Some servers don't support HEAD requests. In that case, use the size from the version list.
        if (head->Status() == 200 && head->Length())
            attempt.total = *head->Length();
        else if (listed > 0)
            attempt.total = listed;
        else
            file.Restart();
        if (file.Size() > attempt.total) file.Restart();
    }
    if (file.Size() < attempt.total) {
        const auto stream = Request();
        engine::HttpCall call{.url = _task.RemoteUrl(), .secureOnly = true};
        if (file.Size() > 0) call.SetRange(file.Size());
        stream->Open(std::move(call));
        LoggerUtils::Log("UpdateListDownloader GetResponse " + _task.Key());
        if (stream->Status() != 200 && stream->Status() != 206) throw std::runtime_error("download failed");
        // Start the file again if the server sends all of it (offset 0), although only the missing part was
        // requested.
        if (stream->Offset() == 0) file.Restart();
        if (stream->Offset() != file.Size())
            throw engine::NetworkError("The response begins at the wrong byte");
        if (file.Size() == 0) attempt.total = stream->Length().value_or(listed);
        _downloader.OnDownloadProgress(*this, Part(file.Size(), attempt.total));
        const uint64_t most = listed > 0 ? listed : attempt.total;
        char piece[PieceSize];
        while (const size_t count = stream->Read(piece, sizeof piece)) {
            file.Append(piece, count);
            // Stop if the file becomes longer than it should be. It's wrong anyway, and might fill the disk.
            if (file.Size() > most) break;
            _downloader.OnDownloadProgress(*this, Part(file.Size(), attempt.total));
        }
    }
    Verify(attempt);
    if (!resumable) {
        _downloader.OnReplace();
        engine::files::Rename(attempt.path, _task.LocalPath());
    }
    _downloader.OnDownloadProgress(*this, 1);
}

void DownloadWorker::Verify(const Attempt& attempt) {
    const uint64_t size = engine::files::Size(attempt.path);
    const uint64_t listed = static_cast<uint64_t>(_task.Size());
    const bool whole = size == attempt.total && (listed == 0 || size == listed);
    bool same = false;
    if (whole) {
        _downloader.OnDownloadCheckMD5Begin();
        same = Utility::FileUtils::CheckFileMD5(attempt.path, _task.Md5());
        _downloader.OnDownloadCheckMD5End();
    }
    if (same) return;
    LoggerUtils::LogError("UpdateListDownloader " + _task.Key() + " " +
                          (whole ? "文件MD5校验失败" : "文件下载失败"));
    // Keep a file that is too short: if it's a bundle, the next attempt downloads only the rest.
    if (size >= attempt.total || (listed > 0 && size > listed)) std::remove(attempt.path.c_str());
    throw std::runtime_error(whole ? "MD5 check failed" : "download failed");
}

}  // namespace Telvo::APPFramework::Core
