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
    bool Open(LoadingMode newMode, float cur, float total, const std::shared_ptr<OpenExtra>& extra) override;
    void Close() override;
    void Refresh(float cur) override;
    bool IsLoading() const override;

private:
    bool LoadSceneSwitch(const std::shared_ptr<OpenExtra>& extra);
    void OpenForHotfixUpdate(float progress, float megabytes);
    void OpenForPackageUpdate(float progress, const std::shared_ptr<OpenExtra>& extra);
    LoadingPanel& LoadLoadingPanel();
    void CloseScreen(bool force);
    void ListenForProgress(bool listen);
    void OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event);

    LoadingMode mode = LoadingMode::PackageUpdate;
    /// The panel of an update; null during a scene switch.
    engine::Ref<LoadingPanel> panel;
    /// Whether the last Open() for a scene switch has opened the screen or started it again.
    bool m_isNewScreen = false;
};

}  // namespace Telvo::Zuzi::QEL::Loading
