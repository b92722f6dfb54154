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
    int nRetryTimes = 0;
    bool again = false;
    int64_t totalSizeLong = 0;
    bool disposed = false;

    void Stop() {
        task.Stop();
        if (current) current->StopUpdate();
    }
    float Progress() const {
        if (totalSizeLong == 0) return 1;
        float done = 0;
        for (const auto& [dir, updater] : updates) {
            const auto update = static_cast<float>(updater->UpdateSize());
            done += static_cast<float>(updater->TotalSize()) - update;
            done += updater == current ? updater->Progress() * update
                                       : static_cast<float>(updater->CurrentSize());
        }
        // Limit the progress to 1: a package may have changed to a newer, larger version during the download.
        return std::min(done / static_cast<float>(totalSizeLong), 1.f);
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
    do {
        co_await FindUpdates(flow);
    } while (flow->again);
    if (flow->updates.Empty()) co_return;
    co_await Offer(flow);
    do {
        co_await DownloadAll(flow);
    } while (flow->again);
}

engine::Task<> HotFixManager::PromptForRetry(FlowPtr flow, std::string message) {
    const auto prompt = std::make_shared<HotfixUpdateError>(flow->nRetryTimes, std::move(message));
    flow->again = true;
    OnError(prompt);
    co_await prompt;
}

// --- Checking for updates

engine::Task<> HotFixManager::FindUpdates(FlowPtr flow) {
    LoggerUtils::Log("Start hotFix......................");
    flow->updates.Clear();
    flow->nRetryTimes = 0;
    flow->again = false;

    if (!ServiceManager::Get<CloudController::Protocol::ICloudControllerManager>()->IsStarted()) {
        // Wait for the connection to cloud control, the remote configuration. Without it, the requests below
        // would get no response.
        const auto connected = std::make_shared<CheckInitDataReady>();
        co_await WaitForStep(flow, connected);
        if (flow->again) co_return;
    }
    const auto preload = CheckPreloadSpace::Create();
    co_await WaitForStep(flow, preload);
    if (flow->again) co_return;
    const std::vector<std::string> dirs = preload->resourceDirs.value_or(std::vector<std::string>());
    for (const std::string& dir : dirs) {
        const std::shared_ptr<IAssets> package = AssetsFactory::CreateAssets(dir, false);
        co_await CheckPackage(flow, package, "preloading");
        if (flow->again) co_return;
    }
    const auto ready = std::make_shared<CheckInitDataReady>();
    co_await WaitForStep(flow, ready);
    if (flow->again) co_return;
    const auto main = CheckMainRes::Create();
    co_await WaitForStep(flow, main);
    if (flow->again) co_return;
    if (main->hotFixUrl.empty()) {
        APPFramework::Core::HotfixUpdate::DeleteIfUnfinished(APPFramework::Impl::Assets("", MainDir, true));
        co_return;
    }
    do {
        flow->again = false;
        const auto package = std::make_shared<APPFramework::Impl::VumAssets>(
            main->hotFixUrl, std::string(MainDir), true,
            MetaEntrance::TelvoAssetsCreator::PackageServerCheck());
        co_await CheckPackage(flow, package, "MainRes");
    } while (flow->again);
}

engine::Task<> HotFixManager::WaitForStep(FlowPtr flow, std::shared_ptr<HotfixCheckProcedure> step) {
    flow->timeout.Reset(step);
    while (!flow->timeout.CheckProc() && !step->HasError()) co_await engine::NextFrame();
    if (step->HasError())
        co_await PromptForRetry(flow, step->Error());
    else if (flow->timeout.isTimeout)
        co_await PromptForRetry(flow, CheckTimeout::Message);
}

engine::Task<> HotFixManager::CheckPackage(FlowPtr flow, std::shared_ptr<IAssets> package, std::string kind) {
    const auto updater = flow->current = AssetsFactory::CreateAssetsDownloader(package);
    flow->timeout.Reset(updater);
    App::Instance()->StartTask(updater->CheckUpdate());
    while (!flow->timeout.CheckCheckUpdate()) co_await engine::NextFrame();
    if (flow->timeout.isTimeout) {
        co_await PromptForRetry(flow, CheckTimeout::Message);
        co_return;
    }
    // Only log this error: the client has to start even if the content server is down.
    if (!updater->ErrorMessage().empty())
        LoggerUtils::LogError(kind + " " + package->ResourceDir() + ": " + updater->ErrorMessage());
    LoggerUtils::Log(kind + " needUpdate == " + engine::ToText(updater->NeedUpdate()));
    if (updater->NeedUpdate())
        flow->updates.Set(package->ResourceDir(), updater);
    else if (updater->IsUnfinished())
        co_await PromptForRetry(flow, updater->ErrorMessage());
}

// --- Offer and download

engine::Task<> HotFixManager::Offer(FlowPtr flow) {
    LoggerUtils::Log("Start download res ....... updates.Count == " + std::to_string(flow->updates.Count()));
    int64_t update = 0;
    flow->totalSizeLong = 0;
    for (const auto& [dir, updater] : flow->updates) {
        flow->totalSizeLong += updater->TotalSize();
        update += updater->UpdateSize();
    }
    const float total = static_cast<float>(flow->totalSizeLong) / Kilobyte;
    const auto offer = std::make_shared<UserChooseHotFixUpdate>(static_cast<float>(update) / Kilobyte, total);
    OnUserChooseUpdate(offer);
    co_await offer;
    if (OnStartUpdate) OnStartUpdate(total);
}

engine::Task<> HotFixManager::DownloadAll(FlowPtr flow) {
    flow->again = false;
    for (const auto& [dir, updater] : flow->updates) {
        if (!updater->NeedUpdate()) continue;
        engine::Catalog::ClearDownloads();
        flow->current = updater;
        updater->StartUpdate();
        flow->timeout.Reset(updater);
        while (!flow->timeout.CheckDownload()) {
            OnProcess(flow->Progress());
            co_await engine::NextFrame();
        }
        const std::string error = flow->timeout.isTimeout ? CheckTimeout::Message : updater->ErrorMessage();
        if (!error.empty()) {
            co_await PromptForRetry(flow, error);
            co_await engine::Seconds(2);
            ++flow->nRetryTimes;
            co_return;
        }
        engine::CatchAndLog("Can't delete old bundles", [&] { updater->CleanOldBundles(); });
    }
}

}  // namespace Telvo::Zuzi::QEL::HotFix
