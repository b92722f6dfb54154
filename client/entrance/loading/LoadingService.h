#pragma once

#include "client/core/CoreEvent.h"
#include "client/entrance/loading/ILoadingService.h"
#include "engine/base/Object.h"

namespace Telvo::Zuzi::QEL::Loading {

class LoadingPanel;

/// Implements ILoadingService. For updates, opens a LoadingPanel in VaskUI, the UI of the client's start. For
/// scene switches, uses SceneLoadingManager.
class LoadingService : public ILoadingService, public std::enable_shared_from_this<LoadingService> {
public:
    bool Open(LoadingMode wanted, float cur, float total, const std::shared_ptr<OpenExtra>& extra) override;
    void Close() override;
    void Refresh(float cur) override;
    bool IsLoading() const override;

private:
    bool LoadSceneSwitch(const std::shared_ptr<OpenExtra>& extra);
    LoadingPanel& LoadLoadingPanel();
    void End(bool force);
    void ListenForProgress(bool hear);
    void OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event);

    LoadingMode mode = LoadingMode::PackageUpdate;
    engine::Ref<LoadingPanel> panel;
    bool isOpenLoadingByThis = false;
};

}  // namespace Telvo::Zuzi::QEL::Loading
