#include "client/entrance/hotfix/HotFixManager.h"

#include <algorithm>

#include "client/backend/ICloudControllerManager.h"
#include "client/entrance/TelvoAssetsCreator.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/update/CheckTimeout.h"
#include "client/framework/update/HotfixUpdate.h"
#include "engine/assets/Catalog.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::HotFix {

using APPFramework::AssetsFactory;
using APPFramework::ServiceManager;
using APPFramework::Core::CheckTimeout;
using APPFramework::Protocol::IAssets;
using APPFramework::Protocol::IAssetsDownloader;
using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;

namespace {

/// Folder of the client's own package.
constexpr const char* MainDir = "telvo";

constexpr float Kilobyte = 1024;

}  // namespace

/// One run of the update.
struct HotFixManager::Flow {
    engine::TaskHandle task;
    /// The updaters of the packages that need an update. The keys are the packages' folders.
    engine::OrderedMap<std::string, std::shared_ptr<IAssetsDownloader>> updates;
    /// The updater that is currently checking its package or downloading.
    std::shared_ptr<IAssetsDownloader> current;
    CheckTimeout timeout;
    /// Number of times that the download has been started again.
    int retryTimes = 0;
    /// Total size of the packages in `updates`, in bytes.
    int64_t totalBytes = 0;
    bool disposed = false;

    void Stop() {
        task.Stop();
        if (current) current->StopUpdate();
    }
    /// Returns the progress of all downloads together, from 0 to 1.
    float Progress() const {
        if (totalBytes == 0) return 1;
        float done = 0;
        for (const auto& [dir, updater] : updates) {
            // The part of a package that needn't be downloaded counts as done.
            const auto updateSize = static_cast<float>(updater->UpdateSize());
            done += static_cast<float>(updater->TotalSize()) - updateSize;
            if (updater == current)
                done += updater->Progress() * updateSize;
            else
                done += static_cast<float>(updater->CurrentSize());
        }
        // Limit the progress to 1: a package may have changed to a newer, larger version during the download.
        return std::min(done / static_cast<float>(totalBytes), 1.f);
    }
};

void HotFixManager::Init(std::function<void()> finish,
                         std::function<void(std::shared_ptr<UserChooseHotFixUpdate>)> userChooseUpdate,
                         std::function<void(std::shared_ptr<HotfixUpdateError>)> error,
                         std::function<void(float)> process, std::function<void(float)> startUpdate) {
    OnFinish = std::move(finish);
    OnUserChooseUpdate = std::move(userChooseUpdate);
    OnStartUpdate = std::move(startUpdate);
    OnError = std::move(error);
    OnProcess = std::move(process);
}

void HotFixManager::StartHotFix() {
    const auto flow = std::make_shared<Flow>();
    m_flows.push_back(flow);
    flow->task = App::Instance()->StartTask(StartStep(shared_from_this(), flow));
    // StartTask() runs the first part of the task before it returns. If that part has called Dispose(), the
    // task wasn't stopped, because `flow->task` wasn't set yet. So stop it now.
    if (flow->disposed) flow->Stop();
}

void HotFixManager::Dispose() {
    for (const FlowPtr& flow : std::exchange(m_flows, {})) {
        flow->disposed = true;
        flow->Stop();
    }
}

