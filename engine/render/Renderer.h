#pragma once

#include <memory>
#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "engine/scene/SceneObject.h"

namespace engine {

/// Draws something at its object's place: the base of mesh and skinned mesh renderers.
///
/// Materials are shared at first: a change to one shows wherever it is used. The first call of OwnMaterials()
/// gives this renderer copies of its own, named with the suffix " (Instance)".
class Renderer : public Component {
public:
    /// One for each sub-mesh. An empty slot draws nothing.
    std::vector<Asset<Material>> sharedMaterials;
    bool castShadows = true, receiveShadows = true;
    /// -1 for none, and where in the lightmap: scale, then offset.
    int lightmapIndex = -1;
    Vector4 lightmapPlace{1, 1, 0, 0};

    /// The renderer's own copies, which take the shared ones' places.
    const std::vector<Asset<Material>>& OwnMaterials();
    /// The first of them; none without materials.
    Asset<Material> OwnMaterial();
    Asset<Material> SharedMaterial() const {
        return sharedMaterials.empty() ? nullptr : sharedMaterials.front();
    }
    void SetSharedMaterial(Asset<Material> material);

    /// Copies the block's values; an empty one takes them away.
    void SetPropertyBlock(const PropertyBlock& block);
    /// Empty when there is none.
    const PropertyBlock& GetPropertyBlock() const;

    /// What is drawn; none draws nothing.
    virtual Mesh* DrawnMesh() const = 0;
    /// In the world, as culling sees it.
    virtual Bounds WorldBounds() const = 0;

    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(Renderer, (Component),
                         (sharedMaterials, castShadows, receiveShadows, lightmapIndex, lightmapPlace), (), ())

protected:
    Renderer();
    ~Renderer() override;

private:
    friend class DrawWorld;

    std::vector<Asset<Material>> m_own;
    std::unique_ptr<PropertyBlock> m_block;
    /// Place in the table of what can be drawn.
    uint32_t m_place = UINT32_MAX;
};

class MeshRenderer : public Renderer {
public:
    Asset<Mesh> mesh;

    Mesh* DrawnMesh() const override { return mesh.Get(); }
    Bounds WorldBounds() const override;

    BOOST_DESCRIBE_CLASS(MeshRenderer, (Renderer), (mesh), (), ())
};

/// A mesh that bones move and blend shapes reshape.
///
/// The mesh's bone number n follows bones[n]; an empty slot leaves its vertices as the renderer's object
/// stands.
class SkinnedMeshRenderer : public Renderer {
public:
    Asset<Mesh> mesh;
    std::vector<Ref<engine::Transform>> bones;
    /// Moves the bounds; none means the own object.
    Ref<engine::Transform> rootBone;
    bool updateWhenOffScreen = false;

    /// 0 to 100 by slot of the mesh, kept as given; slots that the mesh doesn't have read 0 until set.
    float BlendShapeWeight(size_t slot) const;
    void SetBlendShapeWeight(size_t slot, float weight);

    Mesh* DrawnMesh() const override { return mesh.Get(); }
    Bounds WorldBounds() const override;

    BOOST_DESCRIBE_CLASS(SkinnedMeshRenderer, (Renderer),
                         (mesh, bones, rootBone, updateWhenOffScreen, weights), (), ())

protected:
    friend class DrawWorld;
    std::vector<float> weights;
    uint32_t m_weightsVersion = 1;
};

}  // namespace engine
