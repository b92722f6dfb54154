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
    // If OnBigWorldFirstTimeLoadFinished waits for this piece, end the wait: the piece will never be loaded.
    // Check that the manager still exists: it survives scene changes, but may be destroyed before this object
    // when the application ends.
    if (m_messageWaits && PrefabHandlerManager::IsInstanceValid())
        PrefabHandlerManager::Instance()->OnPrefabLoaded();
    UnLoadPrefab();
}

engine::Transform* PrefabHandler::GetPlayerTrans() {
    const auto player = VR::Player::Instance();
    return player ? player->hmdTransform().Get() : nullptr;
}

float PrefabHandler::UpdateCheckDistance(bool isFirstTime) {
    const engine::Transform* head = GetPlayerTrans();
    const bool hasPrefab = !curPrefabConfig.resPath.empty();
    // There is nothing to load now. This result delays the next check as long as possible.
    if (!head || !hasPrefab) return std::numeric_limits<float>::max();

    const float distance = Distance(head->Position(), curPrefabConfig.center);
    const bool isTooFar = distance > curPrefabConfig.loadDistance;
    if (isTooFar) {
        UnLoadPrefab();
        return distance;
    }

    const bool mustLoad = !loadedGameObject && !loading;
    if (mustLoad) {
        m_messageWaits = isFirstTime;
        if (m_messageWaits) PrefabHandlerManager::Instance()->OnPrefabNeedLoad();
        LoadPrefab();
    }
    return distance;
}

void PrefabHandler::LoadPrefab() {
    if (loadedGameObject || loading) return;
    loading = true;
    const auto onLoaded = [self = engine::Ref(this)](engine::LoadRequestOf<engine::Ref<SceneObject>>& load) {
        const engine::Ref<SceneObject> object = load.Result();
        // If this component was destroyed in the meantime, nobody needs the new object.
        if (self)
            self->OnLoaded(object.Get());
        else if (object)
            object->Destroy();
    };
    engine::Catalog& catalog = PrefabHandlerManager::Instance()->Catalog();
    catalog.Instantiate(curPrefabConfig.resPath, /*parent=*/&Owner())->Then(onLoaded);
}

void PrefabHandler::OnLoaded(SceneObject* object) {
    loading = false;
    loadedGameObject = object;
    if (object) {
        object->Transform().SetLocalPose(/*position=*/{}, /*rotation=*/{}, /*scale=*/Vector3::One());
        RefreshLightmap();
    } else {
        const bool isFirstFailure = !m_hasFailed;
        m_hasFailed = true;
        if (isFirstFailure) engine::LogError("Can't load a part of the world: {0}", curPrefabConfig.resPath);
    }

    // OnBigWorldFirstTimeLoadFinished has waited for this piece. Report it even if loading has failed, or the
    // message would never be posted.
    if (m_messageWaits) {
        m_messageWaits = false;
        PrefabHandlerManager::Instance()->OnPrefabLoaded();
    }
}

/// Gives the loaded meshes their places in the lightmaps, as `curPrefabConfig` says.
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
    const engine::Ref<SceneObject> object = std::exchange(loadedGameObject, nullptr);
    // The catalog also frees the object's template. But when the application ends, the manager, which knows
    // the catalog, may already be destroyed.
    if (PrefabHandlerManager::IsInstanceValid())
        PrefabHandlerManager::Instance()->Catalog().ReleaseInstance(object.Get());
    else
        object->Destroy();
}

}  // namespace Telvo::VR::Vask
