#include "client/framework/update/AssetsUpdateAsync.h"

#include "client/framework/App.h"
#include "client/framework/FileUtils.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/Loom.h"
#include "engine/base/Errors.h"
#include "engine/scene/AwaitableCallback.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::APPFramework::Core {

AssetsUpdateAsync::AssetsUpdateAsync(std::shared_ptr<HotfixUpdate> checkUpdate)
    : m_hotfixUpdate(std::move(checkUpdate)) {}

void AssetsUpdateAsync::Start() { m_task = Utility::App::Instance()->StartTask(StartUpdate()); }

/// The whole update, from the start to its end.
engine::Task<> AssetsUpdateAsync::StartUpdate() {
    if (!m_hotfixUpdate || !m_hotfixUpdate->m_isDone) {
        ErrorMessage = "The version check hasn't finished";
        m_isDone = true;
        co_return;
    }
    // An update that was stopped reserves the files for as long as it may still access them.
    while (m_hotfixUpdate->AreFilesReserved()) co_await engine::NextFrame();

    // Try at most four versions. Otherwise, this might never end: if the server's caches contain different
    // version lists, each request might find another new version.
    for (int triesLeft = 4; triesLeft > 0; --triesLeft) {
        StartDownload();
        co_await AwaitDownload();

        const bool hasAllFiles = m_downloader->ErrorMessage().empty();
        const bool cannotWrite = m_downloader->IsDiskFull() || !m_listWriteError.empty();
        if (hasAllFiles || cannotWrite) break;

        // The download may have failed because a new version was published meanwhile, which replaces files on
        // the server. If so, try again with the new version.
        engine::Task<bool> switchVersion = m_hotfixUpdate->SwitchToNewVersion();
        const bool hasNewVersion = co_await std::move(switchVersion);
        if (!hasNewVersion) break;

        // Show the progress 0 for one frame, so that observers such as CheckTimeout notice that the download
        // starts again.
        process = 0;
        co_await engine::NextFrame();
    }
    co_await FinishUpdate();

    // Keep this object alive: a handler of the message may release the last reference to it.
    const auto self = shared_from_this();
    if (m_diskFull) engine::MessageBus::Get().Post("OnDiskFull", true);
    // Callers check once a frame. So they still see the final progress before the update counts as done.
    co_await engine::NextFrame();
    m_isDone = true;
}

void AssetsUpdateAsync::StartDownload() {
    UpdateItems updateList = m_hotfixUpdate->GetUpdateList();
    Utility::LoggerUtils::Log("##### down load file length:" + std::to_string(updateList.Count()));
    m_incompleteFiles.clear();
    m_incompleteBytes = 0;

    // BeginUpdate() returns a function that marks the update as begun in the version list on the device. It's
    // called just before the first file is replaced.
    m_startMark = std::make_shared<StartMark>();
    m_startMark->write = m_hotfixUpdate->BeginUpdate(updateList);

    m_downloader = std::make_shared<UpdateListDownloader>(std::move(updateList),
                                                          m_hotfixUpdate->Package().GetUrlCheck());
    SubscribeToDownloader();
    m_downloader->Start();
}

void AssetsUpdateAsync::SubscribeToDownloader() {
    // These two callbacks run on the worker threads, so they only store what happens, for ProcessReports().
    const std::weak_ptr<AssetsUpdateAsync> self = weak_from_this();
    const auto onProgress = [reports = reports, self](const std::string& key, float progress) {
        std::lock_guard lock(reports->lock);
        reports->progress[key] = progress;
        QueueProcessing(*reports, self);
    };
    const auto onSuccess = [reports = reports, self](const std::string& key) {
        std::lock_guard lock(reports->lock);
        reports->arrived.push_back(key);
        QueueProcessing(*reports, self);
    };
    m_downloader->OnDownloadProgressDel = onProgress;
    m_downloader->OnDownloadSuccessDel = onSuccess;

    // Before the first file is replaced, write the start mark. If the update is interrupted, the mark tells
    // that the package may have files of two versions.
    m_downloader->OnBeforeReplaceDel = [mark = m_startMark] {
        // Several threads may get here at the same time. All wait until the mark is written.
        std::lock_guard lock(mark->lock);
        if (mark->isWritten) return;
        mark->write();
        mark->isWritten = true;
    };
}

