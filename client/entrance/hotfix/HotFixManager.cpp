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

/// The client's own package.
constexpr const char* MainDir = "telvo";

constexpr float Kilobyte = 1024;

}  // namespace

/// One run of the update.
struct HotFixManager::Flow {
    engine::TaskHandle task;
    /// What has to be loaded, by package folder.
    engine::OrderedMap<std::string, std::shared_ptr<IAssetsDownloader>> updates;
    /// The one at work.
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
        // A newer version may have come meanwhile, and be larger.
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
    // Its first step runs inside that call, and a callback may have disposed of it there.
    if (flow->disposed) flow->Stop();
}

void HotFixManager::Dispose() {
    for (const Running& flow : std::exchange(m_flows, {})) {
        flow->disposed = true;
        flow->Stop();
    }
}

engine::Task<> HotFixManager::StartStep(std::shared_ptr<HotFixManager> self, Running flow) {
    while (true) {
        std::string error;
        try {
            co_await self->Update(flow);
            break;
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        // Whoever waits for the end has to hear of it.
        co_await self->Prompt(flow, error);
    }
    std::erase(self->m_flows, flow);
    self->OnFinish();
}

engine::Task<> HotFixManager::Update(Running flow) {
    do {
        co_await FindUpdates(flow);
    } while (flow->again);
    if (flow->updates.Empty()) co_return;
    co_await Offer(flow);
    do {
        co_await DownloadAll(flow);
    } while (flow->again);
}

engine::Task<> HotFixManager::Prompt(Running flow, std::string message) {
    const auto prompt = std::make_shared<HotfixUpdateError>(flow->nRetryTimes, std::move(message));
    flow->again = true;
    OnError(prompt);
    co_await prompt;
}

// --- What is new

engine::Task<> HotFixManager::FindUpdates(Running flow) {
    LoggerUtils::Log("Start hotFix......................");
    flow->updates.Clear();
    flow->nRetryTimes = 0;
    flow->again = false;

    if (!ServiceManager::Get<CloudController::Protocol::ICloudControllerManager>()->IsStarted()) {
        // Without a line no question is answered.
        const auto line = std::make_shared<CheckInitDataReady>();
        co_await Await(flow, line);
        if (flow->again) co_return;
    }
    const auto preload = CheckPreloadSpace::Create();
    co_await Await(flow, preload);
    if (flow->again) co_return;
    const std::vector<std::string> dirs = preload->resourceDirs.value_or(std::vector<std::string>());
    for (const std::string& dir : dirs) {
        const std::shared_ptr<IAssets> package = AssetsFactory::CreateAssets(dir, false);
        co_await CheckPackage(flow, package, "preloading");
        if (flow->again) co_return;
    }
    const auto ready = std::make_shared<CheckInitDataReady>();
    co_await Await(flow, ready);
    if (flow->again) co_return;
    const auto main = CheckMainRes::Create();
    co_await Await(flow, main);
    if (flow->again) co_return;
    if (main->hotFixUrl.empty()) {
        APPFramework::Core::HotfixUpdate::DropUnfinished(APPFramework::Impl::Assets("", MainDir, true));
        co_return;
    }
    do {
        flow->again = false;
        const auto package = std::make_shared<APPFramework::Impl::VumAssets>(
            main->hotFixUrl, std::string(MainDir), true, MetaEntrance::TelvoAssetsCreator::KnownServers());
        co_await CheckPackage(flow, package, "MainRes");
    } while (flow->again);
}

engine::Task<> HotFixManager::Await(Running flow, std::shared_ptr<HotfixCheckProcedure> step) {
    flow->timeout.Reset(step);
    while (!flow->timeout.CheckProc() && !step->HasError()) co_await engine::NextFrame();
    if (step->HasError())
        co_await Prompt(flow, step->Error());
    else if (flow->timeout.isTimeout)
        co_await Prompt(flow, CheckTimeout::Message);
}

engine::Task<> HotFixManager::CheckPackage(Running flow, std::shared_ptr<IAssets> package, std::string kind) {
    const auto updater = flow->current = AssetsFactory::CreateAssetsDownloader(package);
    flow->timeout.Reset(updater);
    App::Instance()->StartTask(updater->CheckUpdate());
    while (!flow->timeout.CheckCheckUpdate()) co_await engine::NextFrame();
    if (flow->timeout.isTimeout) {
        co_await Prompt(flow, CheckTimeout::Message);
        co_return;
    }
    // The client has to start also while the content server is down, so this alone is no reason to ask the
    // user.
    if (!updater->ErrorMessage().empty())
        LoggerUtils::LogError(kind + " " + package->ResourceDir() + ": " + updater->ErrorMessage());
    LoggerUtils::Log(kind + " needUpdate == " + engine::ToText(updater->NeedUpdate()));
    if (updater->NeedUpdate())
        flow->updates.Set(package->ResourceDir(), updater);
    else if (updater->Unfinished())
        co_await Prompt(flow, updater->ErrorMessage());
}

// --- What the user wants of it

engine::Task<> HotFixManager::Offer(Running flow) {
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

engine::Task<> HotFixManager::DownloadAll(Running flow) {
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
            co_await Prompt(flow, error);
            co_await engine::Seconds(2);
            ++flow->nRetryTimes;
            co_return;
        }
        engine::Guarded("Old bundles", [&] { updater->CleanOldBundles(); });
    }
}

}  // namespace Telvo::Zuzi::QEL::HotFix
