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
        End(true);
        mode = wanted;
    }
    switch (mode) {
        case LoadingMode::SceneSwitch:
            return LoadSceneSwitch(extra);
        case LoadingMode::HotfixUpdate: {
            LoadingPanel& opened = LoadLoadingPanel();
            opened.OnStartDownload(total);
            opened.UpdateProcess(cur, true);
            opened.SetClientVersionInfo();
            break;
        }
        case LoadingMode::PackageUpdate: {
            LoadingPanel& opened = LoadLoadingPanel();
            const auto update = std::dynamic_pointer_cast<OpenExtra_PackageUpdate>(extra);
            if (update && update->versionData) opened.SetData(*update->versionData);
            if (opened.carouseImageNew)
                opened.carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
            opened.UpdateProcess(cur, true);
            break;
        }
        default:
            return false;
    }
    engine::MessageBus::Get().Post(Topics::OpenVaskUI, engine::Ref(&panel->Owner()));
    return true;
}

LoadingPanel& LoadingService::LoadLoadingPanel() {
    End(false);
    const auto source =
        engine::Resources::Load<engine::Template>(MetaCore::AssetsCenter::GetAssetsPath("UI/LoadingPanel"));
    panel = engine::Instantiate(source->Root())->GetComponent<LoadingPanel>();
    return *panel;
}

bool LoadingService::LoadSceneSwitch(const std::shared_ptr<OpenExtra>& extra) {
    const auto place = std::dynamic_pointer_cast<OpenExtra_SceneSwitch>(extra);
    if (extra && !place) throw engine::InvalidArgumentError("A scene switch needs an OpenExtra_SceneSwitch");
    ListenForProgress(true);
    SceneLoadingManager& manager = *SceneLoadingManager::Instance();
    if (place) manager.SetSpaceId(place->spaceID);
    isOpenLoadingByThis = place ? manager.OpenLoadingPanel(place->setProcess, place->forceNew)
                                : manager.OpenLoadingPanel(true, false);
    return isOpenLoadingByThis;
}

void LoadingService::Close() { End(false); }

void LoadingService::End(bool force) {
    if (mode == LoadingMode::SceneSwitch) {
        SceneLoadingManager::Instance()->CloseLoadingPanel(force);
        isOpenLoadingByThis = false;
        ListenForProgress(false);
        return;
    }
    if (!panel) return;
    const engine::Ref<engine::SceneObject> closed = &panel->Owner();
    engine::MessageBus::Get().Post(Topics::CloseVaskUI, closed);
    closed->Destroy();
}

void LoadingService::Refresh(float cur) {
    if (mode != LoadingMode::SceneSwitch && panel) panel->UpdateProcess(cur, true);
}

bool LoadingService::IsLoading() const {
    return mode == LoadingMode::SceneSwitch ? SceneLoadingManager::Instance()->IsLoading : bool(panel);
}

void LoadingService::ListenForProgress(bool hear) {
    const engine::Topic<std::shared_ptr<MetaCore::Message::CoreEvent>>::Handler handler(
        shared_from_this(), &LoadingService::OnCoreEvent);
    engine::MessageBus& bus = engine::MessageBus::Get();
    if (hear)
        bus.Subscribe(Topics::CoreEvent, handler, true);
    else
        bus.Unsubscribe(Topics::CoreEvent, handler, true);
}

void LoadingService::OnCoreEvent(const std::shared_ptr<MetaCore::Message::CoreEvent>& event) {
    if (event->type != MetaCore::Message::CoreEventType::SceneLoading) return;
    if (const auto state = event->data.GetShared<MetaCore::Message::SceneLoading>())
        SceneLoadingManager::Instance()->OnCoreEvent_SceneLoading(*state, isOpenLoadingByThis);
}

}  // namespace Telvo::Zuzi::QEL::Loading
