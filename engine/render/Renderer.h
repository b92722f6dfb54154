#pragma once

#include <memory>
#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class BlendedMesh;
class SkinnedMeshRenderer;

/// Draws a mesh at its object's place: the base of plain and skinned mesh renderers.
///
/// Materials are shared at first: a change to one shows wherever it is used. The first call of OwnMaterials()
/// gives this renderer copies of its own, named with the suffix " (Instance)".
class Renderer : public Component {
public:
    /// None draws nothing.
    const Asset<engine::Mesh>& Mesh() const { return mesh; }
    void SetMesh(Asset<engine::Mesh> value);

    /// One for each sub-mesh. An empty slot draws nothing.
    const std::vector<Asset<Material>>& SharedMaterials() const { return sharedMaterials; }
    void SetSharedMaterials(std::vector<Asset<Material>> materials);
    /// The first of them; none without materials.
    Asset<Material> SharedMaterial() const {
        return sharedMaterials.empty() ? nullptr : sharedMaterials.front();
    }
    void SetSharedMaterial(Asset<Material> material);
    /// The renderer's own copies, which take the shared ones' places.
    const std::vector<Asset<Material>>& OwnMaterials();
    /// The first of them; none without materials.
    Asset<Material> OwnMaterial();

    bool CastsShadows() const { return castShadows; }
    void SetCastsShadows(bool casts);
    bool ReceivesShadows() const { return receiveShadows; }
    void SetReceivesShadows(bool receives);

    /// Copies the block's values; an empty one takes them away.
    void SetPropertyBlock(const PropertyBlock& block);
    /// Empty when there is none.
    const PropertyBlock& GetPropertyBlock() const;

    /// -1 for none, and where in the lightmap: scale, then offset.
    int lightmapIndex = -1;
    Vector4 lightmapPlace{1, 1, 0, 0};

    /// In pixels: how far triangles may be off that are coarser from afar. Little, or eyes and window frames
    /// get lost; more for clothes and hair.
    float tolerance = 0.35f;

    /// In the world, as culling sees it.
    Bounds WorldBounds() const;
    virtual SkinnedMeshRenderer* AsSkinned() { return nullptr; }

    BOOST_DESCRIBE_CLASS(Renderer, (Component), (lightmapIndex, lightmapPlace, tolerance),
                         (mesh, sharedMaterials, castShadows, receiveShadows), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    Renderer() = default;
    ~Renderer() override = default;

    /// The transform that the mesh's bounds follow.
    virtual engine::Transform& Anchor() const { return Transform(); }
    /// Something that drawing remembers is another one: mesh, anchor, materials, flags or block.
    void NoteChange();

    Asset<engine::Mesh> mesh;
    std::vector<Asset<Material>> sharedMaterials;
    bool castShadows = true, receiveShadows = true;

private:
    friend class DrawWorld;
    friend class Visible;

    std::vector<Asset<Material>> m_own;
    std::unique_ptr<PropertyBlock> m_block;
    /// Place in the table of what can be drawn.
    uint32_t m_place = UINT32_MAX;
};

class MeshRenderer : public Renderer {
public:
    BOOST_DESCRIBE_CLASS(MeshRenderer, (Renderer), (), (), ())
};

/// A mesh that bones move and blend shapes reshape.
///
/// The mesh's bone number n follows bones[n]; an empty slot leaves its vertices as the renderer's object
/// stands.
class SkinnedMeshRenderer : public Renderer {
public:
    std::vector<Ref<engine::Transform>> bones;

    /// For one whose bones go far from where the mesh was made: it is drawn also when that place is out of
    /// view.
    bool UpdatesWhenOffScreen() const { return updateWhenOffScreen; }
    void SetUpdateWhenOffScreen(bool updates);

    /// Moves the bounds; none means the own object.
    engine::Transform* RootBone() const { return rootBone.Get(); }
    void SetRootBone(engine::Transform* bone);

    /// 0 to 100 by slot of the mesh, kept as given; a slot that was never set reads 0.
    float BlendShapeWeight(size_t slot) const { return slot < weights.size() ? weights[slot] : 0; }
    void SetBlendShapeWeight(size_t slot, float weight);

    SkinnedMeshRenderer* AsSkinned() override { return this; }

    BOOST_DESCRIBE_CLASS(SkinnedMeshRenderer, (Renderer), (bones), (rootBone, weights, updateWhenOffScreen),
                         ())

protected:
    engine::Transform& Anchor() const override { return rootBone ? *rootBone : Transform(); }

    Ref<engine::Transform> rootBone;
    std::vector<float> weights;
    bool updateWhenOffScreen = false;

private:
    friend class BlendedMesh;
    friend class FrameData;
    uint32_t m_weightsVersion = 1;
    std::shared_ptr<BlendedMesh> m_blended;
};

}  // namespace engine
