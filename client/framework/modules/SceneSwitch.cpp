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
    const auto stoppedDownloader = std::exchange(downloader, nullptr);
    if (stoppedDownloader) stoppedDownloader->StopUpdate();
}

/// The whole switch. Ends early, without calling `onLoaded`, if it's cancelled.
engine::Task<> SceneSwitch::Run(std::shared_ptr<SceneSwitch> self, Running run) {
    if (run->newAssets) {
        const std::string resourceDir = run->newAssets->ResourceDir();
        const bool isOtherPackage = resourceDir != self->currentCustomResourceDir;
        const bool mustPrepare = !resourceDir.empty() && (isOtherPackage || self->m_needsPreparation);
        if (mustPrepare) co_await self->PreparePackage(run);
        if (run->cancelled) co_return;
        // Do this even if the check or the download has failed: the asset manager has already got the new
        // package.
        self->currentCustomResourceDir = resourceDir;
    }

    CallHook(run->onBeforeLoad);  // also after an error
    if (run->errorMessage.empty())
        co_await self->LoadScene(run);
    else
        CallHook(run->onLoaded, run->errorMessage);
}

/// Checks the new package for an update, downloads it, and loads the scripts. Stores an error in `run`.
engine::Task<> SceneSwitch::PreparePackage(Running run) {
    // LoadScripts() resets this when the package is ready for use.
    m_needsPreparation = true;
    try {
        run->manager->SetAssets(run->newAssets);
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        CallHook(run->onDownloaded, run->errorMessage);
        co_return;
    }

    // After an error, CheckForUpdate() asks the user whether to try again, and returns the answer. So does
    // Download().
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

/// Loads the new package's scripts. If that fails, stores the error in `run`, and the next switch repairs the
/// package.
engine::Task<> SceneSwitch::LoadScripts(Running run) {
    const auto areLoaded = std::make_shared<bool>(false);
    try {
        run->manager->LoadScript([areLoaded] { *areLoaded = true; });
    } catch (const std::exception& error) {
        run->errorMessage = error.what();
        engine::LogError("Scene switch: {0}", run->errorMessage);
        RequestRepair(*run);
        co_return;
    }
    while (!*areLoaded) co_await engine::NextFrame();
    m_needsPreparation = false;
}

/// Returns whether the switch that uses `ownDownloader` was cancelled: Cancel() resets the member
/// `downloader`, and the start of another switch replaces it.
bool SceneSwitch::IsCancelled(const std::shared_ptr<Protocol::IAssetsDownloader>& ownDownloader) const {
    return downloader != ownDownloader;
}

/// Checks the new package for an update. Returns true if that has failed and the user wants to try again.
engine::Task<bool> SceneSwitch::CheckForUpdate(Running run) {
    run->errorMessage.clear();
    const auto ownDownloader = AssetsFactory::CreateAssetsDownloader(run->newAssets);
    downloader = ownDownloader;
    Utility::App::Instance()->StartTask(ownDownloader->CheckUpdate());

    run->watchdog.Reset(ownDownloader);
    // CheckCheckUpdate() returns true when the check has ended or takes too long.
    while (!run->watchdog.CheckCheckUpdate()) {
        co_await engine::NextFrame();
        run->cancelled = IsCancelled(ownDownloader);
        if (run->cancelled) co_return false;
    }
    const bool mustRepeat = co_await AskToRetryOnError(run, ownDownloader);
    co_return mustRepeat;
}

/// Downloads the update. Returns true if that has failed and the user wants to try again.
engine::Task<bool> SceneSwitch::Download(Running run) {
    run->errorMessage.clear();

    // Cancel() may have been called while the user was asked whether to try again.
    const auto ownDownloader = downloader;
    run->cancelled = !ownDownloader;
    if (run->cancelled) co_return false;

    CallHook(run->onBeforeDownload);
    // The callback may have called Cancel(), too.
    run->cancelled = IsCancelled(ownDownloader);
    if (run->cancelled) co_return false;

    ownDownloader->StartUpdate();
    run->watchdog.Reset(ownDownloader);
    // CheckDownload() returns true when the download has ended or is stuck.
    while (!run->watchdog.CheckDownload()) {
        CallHook(run->onDownloading, ownDownloader->Progress());
        co_await engine::NextFrame();
        run->cancelled = IsCancelled(ownDownloader);
        if (run->cancelled) co_return false;
    }
    const bool mustRepeat = co_await AskToRetryOnError(run, ownDownloader);
    co_return mustRepeat;
}

/// Stores the error of a check or download in `run`. After a failure, asks the user whether to try again, and
/// returns the answer.
engine::Task<bool> SceneSwitch::AskToRetryOnError(
    Running run, std::shared_ptr<Protocol::IAssetsDownloader> ownDownloader) {
    const bool hasTimedOut = run->watchdog.isTimeout;
    run->errorMessage = hasTimedOut ? Core::CheckTimeout::Message : ownDownloader->ErrorMessage();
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
    // The switch can't be cancelled while it changes the settings of the render pipeline: see CanCancel().
    {
        const FlagScope scope(m_isChangingPipeline);
        co_await ChangePipeline(run);
    }

    // Only load the scene here, and open it below with OpenScene(). If the switch is stopped while the scene
    // is loading, the scene must not appear.
    constexpr bool ActivateOnLoad = false;
    constexpr int DefaultPriority = 100;
    const auto load = run->manager->LoadSceneAsync(run->sceneName, engine::SceneMode::Single, ActivateOnLoad,
                                                   DefaultPriority);
    co_await engine::NextFrame();
    while (load->KeepWaiting()) {
        CallHook(run->onLoading, load->Progress());
        co_await engine::NextFrame();
    }
    CallHook(run->onLoading, 1.f);

    const std::string error = OpenScene(*run, *load);
    CallHook(run->onLoaded, error);
}

/// Opens a scene that has been loaded. Returns an error text, which is empty after a success.
std::string SceneSwitch::OpenScene(const Switch& run, engine::SceneLoad& load) {
    if (!load.Error().empty()) {
        RequestRepair(run);
        return load.Error();
    }
    const bool mustRepairFirst = RequestMissingFiles(run);
    if (mustRepairFirst) return "Files of the package are missing or damaged";

    try {
        load.Activate();
        return "";
    } catch (const std::exception& error) {
        RequestRepair(run);
        return error.what();
    }
}

/// Makes the next switch repair the package. Called when a switch has failed although the package is
/// complete, since damaged files may be the reason. If it isn't known which files are damaged, the next
/// switch verifies the bundles and downloads all other files again.
void SceneSwitch::RequestRepair(const Switch& run) {
    if (!run.newAssets || run.newAssets->ResourceDir().empty()) return;
    m_needsPreparation = true;

    // Files that couldn't be read are marked as damaged in the package's version list already, which
    // IsUnfinished() examines. If none are marked, it isn't known which files are damaged, so mark all.
    const bool hasMarkedFiles = Core::HotfixUpdate::IsUnfinished(*run.newAssets);
    if (!hasMarkedFiles) Core::HotfixUpdate::MarkDamaged(run.newAssets->GetLocal());
}

/// If the scene's package lacks files, makes the next switch download them. Returns true if this switch must
/// fail because of them. Returns false if files were already missing after the last switch: the scene then
/// opens without them.
bool SceneSwitch::RequestMissingFiles(const Switch& run) {
    const std::string package = run.newAssets ? run.newAssets->ResourceDir() : "";
    // Files that couldn't be read are marked as damaged in the package's version list. IsUnfinished() returns
    // true then, too.
    const bool lacksFiles = !package.empty() && Core::HotfixUpdate::IsUnfinished(*run.newAssets);
    if (lacksFiles) m_needsPreparation = true;

    const bool lackedFilesBefore = m_incompletePackage == package;
    m_incompletePackage = lacksFiles ? package : "";

    // If the package already lacked files at the last switch, downloading them again hasn't helped. So open
    // the scene without them.
    return lacksFiles && !lackedFilesBefore;
}

/// Changes the settings of the render pipeline if the switch's options name new ones. Calls
/// `onBeforePipelineChange` and `onPipelineChanged` in any case.
engine::Task<> SceneSwitch::ChangePipeline(Running run) {
    std::string settingsKey;  // asset key of the new settings
    if (!run->options.empty()) {
        engine::CatchAndLog("Scene switch options", [&] {
            settingsKey = engine::JsonData::Parse(run->options).GetValue("pipeline", "");
        });
    }

    // Don't use CallHook() for these two callbacks: it catches exceptions, but theirs must end the switch.
    if (run->onBeforePipelineChange) run->onBeforePipelineChange(settingsKey);
    if (!settingsKey.empty()) {
        const auto load = run->manager->LoadAssetAsync<engine::PipelineSettings>(settingsKey);
        co_await load;
        if (load->Result()) {
            engine::PipelineSettings::SetCurrent(load->Result());
        } else {
            // The old settings stay in use, so pass an empty key to the callback below.
            engine::LogError("Scene switch: {0}", load->Error());
            settingsKey.clear();
        }
    }
    if (run->onPipelineChanged) run->onPipelineChanged(settingsKey);
}

}  // namespace Telvo::APPFramework::Impl
