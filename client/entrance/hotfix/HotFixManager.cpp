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

constexpr float BytesPerKilobyte = 1024;

}  // namespace

/// One run of the update, from StartHotFix() to `OnFinish`.
struct HotFixManager::UpdateRun {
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
    /// Whether Dispose() has stopped this run.
    bool disposed = false;

    void Stop() {
        task.Stop();
        if (current) current->StopUpdate();
    }
    /// Returns the progress of all downloads together, from 0 to 1.
    float Progress() const {
        if (totalBytes == 0) return 1;
        float doneBytes = 0;
        for (const auto& [dir, updater] : updates) {
            // Files that needn't be downloaded count as done.
            const auto updateSize = static_cast<float>(updater->UpdateSize());
            doneBytes += static_cast<float>(updater->TotalSize()) - updateSize;
            // Progress() is more exact than CurrentSize(): it includes files that have arrived only in part.
            if (updater == current)
                doneBytes += updater->Progress() * updateSize;
            else
                doneBytes += static_cast<float>(updater->CurrentSize());
        }
        // Limit the progress to 1: a package may have changed to a newer, larger version during the download.
        return std::min(doneBytes / static_cast<float>(totalBytes), 1.f);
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
    const auto run = std::make_shared<UpdateRun>();
    m_runs.push_back(run);
    run->task = App::Instance()->StartTask(StartStep(shared_from_this(), run));
    // StartTask() runs the first part of the task before it returns. If that part has called Dispose(), the
    // task wasn't stopped, because `run->task` wasn't set yet. So stop it now.
    if (run->disposed) run->Stop();
}

void HotFixManager::Dispose() {
    for (const RunPtr& run : std::exchange(m_runs, {})) {
        // If the task hasn't come to its first wait yet, StartHotFix() stops it afterwards.
        run->disposed = true;
        run->Stop();
    }
}

/// Runs an update to its end, then calls `OnFinish`.
engine::Task<> HotFixManager::StartStep(std::shared_ptr<HotFixManager> self, RunPtr run) {
    while (true) {
        std::string error;
        try {
            co_await self->Update(run);
            break;
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        // Don't end the update with an error, because the caller waits for OnFinish(). Ask the user whether
        // to try again.
        co_await self->PromptForRetry(run, error);
    }
    std::erase(self->m_runs, run);
    self->OnFinish();
}

/// Checks for updates and, if there are any, downloads them. If the user refuses the download, the
/// application quits.
engine::Task<> HotFixManager::Update(RunPtr run) {
    // FindUpdates() and DownloadAll() return false when the user wants to try again after an error.
    bool isChecked = false;
    while (!isChecked) isChecked = co_await FindUpdates(run);
    if (run->updates.Empty()) co_return;

    co_await OfferDownload(run);
    bool isDownloaded = false;
    while (!isDownloaded) isDownloaded = co_await DownloadAll(run);
}

/// Reports an error to the user. Ends when the user wants to try again; otherwise, the application quits.
engine::Task<> HotFixManager::PromptForRetry(RunPtr run, std::string message) {
    const auto prompt = std::make_shared<HotfixUpdateError>(run->retryTimes, std::move(message));
    OnError(prompt);
    co_await prompt;
}

// --- Checking for updates

/// Finds the packages that need an update, and stores them in `run->updates`. Returns false if there was an
/// error and the user wants to try again.
engine::Task<bool> HotFixManager::FindUpdates(RunPtr run) {
    LoggerUtils::Log("Start hotFix......................");
    run->updates.Clear();
    run->retryTimes = 0;

    if (!ServiceManager::Get<CloudController::Protocol::ICloudControllerManager>()->IsStarted()) {
        // Wait for the connection to cloud control. Without it, the requests below would get no response.
        const auto connected = std::make_shared<CheckInitDataReady>();
        const bool isConnected = co_await WaitForStep(run, connected);
        if (!isConnected) co_return false;
    }

    const auto preload = CheckPreloadSpace::Create();
    const bool isListKnown = co_await WaitForStep(run, preload);
    if (!isListKnown) co_return false;
    const std::vector<std::string> dirs = preload->resourceDirs.value_or(std::vector<std::string>());
    const bool areChecked = co_await CheckPreloadPackages(run, dirs);
    if (!areChecked) co_return false;

    co_return co_await CheckMainPackage(run);
}

/// Checks the packages to preload: content packages of spaces, in the folders `dirs`. Returns false if there
/// was an error and the user wants to try again.
engine::Task<bool> HotFixManager::CheckPreloadPackages(RunPtr run, std::vector<std::string> dirs) {
    for (const std::string& dir : dirs) {
        const std::shared_ptr<IAssets> package = AssetsFactory::CreateAssets(dir, /*isInternal=*/false);
        const bool isChecked = co_await CheckPackage(run, package, "preloading");
        if (!isChecked) co_return false;
    }
    co_return true;
}

/// Checks the client's own package. Returns false if an error has kept its address unknown, and the user
/// wants to try again.
engine::Task<bool> HotFixManager::CheckMainPackage(RunPtr run) {
    // The configuration server may be connected without having sent its data yet. CheckMainRes would then
    // find no address, and the package wouldn't be updated.
    const auto ready = std::make_shared<CheckInitDataReady>();
    const bool isReady = co_await WaitForStep(run, ready);
    if (!isReady) co_return false;

    const auto main = CheckMainRes::Create();
    const bool isAddressKnown = co_await WaitForStep(run, main);
    if (!isAddressKnown) co_return false;

    const bool canBeUpdated = !main->hotFixUrl.empty();
    if (!canBeUpdated) {
        // Without an address, there is no update. If an earlier update was interrupted, it can't be completed
        // now, so delete the package: it may have files of two versions.
        const APPFramework::Impl::Assets package("", MainDir, /*hasShippedVersion=*/true);
        APPFramework::Core::HotfixUpdate::DeleteIfUnfinished(package);
        co_return true;
    }

    // After an error, repeat only this check, not those of the other packages.
    bool isChecked = false;
    while (!isChecked) {
        const auto package = std::make_shared<APPFramework::Impl::VumAssets>(
            main->hotFixUrl, std::string(MainDir), /*hasShippedVersion=*/true,
            MetaEntrance::TelvoAssetsCreator::PackageServerCheck());
        isChecked = co_await CheckPackage(run, package, "MainRes");
    }
    co_return true;
}

/// Waits until `step` is done. Returns false if it has failed and the user wants to try again.
engine::Task<bool> HotFixManager::WaitForStep(RunPtr run, std::shared_ptr<HotfixCheckProcedure> step) {
    run->timeout.Reset(step);
    // CheckProc() returns true when the step is done or takes too long.
    while (!run->timeout.CheckProc() && !step->HasError()) co_await engine::NextFrame();
    const bool hasSucceeded = !step->HasError() && !run->timeout.isTimeout;
    if (hasSucceeded) co_return true;

    const std::string error = step->HasError() ? step->Error() : CheckTimeout::Message;
    co_await PromptForRetry(run, error);
    co_return false;
}

/// Checks a package, and adds it to `run->updates` if it needs an update. Returns false if the check has to
/// be repeated. `kind`: what log lines call the package.
engine::Task<bool> HotFixManager::CheckPackage(RunPtr run, std::shared_ptr<IAssets> package,
                                               std::string kind) {
    const auto updater = AssetsFactory::CreateAssetsDownloader(package);
    run->current = updater;
    run->timeout.Reset(updater);
    App::Instance()->StartTask(updater->CheckUpdate());
    // CheckCheckUpdate() returns true when the check has ended or takes too long.
    while (!run->timeout.CheckCheckUpdate()) co_await engine::NextFrame();
    if (run->timeout.isTimeout) {
        co_await PromptForRetry(run, CheckTimeout::Message);
        co_return false;
    }

    // Only log this error: the client has to start even if the content server is down.
    if (!updater->ErrorMessage().empty())
        LoggerUtils::LogError(kind + " " + package->ResourceDir() + ": " + updater->ErrorMessage());
    LoggerUtils::Log(kind + " needUpdate == " + engine::ToText(updater->NeedUpdate()));
    if (updater->NeedUpdate()) {
        run->updates.Set(package->ResourceDir(), updater);
    } else if (updater->IsUnfinished()) {
        // An earlier update was interrupted, so the package can't be used until an update succeeds. That
        // needs another check.
        co_await PromptForRetry(run, updater->ErrorMessage());
        co_return false;
    }
    co_return true;
}

// --- Offer and download

/// Offers the updates to the user. Ends when the user has accepted them; otherwise, the application quits.
engine::Task<> HotFixManager::OfferDownload(RunPtr run) {
    LoggerUtils::Log("Start download res ....... updates.Count == " + std::to_string(run->updates.Count()));
    int64_t updateBytes = 0;
    run->totalBytes = 0;
    for (const auto& [dir, updater] : run->updates) {
        run->totalBytes += updater->TotalSize();
        updateBytes += updater->UpdateSize();
    }

    const float updateKilobytes = static_cast<float>(updateBytes) / BytesPerKilobyte;
    const float totalKilobytes = static_cast<float>(run->totalBytes) / BytesPerKilobyte;
    const auto offer = std::make_shared<UserChooseHotFixUpdate>(updateKilobytes, totalKilobytes);
    OnUserChooseUpdate(offer);
    co_await offer;
    if (OnStartUpdate) OnStartUpdate(totalKilobytes);
}

/// Downloads the update of a package. Returns the error message, or an empty text after a success.
engine::Task<std::string> HotFixManager::Download(RunPtr run, std::shared_ptr<IAssetsDownloader> updater) {
    // Make room on the disk: delete all downloaded assets. They are downloaded again when they are needed.
    engine::Catalog::ClearDownloads();
    run->current = updater;
    updater->StartUpdate();
    run->timeout.Reset(updater);
    // CheckDownload() returns true when the download has ended or makes no progress.
    while (!run->timeout.CheckDownload()) {
        OnProcess(run->Progress());
        co_await engine::NextFrame();
    }
    co_return run->timeout.isTimeout ? CheckTimeout::Message : updater->ErrorMessage();
}

/// Downloads all updates. Returns false if a download has failed and the user wants to try again.
engine::Task<bool> HotFixManager::DownloadAll(RunPtr run) {
    for (const auto& [dir, updater] : run->updates) {
        if (!updater->NeedUpdate()) continue;

        const std::string error = co_await Download(run, updater);
        if (!error.empty()) {
            constexpr double SecondsUntilRetry = 2;
            co_await PromptForRetry(run, error);
            co_await engine::Seconds(SecondsUntilRetry);
            ++run->retryTimes;
            co_return false;
        }
        engine::CatchAndLog("Can't delete old bundles", [&] { updater->CleanOldBundles(); });
    }
    co_return true;
}

}  // namespace Telvo::Zuzi::QEL::HotFix