/// Makes the main thread call ProcessReports(), unless such a call is queued already. Call this on a worker
/// thread, with `reports` locked.
void AssetsUpdateAsync::QueueProcessing(Reports& reports, const std::weak_ptr<AssetsUpdateAsync>& update) {
    if (reports.isProcessingQueued) return;
    reports.isProcessingQueued = true;
    VR::Loom::QueueOnMainThread([update] {
        if (const auto self = update.lock()) self->ProcessReports();
    });
}

/// Waits until the download has ended. Meanwhile, saves from time to time which files have arrived.
engine::Task<> AssetsUpdateAsync::AwaitDownload() {
    while (!m_downloader->IsDone()) {
        SaveVersionList();
        // Seconds between two writes of the version list. Before each write, the disk has to store all files
        // that have arrived, which slows the download down.
        constexpr double Pause = 0.25;
        co_await engine::UntilOrTimeout(Pause, [this] { return m_downloader->IsDone(); });
    }
    ProcessReports();
    co_await AwaitListWrite();
}

/// Counts what the worker threads have downloaded since the last call.
void AssetsUpdateAsync::ProcessReports() {
    // Take the reports, so that the worker threads can write new ones meanwhile.
    std::unordered_map<std::string, float> progress;
    std::vector<std::string> arrived;
    {
        std::lock_guard lock(reports->lock);
        progress.swap(reports->progress);
        arrived.swap(reports->arrived);
        reports->isProcessingQueued = false;
    }

    for (const auto& [key, fraction] : progress) CountIncompleteFile(key, fraction);
    for (const std::string& key : arrived) CountArrivedFile(key);
    if (!arrived.empty()) m_hasUnlistedFiles = true;
    UpdateProgress();
}

/// Counts the part of an incomplete file that has arrived. `progress` is from 0 to 1.
void AssetsUpdateAsync::CountIncompleteFile(const std::string& key, float progress) {
    const int64_t size = m_hotfixUpdate->NetworkList.At(key).Size;
    const auto arrivedBytes = static_cast<int64_t>(progress * static_cast<float>(size));

    // Replace the number that was counted for this file before.
    int64_t& countedBytes = m_incompleteFiles[key];
    m_incompleteBytes += arrivedBytes - countedBytes;
    countedBytes = arrivedBytes;
}

/// Counts a complete file as downloaded, and adds it to the version list.
void AssetsUpdateAsync::CountArrivedFile(const std::string& key) {
    // The file is complete now, so don't count it among the incomplete ones any more.
    const auto found = m_incompleteFiles.find(key);
    if (found != m_incompleteFiles.end()) {
        m_incompleteBytes -= found->second;
        m_incompleteFiles.erase(found);
    }
    m_hotfixUpdate->CurrentDownloadSize += m_hotfixUpdate->NetworkList.At(key).Size;
    m_hotfixUpdate->UpdateLocalList(key);
}

/// Starts to write the version list on the device, so that the next update knows which files have arrived.
/// Does nothing if no files have arrived since the last time, or before the first file is replaced (see
/// StartMark). Also does nothing while an earlier write is running: a later call then writes the new files.
void AssetsUpdateAsync::SaveVersionList() {
    if (!m_hasUnlistedFiles) return;
    // Don't save the list before the first file is replaced: it may mark the package as unfinished, although
    // the old version can still be used.
    const bool hasReplacedFiles = m_startMark->isWritten;
    if (!hasReplacedFiles) return;
    const bool isWriting = m_listWrite && m_listWrite->KeepWaiting();
    if (isWriting) return;

    // Store the error of the previous write, if it has failed.
    FinishListWrite();
    m_hasUnlistedFiles = false;
    m_listWrite = m_hotfixUpdate->UpdateLocalFile(/*loadComplete=*/false);
}

