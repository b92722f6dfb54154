#pragma once

#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "client/framework/update/VersionList.h"

namespace engine {
class HttpStream;
}

namespace Telvo::APPFramework::Core {

class UpdateListDownloader;

enum class TaskStatus { PENDING, DOWNLOADING, SUCCESS, FAILED, CANCELLED };

/// A file to download.
class DownloadTask {
public:
    DownloadTask(std::string key, UpdateItemInfo info) : _key(std::move(key)), _info(std::move(info)) {}

    TaskStatus Status() const { return _status; }
    void SetStatus(TaskStatus status) { _status = status; }
    const std::string& Key() const { return _key; }
    const std::string& RemoteUrl() const { return _info.NetPath; }
    const std::string& LocalPath() const { return _info.LocalPath; }
    const std::string& Md5() const { return _info.Md5; }
    /// Returns the file's size in bytes, or 0 if the version list doesn't contain the size.
    int64_t Size() const { return _info.Size; }

private:
    std::string _key;
    UpdateItemInfo _info;
    TaskStatus _status = TaskStatus::PENDING;
};

/// Downloads one file, in up to four attempts, and reports the result to its UpdateListDownloader.
///
/// A bundle whose name contains its checksum is written directly to its final path. If the download is
/// interrupted, it continues there later, even after a restart of the client. All other files are written to
/// a temporary file, and moved to their final path after they are verified, so an incomplete file never
/// appears there.
class DownloadWorker {
public:
    /// Timeout in milliseconds: for the response headers, and then again for each piece of the body.
    static inline int TIME_OUT = 5000;
    static constexpr int MAX_RETRY = 3;

    /// Creates a worker for `task`, and sets the task's status to DOWNLOADING.
    DownloadWorker(UpdateListDownloader& downloader, DownloadTask task);

    const DownloadTask& Task() const { return _task; }
    /// Downloads the file on the calling thread, and returns when the download is over.
    void Run();
    /// Aborts the running attempt and prevents further ones. Can be called from any thread.
    void Cancel();

private:
    class File;
    struct Attempt;

    void _Run();
    void TruncateIfDamaged(File& file);
    std::optional<uint64_t> RequestCompleteSize();
    void DownloadRest(File& file, Attempt& attempt);
    std::shared_ptr<engine::HttpStream> RequestRest(File& file);
    void Verify(const Attempt& attempt);
    bool IsCancelled();
    std::shared_ptr<engine::HttpStream> CreateRequest();

    UpdateListDownloader& _downloader;
    DownloadTask _task;
    std::mutex _lock;
    bool _cancelled = false;
    std::shared_ptr<engine::HttpStream> _request;
};

}  // namespace Telvo::APPFramework::Core
