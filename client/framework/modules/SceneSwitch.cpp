#include "client/framework/modules/SceneSwitch.h"

#include "client/framework/App.h"
#include "client/framework/update/CheckTimeout.h"
#include "client/framework/update/HotfixUpdate.h"
#include "engine/base/Log.h"
#include "engine/render/Pipeline.h"

namespace Telvo::APPFramework::Impl {

using engine::CallHook;

namespace {

/// Keeps a flag set while this object exists. In a task, the flag is also reset if the task is stopped.
class FlagScope {
public:
    explicit FlagScope(bool& flag) : m_flag(flag) { m_flag = true; }
    ~FlagScope() { m_flag = false; }
    FlagScope(const FlagScope&) = delete;
    FlagScope& operator=(const FlagScope&) = delete;

private:
    bool& m_flag;
};

}  // namespace

/// Arguments and state of one scene switch.
struct SceneSwitch::Switch {
    std::shared_ptr<Protocol::IAssetsManager> manager;
    std::shared_ptr<Protocol::IAssets> newAssets;
    std::string sceneName, options;
    Action onBeforeDownload;
    OnProgress onDownloading;
    OnText onDownloaded;
    Action onBeforeLoad;
    OnProgress onLoading;
    OnText onLoaded, onBeforePipelineChange, onPipelineChanged;
    DealFail askToRetry;

