#include "client/framework/modules/SceneSwitch.h"

#include "client/framework/App.h"
#include "client/framework/update/CheckTimeout.h"
#include "client/framework/update/HotfixUpdate.h"
#include "engine/base/Log.h"
#include "engine/render/Pipeline.h"

namespace Telvo::APPFramework::Impl {

using engine::CallHook;

/// Arguments and state of one scene switch.
struct SceneSwitch::Switch {
    std::shared_ptr<Protocol::IAssetsManager> manager;
    std::shared_ptr<Protocol::IAssets> newAssets;
    std::string sceneName, extend;
    Action onBeforeDownload;
    OnProgress onDownloading;
    OnText onDownloaded;
    Action onBeforeLoad;
    OnProgress onLoading;
    OnText onLoaded, onBeforePipelineChange, onPipelineChanged;
    DealFail dealDownloadFail;

    Core::CheckTimeout watchdog;
    std::string errorMessage;
    bool retry = false;
    bool cancelled = false;
};

engine::Task<> SceneSwitch::SwitchSceneByName(std::shared_ptr<Protocol::IAssetsManager> manager,
                                              std::shared_ptr<Protocol::IAssets> newAssets,
                                              std::string sceneName, std::string extend,
                                              Action onBeforeDownload, OnProgress onDownloading,
                                              OnText onDownloaded, Action onBeforeLoad, OnProgress onLoading,
                                              OnText onLoaded, OnText onBeforePipelineChange,
                                              OnText onPipelineChanged, DealFail dealDownloadFail) {
    return Run(
        shared_from_this(),
        std::make_shared<Switch>(Switch{
            std::move(manager), std::move(newAssets), std::move(sceneName), std::move(extend),
            std::move(onBeforeDownload), std::move(onDownloading), std::move(onDownloaded),
            std::move(onBeforeLoad), std::move(onLoading), std::move(onLoaded),
            std::move(onBeforePipelineChange), std::move(onPipelineChanged), std::move(dealDownloadFail)}));
}

void SceneSwitch::Cancel() {
    if (isLoading) return;
    if (const auto updater = std::exchange(downloader, nullptr)) updater->StopUpdate();
}

engine::Task<> SceneSwitch::Run(std::shared_ptr<SceneSwitch> self, Running run) {
    if (run->newAssets) {
        const std::string resourceDir = run->newAssets->ResourceDir();
        if (!resourceDir.empty() && (resourceDir != self->currentCustomResourceDir || self->m_unfinished))
            co_await self->PreparePackage(run);
        if (run->cancelled) co_return;
        self->currentCustomResourceDir = resourceDir;
    }
    CallHook(run->onBeforeLoad);
    if (run->errorMessage.empty())
        co_await self->LoadScene(run);
    else
        CallHook(run->onLoaded, run->errorMessage);
}

engine::Task<> SceneSwitch::PreparePackage(Running run) {
    m_unfinished = true;
    try {
        run->manager->SetAssets(run->newAssets);
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        CallHook(run->onDownloaded, run->errorMessage);
        co_return;
    }
    do {
        co_await CheckForUpdate(run);
    } while (run->retry);
    if (run->cancelled) co_return;
    if (run->errorMessage.empty() && downloader->NeedUpdate()) {
        do {
            co_await Download(run);
        } while (run->retry);
        if (run->cancelled) co_return;
        if (run->errorMessage.empty())
            engine::CatchAndLog("Can't delete old bundles", [&] { downloader->CleanOldBundles(); });
        CallHook(run->onDownloaded, run->errorMessage);
    } else if (!run->errorMessage.empty()) {
        CallHook(run->onDownloaded, run->errorMessage);
    }
    downloader = nullptr;
    if (!run->errorMessage.empty()) co_return;
    const auto over = std::make_shared<bool>(false);
    try {
        run->manager->LoadScript([over] { *over = true; });
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        engine::LogError("Scene switch: {0}", run->errorMessage);
        MarkDamaged(*run);
        co_return;
    }
    while (!*over) co_await engine::NextFrame();
    m_unfinished = false;
}

bool SceneSwitch::IsCancelled(Switch& run,
                              const std::shared_ptr<Protocol::IAssetsDownloader>& updater) const {
    return run.cancelled = downloader != updater;
}

engine::Task<> SceneSwitch::CheckForUpdate(Running run) {
    run->errorMessage.clear();
    run->retry = false;
    const auto updater = AssetsFactory::CreateAssetsDownloader(run->newAssets);
    downloader = updater;
    Utility::App::Instance()->StartTask(updater->CheckUpdate());
    run->watchdog.Reset(updater);
    while (!run->watchdog.CheckCheckUpdate()) {
        co_await engine::NextFrame();
        if (IsCancelled(*run, updater)) co_return;
    }
    co_await HandleResult(run, updater);
}

engine::Task<> SceneSwitch::Download(Running run) {
    run->errorMessage.clear();
    run->retry = false;
    const auto updater = downloader;
    run->cancelled = !updater;
    if (run->cancelled) co_return;
    CallHook(run->onBeforeDownload);
    if (IsCancelled(*run, updater)) co_return;
    updater->StartUpdate();
    run->watchdog.Reset(updater);
    while (!run->watchdog.CheckDownload()) {
        CallHook(run->onDownloading, updater->Progress());
        co_await engine::NextFrame();
        if (IsCancelled(*run, updater)) co_return;
    }
    co_await HandleResult(run, updater);
}

engine::Task<> SceneSwitch::HandleResult(Running run, std::shared_ptr<Protocol::IAssetsDownloader> updater) {
    run->errorMessage = run->watchdog.isTimeout ? Core::CheckTimeout::Message : updater->ErrorMessage();
    if (run->errorMessage.empty() || !run->dealDownloadFail) co_return;
    // `again` is shared with the callback, since dealDownloadFail() may keep the callback and call it after
    // its task has ended. Such a late call has no effect.
    const auto again = std::make_shared<bool>(false);
    try {
        engine::Task<> question =
            run->dealDownloadFail(run->errorMessage, [again](bool yes) { *again = yes; });
        co_await std::move(question);
    } catch (const std::exception& error) {
        engine::LogError("Scene switch: {0}", error.what());
    } catch (...) {
        engine::LogError("Scene switch: unknown error while handling a failed download");
    }
    run->retry = *again;
}

engine::Task<> SceneSwitch::LoadScene(Running run) {
    {
        isLoading = true;
        // Resets `isLoading` at the end of this scope, even if the task is stopped.
        const std::shared_ptr<void> end(this, [this](void*) { isLoading = false; });
        co_await ChangePipeline(run);
    }
    // Only load the scene here, and open it below with Activate(). If the switch is stopped while the scene
    // is loading, the scene must not appear.
    const auto load = run->manager->LoadSceneAsync(run->sceneName, engine::SceneMode::Single, false, 100);
    co_await engine::NextFrame();
    while (load->KeepWaiting()) {
        CallHook(run->onLoading, load->Progress());
        co_await engine::NextFrame();
    }
    CallHook(run->onLoading, 1.f);
    std::string error = load->Error();
    if (error.empty() && LacksFiles(*run)) {
        error = "Files of the package are missing or damaged";
    } else {
        try {
            load->Activate();
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        if (!error.empty()) MarkDamaged(*run);
    }
    CallHook(run->onLoaded, error);
}

void SceneSwitch::MarkDamaged(const Switch& run) {
    if (!run.newAssets || run.newAssets->ResourceDir().empty()) return;
    m_unfinished = true;
    // If it's known which files are damaged, they are marked in the package's version list already.
    // Otherwise, mark all files.
    if (!Core::HotfixUpdate::IsUnfinished(*run.newAssets))
        Core::HotfixUpdate::MarkDamaged(run.newAssets->GetLocal());
}

bool SceneSwitch::LacksFiles(const Switch& run) {
    const std::string package = run.newAssets ? run.newAssets->ResourceDir() : "";
    // IsUnfinished() is also true if files couldn't be read, because they are then marked as damaged in the
    // package's version list.
    const bool lacks = !package.empty() && Core::HotfixUpdate::IsUnfinished(*run.newAssets);
    if (lacks) m_unfinished = true;
    // If the package already lacked files at the last switch, downloading them again hasn't helped. So open
    // the scene without them.
    return std::exchange(m_incompletePackage, lacks ? package : "") != package && lacks;
}

engine::Task<> SceneSwitch::ChangePipeline(Running run) {
    std::string key;
    if (!run->extend.empty()) {
        engine::CatchAndLog("Scene switch options",
                            [&] { key = engine::JsonData::Parse(run->extend).GetValue("pipeline", ""); });
    }
    if (run->onBeforePipelineChange) run->onBeforePipelineChange(key);
    if (!key.empty()) {
        const auto load = run->manager->LoadAssetAsync<engine::PipelineSettings>(key);
        co_await load;
        if (load->Result()) {
            engine::PipelineSettings::SetCurrent(load->Result());
        } else {
            // The old pipeline settings stay in use, so pass an empty key to the callback below.
            engine::LogError("Scene switch: {0}", load->Error());
            key.clear();
        }
    }
    if (run->onPipelineChanged) run->onPipelineChanged(key);
}

}  // namespace Telvo::APPFramework::Impl
