#pragma once

#include <string>
#include <vector>

#include "engine/assets/Catalog.h"
#include "engine/base/Describe.h"

namespace Telvo::VR::Vask {

struct MeshLightmapConfig {
    /// A child's way below the piece's root, "House/Roof".
    std::string path;
    int32_t lightmapIndex = 0;
    engine::Vector4 lightmapScaleOffset;
};
BOOST_DESCRIBE_STRUCT(MeshLightmapConfig, (), (path, lightmapIndex, lightmapScaleOffset))

struct PrefabConfig {
    std::string resPath;
    engine::Vector3 center;
    /// Kept for those who make worlds.
    int32_t layer = 0;
    /// Metres from the head to the centre.
    float loadDistance = 0;
    std::vector<MeshLightmapConfig> lightmapConfigs;
};
BOOST_DESCRIBE_STRUCT(PrefabConfig, (), (resPath, center, layer, loadDistance, lightmapConfigs))

/// A piece of a large world: there while the user is near, gone otherwise. PrefabHandlerManager says when it
/// looks.
class PrefabHandler : public engine::Component {
public:
    PrefabConfig curPrefabConfig;
    /// Nothing comes before StartLoadPrefab() has allowed this level.
    int32_t loadLevel = 0;

    engine::SceneObject* LoadedGameObject() const { return loadedGameObject.Get(); }

    /// Loads or unloads the piece. Answers how far away the head is; the largest float without one.
    float UpdateCheckDistance(bool isFirstTime);
    void LoadPrefab();
    void UnLoadPrefab();
    /// None while the rig has no active head.
    static engine::Transform* GetPlayerTrans();

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(PrefabHandler, (engine::Component), (curPrefabConfig, loadLevel), (), ())

private:
    void OnLoaded(engine::SceneObject* object);
    void RefreshLightmap();

    engine::Ref<engine::SceneObject> loadedGameObject;
    bool loading = false;
    /// A level's start has found it near, and counts it when it has come. What is missing is tried again and
    /// again, and counts once.
    bool m_awaited = false;
    /// It can't be had, which is said once.
    bool m_missing = false;
};

}  // namespace Telvo::VR::Vask
