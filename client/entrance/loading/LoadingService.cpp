#include "client/entrance/loading/LoadingService.h"

#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/loading/LoadingPanel.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "engine/assets/Resources.h"
#include "engine/base/Errors.h"

namespace Telvo::Zuzi::QEL::Loading {

using Topics = MetaCore::Message::Type;

bool LoadingService::Open(LoadingMode wanted, float cur, float total,
                          const std::shared_ptr<OpenExtra>& extra) {
    if (wanted != mode) {
        CloseScreen(/*force=*/true);
        mode = wanted;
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
    if (opened.carouseImageNew)
        opened.carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
    opened.UpdateProcess(progress, /*atOnce=*/true);
}

LoadingPanel& LoadingService::LoadLoadingPanel() {
    // Close the panel of the previous update, if it's still open.
    CloseScreen(/*force=*/false);
    const auto source =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/LoadingPanel"));
    panel = engine::Instantiate(source->Root())->GetComponent<LoadingPanel>();
    return *panel;
}

bool LoadingService::LoadSceneSwitch(const std::shared_ptr<OpenExtra>& extra) {
    const auto sceneSwitch = std::dynamic_pointer_cast<OpenExtra_SceneSwitch>(extra);
    if (extra && !sceneSwitch)
        throw engine::InvalidArgumentError("A scene switch needs an OpenExtra_SceneSwitch");

    ListenForProgress(true);
    SceneLoadingManager& manager = *SceneLoadingManager::Instance();
    if (sceneSwitch) {
        manager.SetSpaceId(sceneSwitch->spaceID);
        m_isNewScreen = manager.OpenLoadingPanel(sceneSwitch->setProcess, sceneSwitch->forceNew);
    } else {
        m_isNewScreen = manager.OpenLoadingPanel(/*startsNearlyFull=*/true, /*forceNew=*/false);
    }
    return m_isNewScreen;
}

void LoadingService::Close() { CloseScreen(/*force=*/false); }

void LoadingService::CloseScreen(bool force) {
    if (mode == LoadingMode::SceneSwitch) {
        SceneLoadingManager::Instance()->CloseLoadingPanel(force);
        m_isNewScreen = false;
        ListenForProgress(false);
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

void LoadingService::ListenForProgress(bool listen) {
    constexpr bool Immediately = true;
    const engine::Topic<std::shared_ptr<MetaCore::Message::CoreEvent>>::Handler handler(
        shared_from_this(), &LoadingService::OnCoreEvent);
    engine::MessageBus& bus = engine::MessageBus::Get();
    if (listen)
        bus.Subscribe(Topics::CoreEvent, handler, Immediately);
    else
        bus.Unsubscribe(Topics::CoreEvent, handler, Immediately);
}

void LoadingService::OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
    if (event->type != MetaCore::Message::CoreEventType::SceneLoading) return;
    if (const auto state = event->data.GetShared<MetaCore::Message::SceneLoading>())
        SceneLoadingManager::Instance()->OnCoreEvent_SceneLoading(*state, m_isNewScreen);
}

}  // namespace Telvo::Zuzi::QEL::Loading