    Core::CheckTimeout watchdog;
    /// Error of the last step, or empty.
    std::string errorMessage;
    bool cancelled = false;
};

engine::Task<> SceneSwitch::SwitchSceneByName(std::shared_ptr<Protocol::IAssetsManager> manager,
                                              std::shared_ptr<Protocol::IAssets> newAssets,
                                              std::string sceneName, std::string options,
                                              Action onBeforeDownload, OnProgress onDownloading,
                                              OnText onDownloaded, Action onBeforeLoad, OnProgress onLoading,
                                              OnText onLoaded, OnText onBeforePipelineChange,
                                              OnText onPipelineChanged, DealFail askToRetry) {
    auto run = std::make_shared<Switch>();
    run->manager = std::move(manager);
    run->newAssets = std::move(newAssets);
    run->sceneName = std::move(sceneName);
    run->options = std::move(options);
    run->onBeforeDownload = std::move(onBeforeDownload);
    run->onDownloading = std::move(onDownloading);
    run->onDownloaded = std::move(onDownloaded);
    run->onBeforeLoad = std::move(onBeforeLoad);
    run->onLoading = std::move(onLoading);
    run->onLoaded = std::move(onLoaded);
    run->onBeforePipelineChange = std::move(onBeforePipelineChange);
    run->onPipelineChanged = std::move(onPipelineChanged);
    run->askToRetry = std::move(askToRetry);
    return Run(shared_from_this(), std::move(run));
}

void SceneSwitch::Cancel() {
    if (m_isChangingPipeline) return;
    // The switch notices that its downloader is gone, see IsCancelled().
    const auto updater = std::exchange(downloader, nullptr);
    if (updater) updater->StopUpdate();
}

engine::Task<> SceneSwitch::Run(std::shared_ptr<SceneSwitch> self, Running run) {
    if (run->newAssets) {
        const std::string resourceDir = run->newAssets->ResourceDir();
        const bool isOtherPackage = resourceDir != self->currentCustomResourceDir;
        const bool mustPrepare = !resourceDir.empty() && (isOtherPackage || self->m_needsPreparation);
        if (mustPrepare) co_await self->PreparePackage(run);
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
    m_needsPreparation = true;
    try {
        run->manager->SetAssets(run->newAssets);
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        CallHook(run->onDownloaded, run->errorMessage);
        co_return;
    }

    bool mustCheck = true;
    while (mustCheck) mustCheck = co_await CheckForUpdate(run);
    if (run->cancelled) co_return;

    const bool needsUpdate = run->errorMessage.empty() && downloader->NeedUpdate();
    if (needsUpdate) {
        bool mustDownload = true;
        while (mustDownload) mustDownload = co_await Download(run);
        if (run->cancelled) co_return;

        if (run->errorMessage.empty())
            engine::CatchAndLog("Can't delete old bundles", [&] { downloader->CleanOldBundles(); });
    }
    // If there was nothing to download, only an error is reported.
    if (needsUpdate || !run->errorMessage.empty()) CallHook(run->onDownloaded, run->errorMessage);
    downloader = nullptr;

    if (run->errorMessage.empty()) co_await LoadScripts(run);
}

engine::Task<> SceneSwitch::LoadScripts(Running run) {
    const auto areLoaded = std::make_shared<bool>(false);
    try {
        run->manager->LoadScript([areLoaded] { *areLoaded = true; });
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        engine::LogError("Scene switch: {0}", run->errorMessage);
        MarkDamaged(*run);
        co_return;
    }
    while (!*areLoaded) co_await engine::NextFrame();
    m_needsPreparation = false;
}

bool SceneSwitch::IsCancelled(const std::shared_ptr<Protocol::IAssetsDownloader>& updater) const {
    return downloader != updater;
}

engine::Task<bool> SceneSwitch::CheckForUpdate(Running run) {
    run->errorMessage.clear();
    const auto updater = AssetsFactory::CreateAssetsDownloader(run->newAssets);
    downloader = updater;
    Utility::App::Instance()->StartTask(updater->CheckUpdate());

    run->watchdog.Reset(updater);
    // CheckCheckUpdate() returns true when the check has ended or takes too long.
    while (!run->watchdog.CheckCheckUpdate()) {
        co_await engine::NextFrame();
        run->cancelled = IsCancelled(updater);
        if (run->cancelled) co_return false;
    }
    const bool mustRepeat = co_await HandleResult(run, updater);
    co_return mustRepeat;
}

engine::Task<bool> SceneSwitch::Download(Running run) {
    run->errorMessage.clear();

    // Cancel() may have been called while the user was asked whether to try again.
    const auto updater = downloader;
    run->cancelled = !updater;
    if (run->cancelled) co_return false;

    CallHook(run->onBeforeDownload);
    run->cancelled = IsCancelled(updater);
    if (run->cancelled) co_return false;

    updater->StartUpdate();
    run->watchdog.Reset(updater);
    // CheckDownload() returns true when the download has ended or is stuck.
    while (!run->watchdog.CheckDownload()) {
        CallHook(run->onDownloading, updater->Progress());
        co_await engine::NextFrame();
        run->cancelled = IsCancelled(updater);
        if (run->cancelled) co_return false;
    }
    const bool mustRepeat = co_await HandleResult(run, updater);
    co_return mustRepeat;
}

engine::Task<bool> SceneSwitch::HandleResult(Running run,
                                             std::shared_ptr<Protocol::IAssetsDownloader> updater) {
    run->errorMessage = run->watchdog.isTimeout ? Core::CheckTimeout::Message : updater->ErrorMessage();
    if (run->errorMessage.empty() || !run->askToRetry) co_return false;

    // `shouldRetry` is shared with the callback, since askToRetry() may keep the callback and call it
    // after its task has ended. Such a late call has no effect.
    const auto shouldRetry = std::make_shared<bool>(false);
    const auto onAnswer = [shouldRetry](bool answer) { *shouldRetry = answer; };
    try {
        engine::Task<> question = run->askToRetry(run->errorMessage, onAnswer);
        co_await std::move(question);
    } catch (const std::exception& error) {
        engine::LogError("Scene switch: {0}", error.what());
    } catch (...) {
        engine::LogError("Scene switch: unknown error while handling a failed download");
    }
    co_return *shouldRetry;
}

engine::Task<> SceneSwitch::LoadScene(Running run) {
    // Cancel() has no effect while the pipeline settings change.
    {
        const FlagScope scope(m_isChangingPipeline);
        co_await ChangePipeline(run);
    }

    // Only load the scene here, and open it below with OpenScene(). If the switch is stopped while the scene
    // is loading, the scene must not appear.
    constexpr bool ActivateOnLoad = false;
    constexpr int Priority = 100;
    const auto load =
        run->manager->LoadSceneAsync(run->sceneName, engine::SceneMode::Single, ActivateOnLoad, Priority);
    co_await engine::NextFrame();
    while (load->KeepWaiting()) {
        CallHook(run->onLoading, load->Progress());
        co_await engine::NextFrame();
    }
    CallHook(run->onLoading, 1.f);

    const std::string error = OpenScene(*run, *load);
    CallHook(run->onLoaded, error);
}

std::string SceneSwitch::OpenScene(const Switch& run, engine::SceneLoad& load) {
    if (!load.Error().empty()) {
        MarkDamaged(run);
        return load.Error();
    }
    if (CheckForMissingFiles(run)) return "Files of the package are missing or damaged";

    try {
        load.Activate();
        return "";
    } catch (const std::exception& error) {
        MarkDamaged(run);
        return error.what();
    }
}

void SceneSwitch::MarkDamaged(const Switch& run) {
    if (!run.newAssets || run.newAssets->ResourceDir().empty()) return;
    m_needsPreparation = true;

    // Files that couldn't be read are marked in the package's version list already. If there are none, it
    // isn't known which files are damaged, so mark all.
    const bool hasMarkedFiles = Core::HotfixUpdate::IsUnfinished(*run.newAssets);
    if (!hasMarkedFiles) Core::HotfixUpdate::MarkDamaged(run.newAssets->GetLocal());
}

bool SceneSwitch::CheckForMissingFiles(const Switch& run) {
    const std::string package = run.newAssets ? run.newAssets->ResourceDir() : "";
    // IsUnfinished() is also true if files couldn't be read, because they are then marked as damaged in the
    // package's version list.
    const bool lacksFiles = !package.empty() && Core::HotfixUpdate::IsUnfinished(*run.newAssets);
    if (lacksFiles) m_needsPreparation = true;

    const bool lackedFilesBefore = m_incompletePackage == package;
    m_incompletePackage = lacksFiles ? package : "";

    // If the package already lacked files at the last switch, downloading them again hasn't helped. So open
    // the scene without them.
    return lacksFiles && !lackedFilesBefore;
}

engine::Task<> SceneSwitch::ChangePipeline(Running run) {
    std::string key;
    if (!run->options.empty()) {
        engine::CatchAndLog("Scene switch options",
                            [&] { key = engine::JsonData::Parse(run->options).GetValue("pipeline", ""); });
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
