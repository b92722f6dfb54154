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
        FinishSaving();
    }

    /// Reason why the update has failed. Empty while it runs and after a success.
    std::string ErrorMessage;

    void Start();
    /// Cancels the update, and blocks until no thread accesses files any more. `m_isDone` stays false.
    void Stop();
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
        bool queued = false;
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
    /// Waits until the download has ended. Meanwhile, saves from time to time which files have arrived.
    engine::Task<> AwaitDownload();
    /// Makes the main thread call ProcessReports(), unless such a call is queued already. Call this on a
    /// worker thread, with `reports` locked.
    static void QueueProcessing(Reports& reports, const std::weak_ptr<AssetsUpdateAsync>& update);
    /// Processes the reports from the worker threads.
    void ProcessReports();
    /// Counts a part of an incomplete file as downloaded. `progress` is from 0 to 1.
    void CountIncompleteFile(const std::string& key, float progress);
    void CountArrivedFile(const std::string& key);
    /// Starts to write the version list on the device, if files have arrived since the last time. Does
    /// nothing while an earlier write is running: a later call then writes the new files. Also does nothing
    /// before the first file is replaced (see StartMark).
    void SaveVersionList();
    /// Waits until no write of the version list is running any more. Then calls FinishSaving().
    engine::Task<> AwaitSaving();
    /// Blocks until no write of the version list is running any more. If the last write has failed, stores
    /// its error in `m_listError`.
    void FinishSaving();
    void UpdateProgress();
    engine::Task<> FinishUpdate();
    /// Last part of StopAsync(): writes the version list with all files that have arrived, and then calls
    /// `onStopEnd`.
    static engine::Task<> EndStop(std::shared_ptr<AssetsUpdateAsync> self, std::function<void()> onStopEnd);

    const std::shared_ptr<HotfixUpdate> m_hotfixUpdate;
    std::shared_ptr<UpdateListDownloader> m_downloader;
    engine::TaskHandle m_task;

    const std::shared_ptr<Reports> reports = std::make_shared<Reports>();
    std::shared_ptr<StartMark> m_startMark;
    /// `m_incompleteFiles`: number of bytes that have arrived of each incomplete file, by the file's key.
    /// `m_incompleteBytes`: sum of these numbers.
    std::unordered_map<std::string, int64_t> m_incompleteFiles;
    int64_t m_incompleteBytes = 0;
    /// `m_hasUnsavedFiles`: whether files have arrived that the version list on the device doesn't contain
    /// yet. `m_saving`: the running write of this list.
    bool m_hasUnsavedFiles = false;
    std::shared_ptr<engine::BackgroundWork<void>> m_saving;
    /// Last error while writing the version list on the device.
    std::string m_listError;
    bool m_diskFull = false;
};

}  // namespace Telvo::APPFramework::Core