/// Waits until no write of the version list is running any more. Then calls FinishListWrite().
engine::Task<> AssetsUpdateAsync::AwaitListWrite() {
    while (m_listWrite && m_listWrite->KeepWaiting()) co_await engine::NextFrame();
    FinishListWrite();
}

/// Blocks until no write of the version list is running any more. If the last write has failed, stores its
/// error in `m_listWriteError`.
void AssetsUpdateAsync::FinishListWrite() {
    const auto listWrite = std::exchange(m_listWrite, nullptr);
    if (!listWrite) return;
    try {
        listWrite->Result();  // blocks until the write has ended, and throws its error
    } catch (const std::exception& error) {
        m_listWriteError = error.what();
        m_diskFull = Utility::FileUtils::IsDiskFull(&error);
    }
}

void AssetsUpdateAsync::UpdateProgress() {
    const int64_t totalBytes = m_hotfixUpdate->UpdateSize();
    const int64_t downloadedBytes = m_hotfixUpdate->CurrentDownloadSize + m_incompleteBytes;
    process = totalBytes == 0 ? 1 : static_cast<float>(downloadedBytes) / static_cast<float>(totalBytes);
}

/// Last part of an update, after a successful or failed download. Sets ErrorMessage.
engine::Task<> AssetsUpdateAsync::FinishUpdate() {
    // Don't count incomplete files as progress any more.
    m_incompleteFiles.clear();
    m_incompleteBytes = 0;
    UpdateProgress();

    co_await AwaitListWrite();
    ErrorMessage = m_downloader->ErrorMessage();
    const bool hasAllFiles = ErrorMessage.empty();
    const bool canComplete = hasAllFiles && m_listWriteError.empty();
    if (canComplete) {
        // Replace the version list on the device by the published one.
        m_listWrite = m_hotfixUpdate->UpdateLocalFile(/*loadComplete=*/true);
        m_hasUnlistedFiles = false;
        process = 1;
    } else {
        // Save which files have arrived, so that the next update only downloads the rest.
        SaveVersionList();
    }
    co_await AwaitListWrite();

    if (!hasAllFiles) {
        // Report why the download has failed, not an error of the version list.
        m_diskFull = m_downloader->IsDiskFull();
        co_return;
    }
    // The update has succeeded if the version list could be written, too. AwaitListWrite() has stored the
    // error.
    ErrorMessage = m_listWriteError;
    if (ErrorMessage.empty()) m_hotfixUpdate->Unfinished = false;
}

void AssetsUpdateAsync::Stop() {
    m_task.Stop();
    if (!m_downloader) return;
    m_downloader->Stop();
    ProcessReports();

    // Write the version list with all files that have arrived. SaveVersionList() does nothing while an
    // earlier write is running, so wait for that first.
    FinishListWrite();
    SaveVersionList();
    FinishListWrite();
}

void AssetsUpdateAsync::StopAsync(std::function<void()> onStopEnd) {
    m_task.Stop();
    const bool hasDownloadBegun = m_downloader != nullptr;
    if (!hasDownloadBegun) {
        if (onStopEnd) onStopEnd();
        return;
    }

    // Threads of this update may still access the package's files. Keep other updates away from these until
    // this object is destroyed.
    m_hotfixUpdate->ReserveFiles(shared_from_this());
    m_downloader->StopAsync([self = shared_from_this(), onStopEnd = std::move(onStopEnd)] {
        Utility::App::Instance()->StartTask(SaveListAfterStop(self, onStopEnd));
    });
}

/// Last part of StopAsync(): writes the version list with all files that have arrived, and then calls
/// `onStopEnd`.
engine::Task<> AssetsUpdateAsync::SaveListAfterStop(std::shared_ptr<AssetsUpdateAsync> self,
                                                    std::function<void()> onStopEnd) {
    self->ProcessReports();

    // SaveVersionList() does nothing while an earlier write is running, so wait for that first.
    co_await self->AwaitListWrite();
    self->SaveVersionList();
    co_await self->AwaitListWrite();
    if (onStopEnd) onStopEnd();
}

}  // namespace Telvo::APPFramework::Core