engine::Task<> HotFixManager::StartStep(std::shared_ptr<HotFixManager> self, FlowPtr flow) {
    while (true) {
        std::string error;
        try {
            co_await self->Update(flow);
            break;
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        // Don't end the update with an error, because the caller waits for OnFinish(). Ask the user and try
        // again.
        co_await self->PromptForRetry(flow, error);
    }
    std::erase(self->m_flows, flow);
    self->OnFinish();
}

engine::Task<> HotFixManager::Update(FlowPtr flow) {
    bool isChecked = false;
    while (!isChecked) isChecked = co_await FindUpdates(flow);
    if (flow->updates.Empty()) co_return;

    co_await Offer(flow);
    bool isDownloaded = false;
    while (!isDownloaded) isDownloaded = co_await DownloadAll(flow);
}

engine::Task<> HotFixManager::PromptForRetry(FlowPtr flow, std::string message) {
    const auto prompt = std::make_shared<HotfixUpdateError>(flow->retryTimes, std::move(message));
    OnError(prompt);
    co_await prompt;
}

// --- Checking for updates

engine::Task<bool> HotFixManager::FindUpdates(FlowPtr flow) {
    LoggerUtils::Log("Start hotFix......................");
    flow->updates.Clear();
    flow->retryTimes = 0;

    if (!ServiceManager::Get<CloudController::Protocol::ICloudControllerManager>()->IsStarted()) {
        // Wait for the connection to cloud control, the remote configuration. Without it, the requests below
        // would get no response.
        const auto connected = std::make_shared<CheckInitDataReady>();
        const bool isConnected = co_await WaitForStep(flow, connected);
        if (!isConnected) co_return false;
    }

    const auto preload = CheckPreloadSpace::Create();
    const bool isListKnown = co_await WaitForStep(flow, preload);
    if (!isListKnown) co_return false;
    const std::vector<std::string> dirs = preload->resourceDirs.value_or(std::vector<std::string>());
    const bool areChecked = co_await CheckPreloadPackages(flow, dirs);
    if (!areChecked) co_return false;

    co_return co_await CheckMainPackage(flow);
}

engine::Task<bool> HotFixManager::CheckPreloadPackages(FlowPtr flow, std::vector<std::string> dirs) {
    for (const std::string& dir : dirs) {
        const std::shared_ptr<IAssets> package = AssetsFactory::CreateAssets(dir, /*isInternal=*/false);
        const bool isChecked = co_await CheckPackage(flow, package, "preloading");
        if (!isChecked) co_return false;
    }
    co_return true;
}

engine::Task<bool> HotFixManager::CheckMainPackage(FlowPtr flow) {
    const auto ready = std::make_shared<CheckInitDataReady>();
    const bool isReady = co_await WaitForStep(flow, ready);
    if (!isReady) co_return false;

    const auto main = CheckMainRes::Create();
    const bool isAddressKnown = co_await WaitForStep(flow, main);
    if (!isAddressKnown) co_return false;

    const bool canBeUpdated = !main->hotFixUrl.empty();
    if (!canBeUpdated) {
        // An interrupted update can't be completed any more, so delete the package if there was one.
        const APPFramework::Impl::Assets package("", MainDir, /*localConfig=*/true);
        APPFramework::Core::HotfixUpdate::DeleteIfUnfinished(package);
        co_return true;
    }

    // After an error, repeat only this check, not those of the other packages.
    bool isChecked = false;
    while (!isChecked) {
        const auto package = std::make_shared<APPFramework::Impl::VumAssets>(
            main->hotFixUrl, std::string(MainDir), /*localConfig=*/true,
            MetaEntrance::TelvoAssetsCreator::PackageServerCheck());
        isChecked = co_await CheckPackage(flow, package, "MainRes");
    }
    co_return true;
}

engine::Task<bool> HotFixManager::WaitForStep(FlowPtr flow, std::shared_ptr<HotfixCheckProcedure> step) {
    flow->timeout.Reset(step);
    // CheckProc() returns true when the step is done or takes too long.
    while (!flow->timeout.CheckProc() && !step->HasError()) co_await engine::NextFrame();
    const bool hasSucceeded = !step->HasError() && !flow->timeout.isTimeout;
    if (hasSucceeded) co_return true;

    const std::string error = step->HasError() ? step->Error() : CheckTimeout::Message;
    co_await PromptForRetry(flow, error);
    co_return false;
}

engine::Task<bool> HotFixManager::CheckPackage(FlowPtr flow, std::shared_ptr<IAssets> package,
                                               std::string kind) {
    const auto updater = AssetsFactory::CreateAssetsDownloader(package);
    flow->current = updater;
    flow->timeout.Reset(updater);
    App::Instance()->StartTask(updater->CheckUpdate());
    // CheckCheckUpdate() returns true when the check has ended or takes too long.
    while (!flow->timeout.CheckCheckUpdate()) co_await engine::NextFrame();
    if (flow->timeout.isTimeout) {
        co_await PromptForRetry(flow, CheckTimeout::Message);
        co_return false;
    }

    // Only log this error: the client has to start even if the content server is down.
    if (!updater->ErrorMessage().empty())
        LoggerUtils::LogError(kind + " " + package->ResourceDir() + ": " + updater->ErrorMessage());
    LoggerUtils::Log(kind + " needUpdate == " + engine::ToText(updater->NeedUpdate()));
    if (updater->NeedUpdate()) {
        flow->updates.Set(package->ResourceDir(), updater);
    } else if (updater->IsUnfinished()) {
        // An earlier update was interrupted, so the package can't be used until an update succeeds. That
        // needs another check.
        co_await PromptForRetry(flow, updater->ErrorMessage());
        co_return false;
    }
    co_return true;
}

// --- Offer and download

engine::Task<> HotFixManager::Offer(FlowPtr flow) {
    LoggerUtils::Log("Start download res ....... updates.Count == " + std::to_string(flow->updates.Count()));
    int64_t updateBytes = 0;
    flow->totalBytes = 0;
    for (const auto& [dir, updater] : flow->updates) {
        flow->totalBytes += updater->TotalSize();
        updateBytes += updater->UpdateSize();
    }

    const float updateSize = static_cast<float>(updateBytes) / Kilobyte;
    const float totalSize = static_cast<float>(flow->totalBytes) / Kilobyte;
    const auto offer = std::make_shared<UserChooseHotFixUpdate>(updateSize, totalSize);
    OnUserChooseUpdate(offer);
    // Wait until the user has agreed.
    co_await offer;
    if (OnStartUpdate) OnStartUpdate(totalSize);
}

engine::Task<std::string> HotFixManager::Download(FlowPtr flow, std::shared_ptr<IAssetsDownloader> updater) {
    engine::Catalog::ClearDownloads();
    flow->current = updater;
    updater->StartUpdate();
    flow->timeout.Reset(updater);
    // CheckDownload() returns true when the download has ended or makes no progress.
    while (!flow->timeout.CheckDownload()) {
        OnProcess(flow->Progress());
        co_await engine::NextFrame();
    }
    co_return flow->timeout.isTimeout ? CheckTimeout::Message : updater->ErrorMessage();
}

engine::Task<bool> HotFixManager::DownloadAll(FlowPtr flow) {
    for (const auto& [dir, updater] : flow->updates) {
        if (!updater->NeedUpdate()) continue;

        const std::string error = co_await Download(flow, updater);
        if (!error.empty()) {
            constexpr double RetryDelay = 2;
            co_await PromptForRetry(flow, error);
            co_await engine::Seconds(RetryDelay);
            ++flow->retryTimes;
            co_return false;
        }
        engine::CatchAndLog("Can't delete old bundles", [&] { updater->CleanOldBundles(); });
    }
    co_return true;
}

}  // namespace Telvo::Zuzi::QEL::HotFix
