#pragma once

#include <string>
#include <vector>

#include "engine/assets/Catalog.h"
#include "engine/base/Describe.h"

namespace Telvo::VR::Vask {

struct MeshLightmapConfig {
    /// Path of the mesh's object below the root of the loaded prefab, such as "House/Roof".
    std::string path;
    int32_t lightmapIndex = 0;
    engine::Vector4 lightmapScaleOffset;
};
BOOST_DESCRIBE_STRUCT(MeshLightmapConfig, (), (path, lightmapIndex, lightmapScaleOffset))

struct PrefabConfig {
    std::string resPath;
    engine::Vector3 center;
    /// Not used by the client, only by the authors of worlds.
    int32_t layer = 0;
    /// The prefab at `resPath` is loaded while the user's head is at most this many metres from `center`.
    float loadDistance = 0;
    std::vector<MeshLightmapConfig> lightmapConfigs;
};
BOOST_DESCRIBE_STRUCT(PrefabConfig, (), (resPath, center, layer, loadDistance, lightmapConfigs))

/// A piece of a large world, loaded only while the user is near. PrefabHandlerManager decides when to check
/// the distance.
class PrefabHandler : public engine::Component {
public:
    PrefabConfig curPrefabConfig;
    /// The piece waits until PrefabHandlerManager::StartLoadPrefab() is called with this level or a higher
    /// one.
    int32_t loadLevel = 0;

    engine::SceneObject* LoadedGameObject() const { return loadedGameObject.Get(); }

    /// Loads or unloads the piece, depending on its distance from the user's head. Returns this distance in
    /// metres, or the largest float if there is no head or no prefab to load. If `isFirstTime` is true and
    /// the call starts to load the piece, OnBigWorldFirstTimeLoadFinished waits for it.
    float UpdateCheckDistance(bool isFirstTime);
    void LoadPrefab();
    void UnLoadPrefab();
    /// Returns the transform of the user's head, or null if there is no player or no active head.
    static engine::Transform* GetPlayerTrans();

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(PrefabHandler, (engine::Component), (curPrefabConfig, loadLevel), (), ())

private:
    void OnLoaded(engine::SceneObject* object);
    void RefreshLightmap();

    engine::Ref<engine::SceneObject> loadedGameObject;
    bool loading = false;
    /// Whether the message OnBigWorldFirstTimeLoadFinished waits for this piece. A piece that can't be loaded
    /// is tried again and again, but the message waits only for the first try.
    bool m_messageWaits = false;
    /// Whether loading this piece has failed before. The error is logged only the first time.
    bool m_hasFailed = false;
};

}  // namespace Telvo::VR::Vask
