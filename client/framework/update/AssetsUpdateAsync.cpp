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
    : _updateContent(std::move(checkUpdate)) {}

void AssetsUpdateAsync::Start() {
    m_CurrentWorkEnumerator = Utility::App::Instance()->StartTask(StartUpdate());
}

engine::Task<> AssetsUpdateAsync::StartUpdate() {
    if (!_updateContent || !_updateContent->m_isDone) {
        ErrorMessage = "The version check hasn't finished";
        m_isDone = true;
        co_return;
    }
    while (_updateContent->IsReserved()) co_await engine::NextFrame();
    // Try at most four versions. Otherwise, this might never end: if the server's caches contain different
    // version lists, each request might find another new version.
    for (int left = 4; left > 0; --left) {
        StartDownload();
        while (!m_CurrentLoader->IsDone()) {
            SaveVersionList();
            // Seconds between two writes of the version list. Before each write, the disk has to store all
            // files that have arrived, which slows the download down.
            constexpr double Pause = 0.25;
            co_await engine::UntilOrTimeout(Pause, [this] { return m_CurrentLoader->IsDone(); });
        }
        ProcessReports();
        co_await AwaitSaving();
        if (m_CurrentLoader->ErrorMessage().empty() || m_CurrentLoader->IsDiskFull() || !fileErr.empty())
            break;
        // The download may have failed because a new version was published meanwhile, which replaces files on
        // the server. If so, try again with the new version.
        engine::Task<bool> question = _updateContent->SwitchToNewVersion();
        const bool again = co_await std::move(question);
        if (!again) break;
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
    UpdateItems updateList = _updateContent->GetUpdateList();
    Utility::LoggerUtils::Log("##### down load file length:" + std::to_string(updateList.Count()));
    downloadProgress.clear();
    m_underWay = 0;
    m_beginning = std::make_shared<Beginning>();
    m_beginning->note = _updateContent->BeginUpdate(updateList);
    m_CurrentLoader = std::make_shared<UpdateListDownloader>(std::move(updateList),
                                                             _updateContent->Package().GetUrlCheck());
    SubscribeToLoader();
    m_CurrentLoader->Start();
}

void AssetsUpdateAsync::SubscribeToLoader() {
    const auto report = [reports = reports, self = weak_from_this()](auto note) {
        std::lock_guard lock(reports->lock);
        note(*reports);
        if (std::exchange(reports->queued, true)) return;
        VR::Loom::QueueOnMainThread([self] {
            if (const auto run = self.lock()) run->ProcessReports();
        });
    };
    m_CurrentLoader->OnDownloadProgressDel = [report](const std::string& key, float progress) {
        report([&](Reports& reports) { reports.progress[key] = progress; });
    };
    m_CurrentLoader->OnDownloadSuccessDel = [report](const std::string& key) {
        report([&](Reports& reports) { reports.arrived.push_back(key); });
    };
    m_CurrentLoader->OnReplaceDel = [beginning = m_beginning] {
        std::lock_guard lock(beginning->lock);
        if (beginning->noted) return;
        beginning->note();
        beginning->noted = true;
    };
}

void AssetsUpdateAsync::ProcessReports() {
    std::unordered_map<std::string, float> progress;
    std::vector<std::string> arrived;
    {
        std::lock_guard lock(reports->lock);
        progress.swap(reports->progress);
        arrived.swap(reports->arrived);
        reports->queued = false;
    }
    const auto size = [this](const std::string& key) { return _updateContent->NetworkList.At(key).Size; };
    for (const auto& [key, part] : progress) {
        const auto bytes = static_cast<int64_t>(part * static_cast<float>(size(key)));
        m_underWay += bytes - std::exchange(downloadProgress[key], bytes);
    }
    for (const std::string& key : arrived) {
        if (const auto found = downloadProgress.find(key); found != downloadProgress.end()) {
            m_underWay -= found->second;
            downloadProgress.erase(found);
        }
        _updateContent->CurrentDownloadSize += size(key);
        _updateContent->UpdateLocalList(key);
    }
    m_unsaved |= !arrived.empty();
    UpdateProgress();
}

void AssetsUpdateAsync::SaveVersionList() {
    if (!m_unsaved || !m_beginning->noted || (m_saving && m_saving->KeepWaiting())) return;
    FinishSaving();
    m_unsaved = false;
    m_saving = _updateContent->UpdateLocalFile(false);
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
        fileErr = error.what();
        m_diskFull = Utility::FileUtils::IsDiskFull(&error);
    }
}

void AssetsUpdateAsync::UpdateProgress() {
    const int64_t all = _updateContent->UpdateSize();
    const int64_t done = _updateContent->CurrentDownloadSize + m_underWay;
    process = all == 0 ? 1 : static_cast<float>(done) / static_cast<float>(all);
}

engine::Task<> AssetsUpdateAsync::FinishUpdate() {
    // Don't count incomplete files as progress any more.
    downloadProgress.clear();
    m_underWay = 0;
    UpdateProgress();
    co_await AwaitSaving();
    ErrorMessage = m_CurrentLoader->ErrorMessage();
    if (ErrorMessage.empty() && fileErr.empty()) {
        m_saving = _updateContent->UpdateLocalFile(true);
        m_unsaved = false;
        process = 1;
    } else {
        SaveVersionList();
    }
    co_await AwaitSaving();
    if (ErrorMessage.empty() && fileErr.empty()) _updateContent->Unfinished = false;
    if (ErrorMessage.empty())
        ErrorMessage = fileErr;
    else
        m_diskFull = m_CurrentLoader->IsDiskFull();
}

void AssetsUpdateAsync::Stop() {
    m_CurrentWorkEnumerator.Stop();
    if (!m_CurrentLoader) return;
    m_CurrentLoader->Stop();
    ProcessReports();
    FinishSaving();
    SaveVersionList();
    FinishSaving();
}

void AssetsUpdateAsync::StopAsync(std::function<void()> onStopEnd) {
    m_CurrentWorkEnumerator.Stop();
    if (!m_CurrentLoader) {
        if (onStopEnd) onStopEnd();
        return;
    }
    _updateContent->ReserveFiles(shared_from_this());
    m_CurrentLoader->StopAsync([self = shared_from_this(), onStopEnd = std::move(onStopEnd)] {
        Utility::App::Instance()->StartTask(EndStop(self, onStopEnd));
    });
}

engine::Task<> AssetsUpdateAsync::EndStop(std::shared_ptr<AssetsUpdateAsync> self,
                                          std::function<void()> onStopEnd) {
    self->ProcessReports();
    co_await self->AwaitSaving();
    self->SaveVersionList();
    co_await self->AwaitSaving();
    if (onStopEnd) onStopEnd();
}

}  // namespace Telvo::APPFramework::Core
