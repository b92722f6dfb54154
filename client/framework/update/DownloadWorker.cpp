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

/// A file that grows at its end. Every byte is the system's at once, so that a killed process loses none.
class GrowingFile {
public:
    /// Makes the folders above when they are missing.
    explicit GrowingFile(const std::string& path) : m_path(path), m_file(Open(path)) {
        if (m_file < 0 && errno == ENOENT) {
            engine::files::CreateFolder(std::filesystem::path(path).parent_path());
            m_file = Open(path);
        }
        struct stat status;
        if (m_file < 0 || fstat(m_file, &status) != 0) Fail();
        m_size = static_cast<uint64_t>(status.st_size);
    }
    ~GrowingFile() { close(m_file); }
    GrowingFile(const GrowingFile&) = delete;
    GrowingFile& operator=(const GrowingFile&) = delete;

    uint64_t Size() const { return m_size; }
    void Restart() {
        if (m_size > 0 && ftruncate(m_file, 0) != 0) Fail();
        m_size = 0;
    }
    /// Waits until the disk has it. False when it has lost some: it tells of that only once, and whoever
    /// heard it may be gone, so what is in memory doesn't count either.
    bool Settle() {
        const bool kept = fdatasync(m_file) == 0 || errno == EINVAL;
        posix_fadvise(m_file, 0, 0, POSIX_FADV_DONTNEED);
        return kept;
    }
    void Append(const char* bytes, size_t count) {
        while (count > 0) {
            const ssize_t written = write(m_file, bytes, count);
            if (written < 0 && errno == EINTR) continue;
            if (written < 0) Fail();
            bytes += written;
            count -= static_cast<size_t>(written);
            m_size += static_cast<uint64_t>(written);
        }
    }

private:
    static int Open(const std::string& path) {
        return open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
    }
    [[noreturn]] void Fail() const { throw engine::FileError::FromErrno(errno, m_path); }

    const std::string m_path;
    int m_file;
    uint64_t m_size = 0;
};

/// "_", 32 lower-case hexadecimal digits, ".bundle": such a file never changes under its name.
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
    /// Where the bytes go; the file's own place for a bundle.
    std::string path;
    /// How long the file has to be.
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
            // A full disk doesn't empty itself, and the user has to hear of it.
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
        // A slow disk is no silent server.
        _downloader.OnDownloadCheckMD5Begin();
        const bool kept = file.Settle();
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
        // Some servers don't answer this; then the list has to do.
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
        // A server that ignores the range sends everything from the start.
        if (stream->Offset() == 0) file.Restart();
        if (stream->Offset() != file.Size()) throw engine::NetworkError("The answer begins at another byte");
        if (file.Size() == 0) attempt.total = stream->Length().value_or(listed);
        _downloader.OnDownloadProgress(*this, Part(file.Size(), attempt.total));
        const uint64_t most = listed > 0 ? listed : attempt.total;
        char piece[PieceSize];
        while (const size_t count = stream->Read(piece, sizeof piece)) {
            file.Append(piece, count);
            // What is longer than it may be would only fill the disk.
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
    // A short file is resumed by the next attempt.
    if (size >= attempt.total || (listed > 0 && size > listed)) std::remove(attempt.path.c_str());
    throw std::runtime_error(whole ? "MD5 check failed" : "download failed");
}

}  // namespace Telvo::APPFramework::Core
