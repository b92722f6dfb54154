#include "client/entrance/loading/LoadingService.h"

#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "engine/assets/Resources.h"
#include "engine/base/Errors.h"

namespace Telvo::Zuzi::QEL::Loading {

using Topics = MetaCore::Message::Type;

bool LoadingService::Open(LoadingMode newMode, float cur, float total,
                          const std::shared_ptr<OpenExtra>& extra) {
    if (newMode != mode) {
        // Close the screen of the previous mode.
        CloseScreen(/*force=*/true);
        mode = newMode;
    }

    switch (mode) {
        case LoadingMode::SceneSwitch:
            return LoadSceneSwitch(extra);
        case LoadingMode::HotfixUpdate:
            OpenForHotfixUpdate(cur, total);
            break;
        case LoadingMode::PackageUpdate:
            OpenForPackageUpdate(cur, extra);
            break;
        default:
            return false;
    }
    // Open the panel in VaskUI, whose windows are in front of all others.
    engine::MessageBus::Get().Post(Topics::OpenVaskUI, engine::Ref(&panel->Owner()));
    return true;
}

void LoadingService::OpenForHotfixUpdate(float progress, float megabytes) {
    LoadingPanel& opened = LoadLoadingPanel();
    opened.OnStartDownload(megabytes);
    opened.UpdateProcess(progress, /*atOnce=*/true);
    opened.SetClientVersionInfo();
}

void LoadingService::OpenForPackageUpdate(float progress, const std::shared_ptr<OpenExtra>& extra) {
    LoadingPanel& opened = LoadLoadingPanel();
    const auto update = std::dynamic_pointer_cast<OpenExtra_PackageUpdate>(extra);
    if (update && update->versionData) opened.SetData(*update->versionData);
    // Show the pictures that are shipped with the client, because they need no download.
    if (opened.carouseImageNew)
        opened.carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
    opened.UpdateProcess(progress, /*atOnce=*/true);
}

/// Creates the panel for an update. Closes the previous one.
LoadingPanel& LoadingService::LoadLoadingPanel() {
    // Close the panel of the previous update, if it's still open.
    CloseScreen(/*force=*/false);
    const auto source =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/LoadingPanel"));
    panel = engine::Instantiate(source->Root())->GetComponent<LoadingPanel>();
    return *panel;
}

/// Opens the loading screen for a scene switch. Returns whether it's new or has started again.
bool LoadingService::LoadSceneSwitch(const std::shared_ptr<OpenExtra>& extra) {
    const auto sceneSwitch = std::dynamic_pointer_cast<OpenExtra_SceneSwitch>(extra);
    if (extra && !sceneSwitch)
        throw engine::InvalidArgumentError("A scene switch needs an OpenExtra_SceneSwitch");

    ListenForProgress(/*listen=*/true);
    SceneLoadingManager& manager = *SceneLoadingManager::Instance();
    if (sceneSwitch) {
        manager.SetSpaceId(sceneSwitch->spaceID);
        m_isNewScreen = manager.OpenLoadingPanel(sceneSwitch->setProcess, sceneSwitch->forceNew);
    } else {
        // Without `extra`, expect a scene that loads in a moment.
        m_isNewScreen = manager.OpenLoadingPanel(/*startsNearlyFull=*/true, /*forceNew=*/false);
    }
    return m_isNewScreen;
}

void LoadingService::Close() { CloseScreen(/*force=*/false); }

/// Closes the loading screen of the current mode. With `force`, a scene switch closes at once, without an
/// animation.
void LoadingService::CloseScreen(bool force) {
    if (mode == LoadingMode::SceneSwitch) {
        SceneLoadingManager::Instance()->CloseLoadingPanel(force);
        m_isNewScreen = false;  // until the next Open()
        ListenForProgress(/*listen=*/false);
        return;
    }

    if (!panel) return;
    const engine::Ref<engine::SceneObject> closed = &panel->Owner();
    engine::MessageBus::Get().Post(Topics::CloseVaskUI, closed);
    closed->Destroy();
}

void LoadingService::Refresh(float cur) {
    const bool isUpdate = mode != LoadingMode::SceneSwitch;
    if (isUpdate && panel) panel->UpdateProcess(cur, /*atOnce=*/true);
}

bool LoadingService::IsLoading() const {
    if (mode == LoadingMode::SceneSwitch) return SceneLoadingManager::Instance()->IsLoading;
    return static_cast<bool>(panel);
}

/// Starts or stops listening to the progress of scene switches.
void LoadingService::ListenForProgress(bool listen) {
    const engine::Topic<std::shared_ptr<MetaCore::Message::CoreEvent>>::Handler handler(
        shared_from_this(), &LoadingService::OnCoreEvent);
    engine::MessageBus& bus = engine::MessageBus::Get();
    if (listen)
        bus.Subscribe(Topics::CoreEvent, handler, engine::Immediately);
    else
        bus.Unsubscribe(Topics::CoreEvent, handler, engine::Immediately);
}

void LoadingService::OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
    if (event->type != MetaCore::Message::CoreEventType::SceneLoading) return;
    // Only a new screen starts with an empty bar. A screen that was open already continues from its progress.
    const bool resetsProgress = m_isNewScreen;
    if (const auto state = event->data.GetShared<MetaCore::Message::SceneLoading>())
        SceneLoadingManager::Instance()->OnCoreEvent_SceneLoading(*state, resetsProgress);
}

}  // namespace Telvo::Zuzi::QEL::Loading
