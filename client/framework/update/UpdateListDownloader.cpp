#include "client/framework/update/UpdateListDownloader.h"

#include <algorithm>

#include "client/framework/App.h"
#include "client/framework/FileUtils.h"
#include "client/framework/LoggerUtils.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::Core {

using Utility::LoggerUtils;

UpdateListDownloader::UpdateListDownloader(UpdateItems updateList, engine::AddressCheck check)
    : _maxThreads(std::clamp(std::thread::hardware_concurrency(), 2u, 4u)),
      m_urlCheck(std::move(check)),
      _updateList(std::move(updateList)) {}

UpdateListDownloader::~UpdateListDownloader() {
    CancelDownloads();
    JoinThreads();
}

void UpdateListDownloader::Start() {
    if (_updateList.Empty()) {
        Finish();
        return;
    }
    _onAppQuitting = engine::Application::Get().OnQuit.Subscribe([this] {
        LoggerUtils::Log("Shutdown Download");
        Stop();
    });

    for (auto& [key, info] : _updateList) _pendingTasks.emplace_back(key, std::move(info));
    const size_t threadCount = std::min(_maxThreads, _updateList.Count());
    _updateList.Clear();

    // Give each thread its first file now. If the threads took it themselves, an early failure in one of
    // them would keep the others from starting: see DownloadFiles().
    std::lock_guard lock(_lock);
    for (size_t i = 0; i < threadCount; ++i)
        _threads.emplace_back(&UpdateListDownloader::DownloadFiles, this, AssignNextFile());
}

/// Takes the next file from the pending ones, and returns a worker that can download it. Call this only with
/// `_lock` locked.
std::unique_ptr<DownloadWorker> UpdateListDownloader::AssignNextFile() {
    auto worker = std::make_unique<DownloadWorker>(*this, std::move(_pendingTasks.front()));
    _pendingTasks.pop_front();
    _workers.push_back(worker.get());
    return worker;
}

/// Runs on each thread: downloads one file after the other, until all are done. `worker` has the first file.
void UpdateListDownloader::DownloadFiles(std::unique_ptr<DownloadWorker> worker) {
    while (true) {
        worker->Run();

        std::unique_lock lock(_lock);
        // The worker is still in the list only if its download was cancelled.
        std::erase(_workers, worker.get());
        _changed.wait(lock, [this] {
            // After a failure, start no other file until a running download has succeeded.
            const bool canStartNextFile = !_pendingTasks.empty() && _failCount == 0;
            return _isDone || _stopping || canStartNextFile;
        });
        if (_isDone || _stopping) return;
        worker = AssignNextFile();
    }
}

void UpdateListDownloader::OnDownloadProgress(const DownloadWorker& worker, float progress) {
    if (OnDownloadProgressDel) OnDownloadProgressDel(worker.Task().Key(), progress);
}

void UpdateListDownloader::OnDownloadSuccess(const DownloadWorker& worker) {
    LoggerUtils::Log("UpdateListDownloader OnDownloadSuccess " + worker.Task().Key());
    std::lock_guard lock(_lock);
    std::erase(_workers, &worker);
    // Report the file even if the download is being stopped: it's complete and verified, so it needn't be
    // downloaded again.
    if (OnDownloadSuccessDel) OnDownloadSuccessDel(worker.Task().Key());
    if (_stopping) return;

    // Forget earlier errors. The failed files are tried again.
    _failCount = 0;
    _errorMsg.clear();
    _diskFull = false;

    const bool hasAllFiles = _pendingTasks.empty() && _workers.empty();
    if (hasAllFiles) _isDone = true;
    _changed.notify_all();
}

void UpdateListDownloader::OnDownloadFailure(const DownloadWorker& worker, const std::exception& exception) {
    LoggerUtils::LogError("UpdateListDownloader OnDownloadFailure " + worker.Task().Key() + " " +
                          exception.what());
    std::lock_guard lock(_lock);
    std::erase(_workers, &worker);
    if (_stopping) return;

    // Try the file again later, if another download succeeds.
    _pendingTasks.push_back(worker.Task());
    ++_failCount;
    _errorMsg = exception.what();
    _diskFull = Utility::FileUtils::IsDiskFull(&exception);
    if (OnDownloadFailedDel) OnDownloadFailedDel(worker.Task().Key(), _errorMsg);

    // Give up if no other download is running that could still succeed.
    if (_workers.empty()) _isDone = true;
    _changed.notify_all();
}

void UpdateListDownloader::OnDownloadCancelled(const DownloadWorker& worker) {
    LoggerUtils::LogError("UpdateListDownloader OnDownloadCancelled " + worker.Task().Key());
}

std::string UpdateListDownloader::ErrorMessage() const {
    std::lock_guard lock(_lock);
    return _errorMsg;
}

bool UpdateListDownloader::IsDiskFull() const {
    std::lock_guard lock(_lock);
    return _diskFull;
}

// --- Stopping

void UpdateListDownloader::Stop() {
    LoggerUtils::Log("UpdateListDownloader Stop");
    CancelDownloads();
    JoinThreads();
}

/// Cancels all downloads, without waiting for their end. Returns false if there was nothing to cancel.
bool UpdateListDownloader::CancelDownloads() {
    std::lock_guard lock(_lock);
    _stopping = true;
    _changed.notify_all();
    const bool hasNothingToCancel = _pendingTasks.empty() && _workers.empty();
    if (hasNothingToCancel) return false;

    _pendingTasks.clear();
    for (DownloadWorker* worker : _workers) worker->Cancel();
    _errorMsg = "Stopped Manually";
    _diskFull = false;
    return true;
}

/// Blocks until all threads have ended. From then on, the download counts as done.
void UpdateListDownloader::JoinThreads() {
    for (std::thread& thread : _threads) thread.join();
    _threads.clear();
    _stopping = false;
    Finish();
}

void UpdateListDownloader::Finish() {
    _isDone = true;
    _onAppQuitting.End();
}

void UpdateListDownloader::StopAsync(std::function<void()> onStopEnd) {
    LoggerUtils::Log("UpdateListDownloader Stop");
    _stopTask.Stop();
    _stopTask = Utility::App::Instance()->StartTask(rStopAsync(shared_from_this(), std::move(onStopEnd)));
}

/// Cancels all downloads, waits until they have ended, then calls `onStopEnd`.
engine::Task<> UpdateListDownloader::rStopAsync(std::shared_ptr<UpdateListDownloader> self,
                                                std::function<void()> onStopEnd) {
    LoggerUtils::Log("UpdateListDownloader rStopAsync");
    const bool hasCancelled = self->CancelDownloads();
    if (hasCancelled) {
        // Wait here without blocking, so that JoinThreads() doesn't block for long.
        const auto haveAllEnded = [self] {
            std::lock_guard lock(self->_lock);
            return self->_workers.empty();
        };
        co_await engine::Until(haveAllEnded);
    }
    self->JoinThreads();
    if (onStopEnd) onStopEnd();
}

}  // namespace Telvo::APPFramework::Core
