#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/framework/ServiceManager.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/scene/Task.h"

namespace Telvo::APPFramework::Protocol {

/// Takes the client into a scene that may belong to another content package: makes that package the current
/// one, brings it up to date, reloads its scripts, and loads the scene. One switch at a time.
class ISceneSwitch : public IService {
public:
    using Action = std::function<void()>;
    using OnProgress = std::function<void(float)>;
    using OnText = std::function<void(const std::string&)>;
    /// Asks whether to try again after `error`. Ends once the answer was given; no answer means no.
    using DealFail = std::function<engine::Task<>(std::string error, std::function<void(bool)> answer)>;

    static Core::ServiceReferenceAttribute Reference() { return {"Scene", "Switch"}; }

    /// The folder of the package that the last switch made current.
    virtual std::string CurrentCustomResourceDir() const = 0;
    virtual void SetCurrentCustomResourceDir(const std::string& dir) = 0;

    /// A task for the caller to run. Without `newAssets` the scene is the current package's. `extend` holds
    /// options as JSON: "pipeline" names pipeline settings to draw with from then on.
    ///
    /// Texts of onDownloaded and onLoaded are errors, empty after a success; onLoaded ends every switch that
    /// wasn't cancelled. The scene opens after onLoading has told 1. Whoever stops the task calls Cancel()
    /// first, or the download would go on.
    virtual engine::Task<> SwitchSceneByName(
        std::shared_ptr<IAssetsManager> manager, std::shared_ptr<IAssets> newAssets, std::string sceneName,
        std::string extend = "", Action onBeforeDownload = nullptr, OnProgress onDownloading = nullptr,
        OnText onDownloaded = nullptr, Action onBeforeLoad = nullptr, OnProgress onLoading = nullptr,
        OnText onLoaded = nullptr, OnText onBeforePipelineChange = nullptr,
        OnText onPipelineChanged = nullptr, DealFail dealDownloadFail = nullptr) = 0;
    /// Ends a check or a download, and with it the switch. Does nothing while the scene is being prepared.
    virtual void Cancel() = 0;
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
                                     std::string extend, Action onBeforeDownload, OnProgress onDownloading,
                                     OnText onDownloaded, Action onBeforeLoad, OnProgress onLoading,
                                     OnText onLoaded, OnText onBeforePipelineChange, OnText onPipelineChanged,
                                     DealFail dealDownloadFail) override;
    void Cancel() override;
    bool CanCancel() const override { return !isLoading; }

private:
    struct Switch;
    using Running = std::shared_ptr<Switch>;

    static engine::Task<> Run(std::shared_ptr<SceneSwitch> self, Running run);
    /// The new package's way: check, download, scripts.
    engine::Task<> Renew(Running run);
    /// Cancel() or another switch has taken the updater away, which ends this one.
    bool Lost(Switch& run, const std::shared_ptr<Protocol::IAssetsDownloader>& updater) const;
    engine::Task<> Check(Running run);
    engine::Task<> Download(Running run);
    /// How a check or download ended. After a failure the caller may want another try: Switch::retry.
    static engine::Task<> Judge(Running run, std::shared_ptr<Protocol::IAssetsDownloader> updater);
    engine::Task<> ChangePipeline(Running run);
    engine::Task<> LoadScene(Running run);
    /// Whatever has gone wrong with a package that is complete may lie in its files: the next switch looks at
    /// those that are known to be damaged, else at each of them.
    void Doubt(const Switch& run);
    /// Whether another switch may bring what the scene lacks.
    bool LacksFiles(const Switch& run);

    std::string currentCustomResourceDir;
    bool isLoading = false;
    std::shared_ptr<Protocol::IAssetsDownloader> downloader;
    /// The asset manager has a package that isn't ready, so even a switch to the current one goes the whole
    /// way.
    bool m_unfinished = false;
    /// The package that has just been found to lack something.
    std::string m_lacking;
};

}  // namespace Telvo::APPFramework::Impl

namespace Telvo::APPFramework {

/// The same for those who don't fetch services, such as session modules.
class SceneManager {
public:
    static std::string CurrentCustomResourceDir() { return Get()->CurrentCustomResourceDir(); }
    static void SetCurrentCustomResourceDir(const std::string& dir) {
        Get()->SetCurrentCustomResourceDir(dir);
    }
    /// Takes the arguments of ISceneSwitch.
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
