#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "client/entrance/hotfix/HotFixSteps.h"
#include "client/framework/Service.h"
#include "client/framework/update/Assets.h"

namespace Telvo::Zuzi::QEL::HotFix::Protocol {

/// Updates content before the user enters the first space: the client's own package, and the packages that
/// cloud control, the configuration server, lists for preloading. This service has no UI: the caller has to
/// answer its offers and errors, usually after asking the user. Main thread only.
class IHotFixManager : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"HotFixModule", "HotFix"}; }

    /// Sets the callbacks. `OnUserChooseUpdate` offers a download, which begins when StartUpdate() of the
    /// argument is called. `OnError` gets an error, after which the update waits for StartRetry() of the
    /// argument. `OnStartUpdate` is called before the download, with the total size of the packages in
    /// kilobytes; it may be null. `OnProcess` is called in every frame of a download, with the progress from
    /// 0 to 1. `OnFinish` is called once, at the end.
    virtual void Init(std::function<void()> OnFinish,
                      std::function<void(std::shared_ptr<UserChooseHotFixUpdate>)> OnUserChooseUpdate,
                      std::function<void(std::shared_ptr<HotfixUpdateError>)> OnError,
                      std::function<void(float)> OnProcess, std::function<void(float)> OnStartUpdate) = 0;
    /// Stops all updates that StartHotFix() has started.
    virtual void Dispose() = 0;
    virtual void StartHotFix() = 0;
};

}  // namespace Telvo::Zuzi::QEL::HotFix::Protocol

namespace Telvo::Zuzi::QEL::HotFix {

/// Implements IHotFixManager. An update has these steps: check which packages have changed, offer the update
/// to the user, download one package after another, call `OnFinish`. After an error, the user is asked
/// whether to try again. The check or the download then starts again with the first package. Only the check
/// of the client's own package, which comes last, is repeated alone.
class HotFixManager : public Protocol::IHotFixManager, public std::enable_shared_from_this<HotFixManager> {
public:
    ~HotFixManager() override { Dispose(); }

    void Init(std::function<void()> finish,
              std::function<void(std::shared_ptr<UserChooseHotFixUpdate>)> userChooseUpdate,
              std::function<void(std::shared_ptr<HotfixUpdateError>)> error,
              std::function<void(float)> process, std::function<void(float)> startUpdate) override;
    void Dispose() override;
    void StartHotFix() override;

private:
    struct UpdateRun;
    using RunPtr = std::shared_ptr<UpdateRun>;

    static engine::Task<> StartStep(std::shared_ptr<HotFixManager> self, RunPtr run);
    engine::Task<> Update(RunPtr run);
    engine::Task<> OfferDownload(RunPtr run);
    engine::Task<std::string> Download(RunPtr run,
                                       std::shared_ptr<APPFramework::Protocol::IAssetsDownloader> updater);
    engine::Task<> PromptForRetry(RunPtr run, std::string message);
    engine::Task<bool> FindUpdates(RunPtr run);
    engine::Task<bool> CheckPreloadPackages(RunPtr run, std::vector<std::string> dirs);
    engine::Task<bool> CheckMainPackage(RunPtr run);
    engine::Task<bool> WaitForStep(RunPtr run, std::shared_ptr<HotfixCheckProcedure> step);
    engine::Task<bool> CheckPackage(RunPtr run, std::shared_ptr<APPFramework::Protocol::IAssets> package,
                                    std::string kind);
    engine::Task<bool> DownloadAll(RunPtr run);

    std::function<void()> OnFinish;
    std::function<void(std::shared_ptr<UserChooseHotFixUpdate>)> OnUserChooseUpdate;
    std::function<void(float)> OnStartUpdate;
    std::function<void(std::shared_ptr<HotfixUpdateError>)> OnError;
    std::function<void(float)> OnProcess;

    /// The updates that are running.
    std::vector<RunPtr> m_runs;
};

}  // namespace Telvo::Zuzi::QEL::HotFix
