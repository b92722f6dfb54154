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

/// Loads the files of a plan on two to four threads.
///
/// A file that failed is tried again as long as others succeed; when the last running one fails, all ends
/// with its message. Made, started, asked and stopped on the main thread; its end stops it.
class UpdateListDownloader : public std::enable_shared_from_this<UpdateListDownloader> {
public:
    /// The check is asked for each address, on the worker threads.
    explicit UpdateListDownloader(UpdateItems updateList, engine::AddressCheck check = {});
    ~UpdateListDownloader();

    // Called on the worker threads; set them before the start. The last two run under the downloader's lock.
    /// Before a file takes its place. What it throws keeps the file from that.
    std::function<void()> OnReplaceDel;
    std::function<void(const std::string& key, float progress)> OnDownloadProgressDel;
    std::function<void(const std::string& key)> OnDownloadSuccessDel;
    std::function<void(const std::string& key, const std::string& message)> OnDownloadFailedDel;

    void Start();
    /// Blocks until no thread touches a file any more. What was loaded so far stays for the next time.
    void Stop();
    /// The same without blocking.
    void StopAsync(std::function<void()> onStopEnd);

    bool IsDone() const { return _isDone; }
    /// The last failure, unless a success came after it.
    std::string ErrorMessage() const;
    /// Whether that failure was a lack of space.
    bool DiskFull() const;
    /// A file is being verified.
    bool Busy() const { return _checkMD5Cnt > 0; }

    // --- For the workers, on their threads

    const engine::AddressCheck& Check() const { return m_check; }
    void OnDownloadProgress(const DownloadWorker& worker, float progress);
    void OnReplace() {
        if (OnReplaceDel) OnReplaceDel();
    }
    void OnDownloadCheckMD5Begin() { ++_checkMD5Cnt; }
    void OnDownloadCheckMD5End() { --_checkMD5Cnt; }
    void OnDownloadSuccess(const DownloadWorker& worker);
    void OnDownloadFailure(const DownloadWorker& worker, const std::exception& exception);
    void OnDownloadCancelled(const DownloadWorker& worker);

private:
    /// What each thread does: one file after the other, until all is done.
    void Work(std::unique_ptr<DownloadWorker> worker);
    /// The next pending file; under the lock.
    std::unique_ptr<DownloadWorker> HandOut();
    /// False when there was nothing to stop.
    bool BeginStop();
    void EndStop();
    void Finish();
    static engine::Task<> rStopAsync(std::shared_ptr<UpdateListDownloader> self,
                                     std::function<void()> onStopEnd);

    const size_t _maxWorker;
    const engine::AddressCheck m_check;
    /// Until the start.
    UpdateItems _updateList;

    /// Guards all below that isn't atomic.
    mutable std::mutex _lock;
    std::condition_variable _changed;
    std::list<DownloadTask> _pendingTasks;
    std::vector<DownloadWorker*> _workers;
    int _failCount = 0;
    std::string _errorMsg;
    bool _diskFull = false;
    std::atomic<int> _checkMD5Cnt{0};
    std::atomic<bool> _isDone{false}, _stopping{false};

    std::vector<std::thread> _threads;
    engine::TaskHandle stopAsync;
    engine::Subscription _onAppQuitting;
};

}  // namespace Telvo::APPFramework::Core
