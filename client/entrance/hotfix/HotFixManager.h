#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "client/entrance/hotfix/HotFixSteps.h"
#include "client/framework/Service.h"
#include "client/framework/update/Assets.h"

namespace Telvo::Zuzi::QEL::HotFix::Protocol {

/// Brings the content up to date before the user enters any world: the packages that the cloud configuration
/// wants preloaded, and the client's own. It has no display; the caller shows its offers and errors and
/// answers them. Main thread only.
class IHotFixManager : public APPFramework::Protocol::IService {
public:
    static APPFramework::Core::ServiceReferenceAttribute Reference() { return {"HotFixModule", "HotFix"}; }

    /// OnFinish comes once, at the end; OnProcess, from 0 to 1, once a frame of a download. OnStartUpdate
    /// gets the size of all content in kilobytes, and may be none.
    virtual void Init(std::function<void()> OnFinish,
                      std::function<void(std::shared_ptr<UserChooseHotFixUpdate>)> OnUserChooseUpdate,
                      std::function<void(std::shared_ptr<HotfixUpdateError>)> OnError,
                      std::function<void(float)> OnProcess, std::function<void(float)> OnStartUpdate) = 0;
    /// Ends what StartHotFix() began.
    virtual void Dispose() = 0;
    virtual void StartHotFix() = 0;
};

}  // namespace Telvo::Zuzi::QEL::HotFix::Protocol

namespace Telvo::Zuzi::QEL::HotFix {

/// The way of one run: find out what is new (again from the start after every error), offer it, load package
/// by package (again from the first one after every error), finish.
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
    struct Flow;
    using Running = std::shared_ptr<Flow>;

    static engine::Task<> StartStep(std::shared_ptr<HotFixManager> self, Running flow);
    engine::Task<> Update(Running flow);
    // These answer through Flow::again.
    engine::Task<> FindUpdates(Running flow);
    engine::Task<> Await(Running flow, std::shared_ptr<HotfixCheckProcedure> step);
    engine::Task<> CheckPackage(Running flow, std::shared_ptr<APPFramework::Protocol::IAssets> package,
                                std::string kind);
    engine::Task<> Offer(Running flow);
    engine::Task<> DownloadAll(Running flow);
    /// Waits for the user's answer.
    engine::Task<> Prompt(Running flow, std::string message);

    std::function<void()> OnFinish;
    std::function<void(std::shared_ptr<UserChooseHotFixUpdate>)> OnUserChooseUpdate;
    std::function<void(float)> OnStartUpdate;
    std::function<void(std::shared_ptr<HotfixUpdateError>)> OnError;
    std::function<void(float)> OnProcess;

    std::vector<Running> m_flows;
};

}  // namespace Telvo::Zuzi::QEL::HotFix
