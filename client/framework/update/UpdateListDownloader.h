#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "client/framework/update/DownloadWorker.h"
#include "engine/base/Event.h"
#include "engine/net/Url.h"
#include "engine/scene/Task.h"

namespace Telvo::APPFramework::Core {

/// Downloads a list of files on up to four threads.
///
/// If a file can't be downloaded, it's tried again after another file has succeeded. If all running downloads
/// fail, the whole download ends with the last error. Create and use this object on the main thread only. Its
/// destructor stops the download.
class UpdateListDownloader : public std::enable_shared_from_this<UpdateListDownloader> {
public:
    /// `check` decides from which addresses files may be downloaded. It's called on the worker threads.
    explicit UpdateListDownloader(UpdateItems updateList, engine::AddressCheck check = {});
    ~UpdateListDownloader();

    // The next four callbacks run on the worker threads. Set them before Start(). OnDownloadSuccessDel and
    // OnDownloadFailedDel run while the downloader is locked, so they must not call its functions.
    /// Called before a downloaded file replaces the old one. If the callback throws, the old file stays.
    std::function<void()> OnBeforeReplaceDel;
    std::function<void(const std::string& key, float progress)> OnDownloadProgressDel;
    std::function<void(const std::string& key)> OnDownloadSuccessDel;
    std::function<void(const std::string& key, const std::string& message)> OnDownloadFailedDel;

    void Start();
    /// Stops the download, and blocks until no thread accesses files any more. Keeps what has been downloaded
    /// so far for the next time.
    void Stop();
    /// Stops the download without blocking. Calls `onStopEnd` when no thread accesses files any more.
    void StopAsync(std::function<void()> onStopEnd);

    bool IsDone() const { return _isDone; }
    /// Returns the last error, or an empty text if another file has been downloaded since.
    std::string ErrorMessage() const;
    /// Returns whether the last error was a full disk.
    bool IsDiskFull() const;
    /// Returns whether a file is being verified.
    bool Busy() const { return _verifyingCount > 0; }

    // --- Called by the workers on their threads

    const engine::AddressCheck& UrlCheck() const { return m_urlCheck; }
    void OnDownloadProgress(const DownloadWorker& worker, float progress);
    void OnBeforeReplace() {
        if (OnBeforeReplaceDel) OnBeforeReplaceDel();
    }
    void OnDownloadCheckMD5Begin() { ++_verifyingCount; }
    void OnDownloadCheckMD5End() { --_verifyingCount; }
    void OnDownloadSuccess(const DownloadWorker& worker);
    void OnDownloadFailure(const DownloadWorker& worker, const std::exception& exception);
    void OnDownloadCancelled(const DownloadWorker& worker);

private:
    void DownloadFiles(std::unique_ptr<DownloadWorker> worker);
    std::unique_ptr<DownloadWorker> AssignNextFile();
    bool CancelDownloads();
    void JoinThreads();
    void Finish();
    static engine::Task<> rStopAsync(std::shared_ptr<UpdateListDownloader> self,
                                     std::function<void()> onStopEnd);

    const size_t _maxThreads;
    const engine::AddressCheck m_urlCheck;
    /// The files to download. Empty after Start().
    UpdateItems _updateList;

    /// Protects the members from here to `_diskFull`.
    mutable std::mutex _lock;
    /// Notified when a download has ended or all are stopped, for the threads that wait for their next file.
    std::condition_variable _changed;
    std::list<DownloadTask> _pendingTasks;
    /// The running downloads.
    std::vector<DownloadWorker*> _workers;
    /// Number of failed downloads since the last success.
    int _failCount = 0;
    std::string _errorMsg;
    bool _diskFull = false;
    /// Number of files that are being verified.
    std::atomic<int> _verifyingCount{0};
    std::atomic<bool> _isDone{false}, _stopping{false};

    std::vector<std::thread> _threads;
    engine::TaskHandle _stopTask;
    engine::Subscription _onAppQuitting;
};

}  // namespace Telvo::APPFramework::Core
