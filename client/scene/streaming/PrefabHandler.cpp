#include "client/scene/streaming/PrefabHandler.h"

#include <limits>

#include "client/player/rig/Player.h"
#include "client/scene/streaming/PrefabHandlerManager.h"
#include "engine/render/Renderer.h"

namespace Telvo::VR::Vask {

using engine::SceneObject;
using engine::Vector3;

void PrefabHandler::OnCreated() { PrefabHandlerManager::Instance()->RegPrefabHandler(*this, loadLevel); }

void PrefabHandler::OnDestroyed() {
    // Check that the manager still exists: it survives scene changes, but may be destroyed before this object
    // when the application ends.
    if (m_awaited && PrefabHandlerManager::IsInstanceValid())
        PrefabHandlerManager::Instance()->OnPrefabLoaded();
    UnLoadPrefab();
}

engine::Transform* PrefabHandler::GetPlayerTrans() {
    const auto player = VR::Player::Instance();
    return player ? player->hmdTransform().Get() : nullptr;
}

float PrefabHandler::UpdateCheckDistance(bool isFirstTime) {
    const engine::Transform* head = GetPlayerTrans();
    if (!head || curPrefabConfig.resPath.empty()) return std::numeric_limits<float>::max();
    const float distance = Distance(head->Position(), curPrefabConfig.center);
    if (distance > curPrefabConfig.loadDistance) {
        UnLoadPrefab();
    } else if (!loadedGameObject && !loading) {
        m_awaited = isFirstTime;
        if (m_awaited) PrefabHandlerManager::Instance()->OnPrefabNeedLoad();
        LoadPrefab();
    }
    return distance;
}

void PrefabHandler::LoadPrefab() {
    if (loadedGameObject || loading) return;
    loading = true;
    const auto loaded = [self = engine::Ref(this)](engine::LoadRequestOf<engine::Ref<SceneObject>>& load) {
        if (self)
            self->OnLoaded(load.Result().Get());
        else if (load.Result())
            load.Result()->Destroy();
    };
    PrefabHandlerManager::Instance()->Catalog().Instantiate(curPrefabConfig.resPath, &Owner())->Then(loaded);
}

void PrefabHandler::OnLoaded(SceneObject* object) {
    loading = false;
    loadedGameObject = object;
    if (object) {
        object->Transform().SetLocalPose({}, {}, Vector3::One());
        RefreshLightmap();
    } else if (!std::exchange(m_missing, true)) {
        engine::LogError("Can't load a part of the world: {0}", curPrefabConfig.resPath);
    }
    if (std::exchange(m_awaited, false)) PrefabHandlerManager::Instance()->OnPrefabLoaded();
}

void PrefabHandler::RefreshLightmap() {
    for (const MeshLightmapConfig& config : curPrefabConfig.lightmapConfigs) {
        const auto child = loadedGameObject->Find(config.path);
        const auto renderer = child ? child->GetComponent<engine::MeshRenderer>() : nullptr;
        if (!renderer) continue;
        renderer->lightmapIndex = config.lightmapIndex;
        renderer->lightmapPlace = config.lightmapScaleOffset;
    }
}

void PrefabHandler::UnLoadPrefab() {
    if (!loadedGameObject) return;
    const engine::Ref<SceneObject> piece = std::exchange(loadedGameObject, nullptr);
    if (PrefabHandlerManager::IsInstanceValid())
        PrefabHandlerManager::Instance()->Catalog().ReleaseInstance(piece.Get());
    else
        piece->Destroy();
}

}  // namespace Telvo::VR::Vask
