#pragma once

#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <string>

#include "client/framework/update/VersionList.h"

namespace engine {
class HttpStream;
}

namespace Telvo::APPFramework::Core {

class UpdateListDownloader;

enum class TaskStatus { PENDING, DOWNLOADING, SUCCESS, FAILED, CANCELLED };

/// One file to load.
class DownloadTask {
public:
    DownloadTask(std::string key, UpdateItemInfo info) : _key(std::move(key)), _info(std::move(info)) {}

    TaskStatus Status() const { return _status; }
    void SetStatus(TaskStatus status) { _status = status; }
    const std::string& Key() const { return _key; }
    const std::string& RemoteUrl() const { return _info.NetPath; }
    const std::string& LocalPath() const { return _info.LocalPath; }
    const std::string& Md5() const { return _info.Md5; }
    /// 0 when the list doesn't say.
    int64_t Size() const { return _info.Size; }

private:
    std::string _key;
    UpdateItemInfo _info;
    TaskStatus _status = TaskStatus::PENDING;
};

/// Loads one file, in up to four attempts, and tells its downloader how it went.
///
/// A bundle whose name holds its checksum grows at its own place and is resumed there, also by a later run of
/// the client. Any other file is loaded beside its place and moved there once it is verified, so that nobody
/// ever finds half of it.
class DownloadWorker {
public:
    /// For the answer and for each piece of it, in milliseconds.
    static inline int TIME_OUT = 5000;
    static constexpr int MAX_RETRY = 3;

    /// The task counts as downloading from here on.
    DownloadWorker(UpdateListDownloader& downloader, DownloadTask task);

    const DownloadTask& Task() const { return _task; }
    /// On the calling thread, to the end.
    void Run();
    /// From any thread: the running attempt ends soon, and no other follows.
    void Cancel();

private:
    struct Attempt;

    void _Run();
    void Verify(const Attempt& attempt);
    /// Makes the request one that Cancel() aborts; throws when that has happened already.
    std::shared_ptr<engine::HttpStream> Request();

    UpdateListDownloader& _downloader;
    DownloadTask _task;
    std::mutex _lock;
    bool _cancelled = false;
    std::shared_ptr<engine::HttpStream> _request;
};

}  // namespace Telvo::APPFramework::Core
