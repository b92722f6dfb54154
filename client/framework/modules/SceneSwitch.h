#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/scene/Task.h"

namespace Telvo::APPFramework::Protocol {

/// Switches to a scene, which may belong to another content package. In that case, makes this package the
/// current one, updates it and loads its scripts before the scene. Only one switch can run at a time.
class ISceneSwitch : public IService {
public:
    using Action = std::function<void()>;
    using OnProgress = std::function<void(float)>;
    using OnText = std::function<void(const std::string&)>;
    /// Asks the user whether to try again after `error`. The task must call `answer` before it ends;
    /// otherwise, the switch fails without another try.
    using DealFail = std::function<engine::Task<>(std::string error, std::function<void(bool)> answer)>;

    static Core::ServiceReferenceAttribute Reference() { return {"Scene", "Switch"}; }

    /// Returns the folder of the current package, relative to the persistent data folder. Every switch to a
    /// scene of another package changes this folder.
    virtual std::string CurrentCustomResourceDir() const = 0;
    virtual void SetCurrentCustomResourceDir(const std::string& dir) = 0;

    /// Returns a task that switches to a scene. The caller has to start it. If `newAssets` is null, the scene
    /// belongs to the current package. `options` is a JSON text, in which "pipeline" is the key of the
    /// pipeline settings to use from then on.
    ///
    /// `onDownloaded` and `onLoaded` get an error text, which is empty after a success. Every switch ends
    /// with `onLoaded`, unless it's cancelled. The scene opens after `onLoading` has been called with 1. Call
    /// Cancel() before you stop the task, or the download continues.
    virtual engine::Task<> SwitchSceneByName(
        std::shared_ptr<IAssetsManager> manager, std::shared_ptr<IAssets> newAssets, std::string sceneName,
        std::string options = "", Action onBeforeDownload = nullptr, OnProgress onDownloading = nullptr,
        OnText onDownloaded = nullptr, Action onBeforeLoad = nullptr, OnProgress onLoading = nullptr,
        OnText onLoaded = nullptr, OnText onBeforePipelineChange = nullptr,
        OnText onPipelineChanged = nullptr, DealFail askToRetry = nullptr) = 0;
    /// Cancels the switch if it's checking for an update or downloading it. Does nothing once the scene is
    /// being loaded.
    virtual void Cancel() = 0;
    /// Returns false only while the switch changes the pipeline settings. True doesn't mean that Cancel() has
    /// an effect: it's also true while the scene is being loaded, and if no switch is running.
    virtual bool CanCancel() const = 0;
};

}  // namespace Telvo::APPFramework::Protocol

namespace Telvo::APPFramework::Impl {

class SceneSwitch : public Protocol::ISceneSwitch, public std::enable_shared_from_this<SceneSwitch> {
public:
    std::string CurrentCustomResourceDir() const override { return currentCustomResourceDir; }
    void SetCurrentCustomResourceDir(const std::string& dir) override { currentCustomResourceDir = dir; }
    engine::Task<> SwitchSceneByName(std::shared_ptr<Protocol::IAssetsManager> manager,
                                     std::shared_ptr<Protocol::IAssets> newAssets, std::string sceneName,
                                     std::string options, Action onBeforeDownload, OnProgress onDownloading,
                                     OnText onDownloaded, Action onBeforeLoad, OnProgress onLoading,
                                     OnText onLoaded, OnText onBeforePipelineChange, OnText onPipelineChanged,
                                     DealFail askToRetry) override;
    void Cancel() override;
    bool CanCancel() const override { return !m_isChangingPipeline; }

private:
    struct Switch;
    using Running = std::shared_ptr<Switch>;

    static engine::Task<> Run(std::shared_ptr<SceneSwitch> self, Running run);
    engine::Task<> PreparePackage(Running run);
    engine::Task<> LoadScripts(Running run);
    bool IsCancelled(const std::shared_ptr<Protocol::IAssetsDownloader>& ownDownloader) const;
    engine::Task<bool> CheckForUpdate(Running run);
    engine::Task<bool> Download(Running run);
    static engine::Task<bool> AskToRetryOnError(Running run,
                                                std::shared_ptr<Protocol::IAssetsDownloader> ownDownloader);
    engine::Task<> ChangePipeline(Running run);
    engine::Task<> LoadScene(Running run);
    std::string OpenScene(const Switch& run, engine::SceneLoad& load);
    void RequestRepair(const Switch& run);
    bool RequestMissingFiles(const Switch& run);

    std::string currentCustomResourceDir;
    /// Whether the switch is changing the pipeline settings. It can't be cancelled meanwhile.
    bool m_isChangingPipeline = false;
    std::shared_ptr<Protocol::IAssetsDownloader> downloader;
    /// Whether the asset manager's current package isn't ready for use. If so, the next switch checks for an
    /// update, even if it's a switch to a scene of the same package.
    bool m_needsPreparation = false;
    /// Folder of the package that lacked files at the end of the last scene switch, or empty if it was
    /// complete.
    std::string m_incompletePackage;
};

}  // namespace Telvo::APPFramework::Impl

namespace Telvo::APPFramework {

/// Static shortcuts to the functions of ISceneSwitch, for code that doesn't use the ServiceManager, such as
/// downloaded modules.
class SceneManager {
public:
    static std::string CurrentCustomResourceDir() { return Get()->CurrentCustomResourceDir(); }
    static void SetCurrentCustomResourceDir(const std::string& dir) {
        Get()->SetCurrentCustomResourceDir(dir);
    }
    /// Takes the same arguments as ISceneSwitch::SwitchSceneByName().
    template <typename... Args>
    static engine::Task<> SwitchSceneByName(Args&&... args) {
        return Get()->SwitchSceneByName(std::forward<Args>(args)...);
    }
    static void Cancel() { Get()->Cancel(); }
    static bool CanCancel() { return Get()->CanCancel(); }

private:
    static std::shared_ptr<Protocol::ISceneSwitch> Get() {
        return ServiceManager::Get<Protocol::ISceneSwitch>();
    }
};

}  // namespace Telvo::APPFramework
