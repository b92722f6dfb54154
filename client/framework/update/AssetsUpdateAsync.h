#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/framework/CheckProcedure.h"
#include "client/framework/update/HotfixUpdate.h"
#include "client/framework/update/UpdateListDownloader.h"

namespace Telvo::APPFramework::Core {

/// Runs one update: downloads the files that the version check has found. Meanwhile, it keeps the version
/// list on the device up to date (the list of the package's files and their checksums). At the end, it
/// replaces that list by the one from the server. Main thread only.
class AssetsUpdateAsync : public Utility::CheckProcedure,
                          public std::enable_shared_from_this<AssetsUpdateAsync> {
public:
    explicit AssetsUpdateAsync(std::shared_ptr<HotfixUpdate> checkUpdate);
    ~AssetsUpdateAsync() override {
        m_task.Stop();
        FinishListWrite();
    }

    /// Reason why the update has failed. Empty while it runs and after a success.
    std::string ErrorMessage;

    void Start();
    /// Cancels the update, and blocks until no thread accesses files any more. `m_isDone` stays false.
    void Stop();
    /// Cancels the update without blocking. Calls `onStopEnd` when no thread accesses files any more.
    void StopAsync(std::function<void()> onStopEnd);
    /// Returns whether a file is being verified or the version list is being written. Writing the list is the
    /// last step, which may take long on a slow disk.
    bool Busy() const {
        return m_downloader && !m_isDone && (m_downloader->Busy() || m_downloader->IsDone());
    }

private:
    /// Reports from the worker threads that ProcessReports() hasn't processed yet.
    struct Reports {
        std::mutex lock;
        std::unordered_map<std::string, float> progress;
        std::vector<std::string> arrived;
        /// Whether a call of ProcessReports() is already queued for the main thread.
        bool isProcessingQueued = false;
    };
    /// Marks the update as begun in the version list on the device, just before the first file is replaced.
    /// If the update is interrupted, the mark tells later that the package may have files of two versions. An
    /// update that replaces no files sets no mark.
    struct StartMark {
        std::mutex lock;
        std::function<void()> write;
        std::atomic<bool> isWritten{false};
    };

    engine::Task<> StartUpdate();
    void StartDownload();
    void SubscribeToDownloader();
    engine::Task<> AwaitDownload();
    static void QueueProcessing(Reports& reports, const std::weak_ptr<AssetsUpdateAsync>& update);
    void ProcessReports();
    void CountIncompleteFile(const std::string& key, float progress);
    void CountArrivedFile(const std::string& key);
    void SaveVersionList();
    engine::Task<> AwaitListWrite();
    void FinishListWrite();
    void UpdateProgress();
    engine::Task<> FinishUpdate();
    static engine::Task<> SaveListAfterStop(std::shared_ptr<AssetsUpdateAsync> self,
                                            std::function<void()> onStopEnd);

    const std::shared_ptr<HotfixUpdate> m_hotfixUpdate;
    std::shared_ptr<UpdateListDownloader> m_downloader;
    engine::TaskHandle m_task;

    const std::shared_ptr<Reports> reports = std::make_shared<Reports>();
    std::shared_ptr<StartMark> m_startMark;
    /// `m_incompleteFiles`: number of bytes that have arrived of each incomplete file, by the file's key.
    /// `m_incompleteBytes`: sum of these numbers.
    std::unordered_map<std::string, int64_t> m_incompleteFiles;
    int64_t m_incompleteBytes = 0;
    /// `m_hasUnlistedFiles`: whether files have arrived that the version list on the device doesn't contain
    /// yet. `m_listWrite`: the running write of this list.
    bool m_hasUnlistedFiles = false;
    std::shared_ptr<engine::BackgroundWork<void>> m_listWrite;
    /// Last error while writing the version list on the device.
    std::string m_listWriteError;
    bool m_diskFull = false;
};

}  // namespace Telvo::APPFramework::Core
