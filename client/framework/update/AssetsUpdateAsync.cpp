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

engine::Task<> AssetsUpdateAsync::StartUpdate() {
    if (!m_hotfixUpdate || !m_hotfixUpdate->m_isDone) {
        ErrorMessage = "The version check hasn't finished";
        m_isDone = true;
        co_return;
    }
    // Wait until no stopped update accesses the package's files any more.
    while (m_hotfixUpdate->IsReserved()) co_await engine::NextFrame();

    // Try at most four versions. Otherwise, this might never end: if the server's caches contain different
    // version lists, each request might find another new version.
    for (int triesLeft = 4; triesLeft > 0; --triesLeft) {
        StartDownload();
        co_await AwaitDownload();

        const bool hasAllFiles = m_downloader->ErrorMessage().empty();
        const bool cannotWrite = m_downloader->IsDiskFull() || !m_listError.empty();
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
    co_await engine::NextFrame();
    m_isDone = true;
}

void AssetsUpdateAsync::StartDownload() {
    UpdateItems updateList = m_hotfixUpdate->GetUpdateList();
    Utility::LoggerUtils::Log("##### down load file length:" + std::to_string(updateList.Count()));
    m_incompleteFiles.clear();
    m_incompleteBytes = 0;

    // The start mark says in the version list on the device that an update has begun. It's written later,
    // just before the first file is replaced.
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
    // that the package may have files of two versions. Several threads may replace files at the same time.
    m_downloader->OnReplaceDel = [mark = m_startMark] {
        std::lock_guard lock(mark->lock);
        if (mark->isWritten) return;
        mark->write();
        mark->isWritten = true;
    };
}

void AssetsUpdateAsync::QueueProcessing(Reports& reports, const std::weak_ptr<AssetsUpdateAsync>& update) {
    if (reports.queued) return;
    reports.queued = true;
    VR::Loom::QueueOnMainThread([update] {
        if (const auto self = update.lock()) self->ProcessReports();
    });
}

engine::Task<> AssetsUpdateAsync::AwaitDownload() {
    while (!m_downloader->IsDone()) {
        SaveVersionList();
        // Seconds between two writes of the version list. Before each write, the disk has to store all files
        // that have arrived, which slows the download down.
        constexpr double Pause = 0.25;
        co_await engine::UntilOrTimeout(Pause, [this] { return m_downloader->IsDone(); });
    }
    ProcessReports();
    co_await AwaitSaving();
}

void AssetsUpdateAsync::ProcessReports() {
    // Take the reports, so that the worker threads can write new ones meanwhile.
    std::unordered_map<std::string, float> progress;
    std::vector<std::string> arrived;
    {
        std::lock_guard lock(reports->lock);
        progress.swap(reports->progress);
        arrived.swap(reports->arrived);
        reports->queued = false;
    }

    for (const auto& [key, fraction] : progress) CountIncompleteFile(key, fraction);
    for (const std::string& key : arrived) CountArrivedFile(key);
    if (!arrived.empty()) m_hasUnsavedFiles = true;
    UpdateProgress();
}

void AssetsUpdateAsync::CountIncompleteFile(const std::string& key, float progress) {
    const int64_t size = m_hotfixUpdate->NetworkList.At(key).Size;
    const auto newBytes = static_cast<int64_t>(progress * static_cast<float>(size));
    int64_t& bytes = m_incompleteFiles[key];
    m_incompleteBytes += newBytes - bytes;
    bytes = newBytes;
}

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

void AssetsUpdateAsync::SaveVersionList() {
    if (!m_hasUnsavedFiles) return;
    // Don't save the list before the first file is replaced: it may mark the package as unfinished, although
    // the old version can still be used.
    const bool hasReplacedFiles = m_startMark->isWritten;
    if (!hasReplacedFiles) return;
    const bool isSaving = m_saving && m_saving->KeepWaiting();
    if (isSaving) return;

    // Store the error of the previous write, if it has failed.
    FinishSaving();
    m_hasUnsavedFiles = false;
    m_saving = m_hotfixUpdate->UpdateLocalFile(/*loadComplete=*/false);
}

engine::Task<> AssetsUpdateAsync::AwaitSaving() {
    while (m_saving && m_saving->KeepWaiting()) co_await engine::NextFrame();
    FinishSaving();
}

void AssetsUpdateAsync::FinishSaving() {
    const auto saving = std::exchange(m_saving, nullptr);
    if (!saving) return;
    try {
        saving->Result();
    } catch (const std::exception& error) {
        m_listError = error.what();
        m_diskFull = Utility::FileUtils::IsDiskFull(&error);
    }
}

void AssetsUpdateAsync::UpdateProgress() {
    const int64_t totalBytes = m_hotfixUpdate->UpdateSize();
    const int64_t downloadedBytes = m_hotfixUpdate->CurrentDownloadSize + m_incompleteBytes;
    process = totalBytes == 0 ? 1 : static_cast<float>(downloadedBytes) / static_cast<float>(totalBytes);
}

engine::Task<> AssetsUpdateAsync::FinishUpdate() {
    // Don't count incomplete files as progress any more.
    m_incompleteFiles.clear();
    m_incompleteBytes = 0;
    UpdateProgress();

    co_await AwaitSaving();
    ErrorMessage = m_downloader->ErrorMessage();
    const bool hasAllFiles = ErrorMessage.empty();
    const bool canComplete = hasAllFiles && m_listError.empty();
    if (canComplete) {
        // Replace the version list on the device by the published one.
        m_saving = m_hotfixUpdate->UpdateLocalFile(/*loadComplete=*/true);
        m_hasUnsavedFiles = false;
        process = 1;
    } else {
        // Save which files have arrived, so that the next update only downloads the rest.
        SaveVersionList();
    }
    co_await AwaitSaving();

    if (!hasAllFiles) {
        m_diskFull = m_downloader->IsDiskFull();
        co_return;
    }
    // The update has succeeded if the version list could be written, too. AwaitSaving() has stored the error.
    ErrorMessage = m_listError;
    if (ErrorMessage.empty()) m_hotfixUpdate->Unfinished = false;
}

void AssetsUpdateAsync::Stop() {
    m_task.Stop();
    if (!m_downloader) return;
    m_downloader->Stop();
    ProcessReports();

    // Wait until no write is running. Then write the list with all files that have arrived.
    FinishSaving();
    SaveVersionList();
    FinishSaving();
}

void AssetsUpdateAsync::StopAsync(std::function<void()> onStopEnd) {
    m_task.Stop();
    if (!m_downloader) {
        if (onStopEnd) onStopEnd();
        return;
    }

    // Until this update has really ended, no other one may access the package's files.
    m_hotfixUpdate->ReserveFiles(shared_from_this());
    m_downloader->StopAsync([self = shared_from_this(), onStopEnd = std::move(onStopEnd)] {
        Utility::App::Instance()->StartTask(EndStop(self, onStopEnd));
    });
}

engine::Task<> AssetsUpdateAsync::EndStop(std::shared_ptr<AssetsUpdateAsync> self,
                                          std::function<void()> onStopEnd) {
    self->ProcessReports();

    // Wait until no write is running. Then write the list with all files that have arrived.
    co_await self->AwaitSaving();
    self->SaveVersionList();
    co_await self->AwaitSaving();
    if (onStopEnd) onStopEnd();
}

}  // namespace Telvo::APPFramework::Core
