#include "client/framework/modules/SceneSwitch.h"

#include "client/framework/App.h"
#include "client/framework/update/CheckTimeout.h"
#include "client/framework/update/HotfixUpdate.h"
#include "engine/base/Log.h"
#include "engine/render/Pipeline.h"

namespace Telvo::APPFramework::Impl {

using engine::Tell;

/// One switch: what it was asked for, and how it goes.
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
            co_await self->Renew(run);
        if (run->cancelled) co_return;
        self->currentCustomResourceDir = resourceDir;
    }
    Tell(run->onBeforeLoad);
    if (run->errorMessage.empty())
        co_await self->LoadScene(run);
    else
        Tell(run->onLoaded, run->errorMessage);
}

engine::Task<> SceneSwitch::Renew(Running run) {
    m_unfinished = true;
    try {
        run->manager->SetAssets(run->newAssets);
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        Tell(run->onDownloaded, run->errorMessage);
        co_return;
    }
    do {
        co_await Check(run);
    } while (run->retry);
    if (run->cancelled) co_return;
    if (run->errorMessage.empty() && downloader->NeedUpdate()) {
        do {
            co_await Download(run);
        } while (run->retry);
        if (run->cancelled) co_return;
        if (run->errorMessage.empty()) engine::Guarded("Old bundles", [&] { downloader->CleanOldBundles(); });
        Tell(run->onDownloaded, run->errorMessage);
    } else if (!run->errorMessage.empty()) {
        Tell(run->onDownloaded, run->errorMessage);
    }
    downloader = nullptr;
    if (!run->errorMessage.empty()) co_return;
    const auto over = std::make_shared<bool>(false);
    try {
        run->manager->LoadScript([over] { *over = true; });
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        engine::LogError("Scene switch: {0}", run->errorMessage);
        Doubt(*run);
        co_return;
    }
    while (!*over) co_await engine::NextFrame();
    m_unfinished = false;
}

bool SceneSwitch::Lost(Switch& run, const std::shared_ptr<Protocol::IAssetsDownloader>& updater) const {
    return run.cancelled = downloader != updater;
}

engine::Task<> SceneSwitch::Check(Running run) {
    run->errorMessage.clear();
    run->retry = false;
    const auto updater = AssetsFactory::CreateAssetsDownloader(run->newAssets);
    downloader = updater;
    Utility::App::Instance()->StartTask(updater->CheckUpdate());
    run->watchdog.Reset(updater);
    while (!run->watchdog.CheckCheckUpdate()) {
        co_await engine::NextFrame();
        if (Lost(*run, updater)) co_return;
    }
    co_await Judge(run, updater);
}

engine::Task<> SceneSwitch::Download(Running run) {
    run->errorMessage.clear();
    run->retry = false;
    const auto updater = downloader;
    run->cancelled = !updater;
    if (run->cancelled) co_return;
    Tell(run->onBeforeDownload);
    if (Lost(*run, updater)) co_return;
    updater->StartUpdate();
    run->watchdog.Reset(updater);
    while (!run->watchdog.CheckDownload()) {
        Tell(run->onDownloading, updater->Progress());
        co_await engine::NextFrame();
        if (Lost(*run, updater)) co_return;
    }
    co_await Judge(run, updater);
}

engine::Task<> SceneSwitch::Judge(Running run, std::shared_ptr<Protocol::IAssetsDownloader> updater) {
    run->errorMessage = run->watchdog.isTimeout ? Core::CheckTimeout::Message : updater->ErrorMessage();
    if (run->errorMessage.empty() || !run->dealDownloadFail) co_return;
    // An answer that comes later counts for nothing.
    const auto again = std::make_shared<bool>(false);
    try {
        engine::Task<> question =
            run->dealDownloadFail(run->errorMessage, [again](bool yes) { *again = yes; });
        co_await std::move(question);
    } catch (const std::exception& error) {
        engine::LogError("Scene switch: {0}", error.what());
    } catch (...) {
        engine::LogError("Scene switch: the question has failed");
    }
    run->retry = *again;
}

engine::Task<> SceneSwitch::LoadScene(Running run) {
    {
        isLoading = true;
        // However this ends: nothing may stay locked.
        const std::shared_ptr<void> end(this, [this](void*) { isLoading = false; });
        co_await ChangePipeline(run);
    }
    // Opened only at the end: when the switch is stopped meanwhile, its scene must not appear.
    const auto load = run->manager->LoadSceneAsync(run->sceneName, engine::SceneMode::Single, false, 100);
    co_await engine::NextFrame();
    while (load->KeepWaiting()) {
        Tell(run->onLoading, load->Progress());
        co_await engine::NextFrame();
    }
    Tell(run->onLoading, 1.f);
    std::string error = load->Error();
    if (error.empty() && LacksFiles(*run)) {
        error = "Files of the package are damaged";
    } else {
        try {
            load->Activate();
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        if (!error.empty()) Doubt(*run);
    }
    Tell(run->onLoaded, error);
}

void SceneSwitch::Doubt(const Switch& run) {
    if (!run.newAssets || run.newAssets->ResourceDir().empty()) return;
    m_unfinished = true;
    // Whoever has met a damaged file has named it already.
    if (!Core::HotfixUpdate::IsUnfinished(*run.newAssets))
        Core::HotfixUpdate::Doubt(run.newAssets->GetLocal());
}

bool SceneSwitch::LacksFiles(const Switch& run) {
    const std::string package = run.newAssets ? run.newAssets->ResourceDir() : "";
    // Each file that couldn't be read was reported to the updater.
    const bool lacks = !package.empty() && Core::HotfixUpdate::IsUnfinished(*run.newAssets);
    if (lacks) m_unfinished = true;
    // What is still missing then can't be had: better a scene without it than none.
    return std::exchange(m_lacking, lacks ? package : "") != package && lacks;
}

engine::Task<> SceneSwitch::ChangePipeline(Running run) {
    std::string key;
    if (!run->extend.empty()) {
        engine::Guarded("Scene switch options",
                        [&] { key = engine::JsonData::Parse(run->extend).GetValue("pipeline", ""); });
    }
    if (run->onBeforePipelineChange) run->onBeforePipelineChange(key);
    if (!key.empty()) {
        const auto load = run->manager->LoadAssetAsync<engine::PipelineSettings>(key);
        co_await load;
        if (load->Result()) {
            engine::PipelineSettings::SetCurrent(load->Result());
        } else {
            // Better the pipeline that is there than none.
            engine::LogError("Scene switch: {0}", load->Error());
            key.clear();
        }
    }
    if (run->onPipelineChanged) run->onPipelineChanged(key);
}

}  // namespace Telvo::APPFramework::Impl
