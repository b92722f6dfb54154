#pragma once

#include <memory>
#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"
#include "engine/scene/SceneObject.h"

namespace engine {

class BlendedMesh;
class SkinnedMeshRenderer;

/// Draws a mesh at its object's position. This is the base class of plain and skinned mesh renderers.
///
/// Renderers share materials at first, so a change to one is visible wherever it's used. OwnMaterials() gives
/// this renderer copies of its own, whose names end with " (Instance)".
class Renderer : public Component {
public:
    /// Returns the mesh to draw. If it's null, nothing is drawn.
    const Asset<engine::Mesh>& Mesh() const { return mesh; }
    void SetMesh(Asset<engine::Mesh> value);

    /// Returns a material for each sub-mesh. Sub-meshes whose material is null aren't drawn.
    const std::vector<Asset<Material>>& SharedMaterials() const { return sharedMaterials; }
    void SetSharedMaterials(std::vector<Asset<Material>> materials);
    /// Returns the first material, or null if there are none.
    Asset<Material> SharedMaterial() const {
        return sharedMaterials.empty() ? nullptr : sharedMaterials.front();
    }
    void SetSharedMaterial(Asset<Material> material);
    /// Returns this renderer's own copies of its materials. The first call creates them, and they replace
    /// the shared ones.
    const std::vector<Asset<Material>>& OwnMaterials();
    /// Returns this renderer's own copy of its first material, or null if it has no materials.
    Asset<Material> OwnMaterial();

    bool CastsShadows() const { return castShadows; }
    void SetCastsShadows(bool casts);
    bool ReceivesShadows() const { return receiveShadows; }
    void SetReceivesShadows(bool receives);

    /// Sets values that override those of the materials, for this renderer only. Copies `block`, which
    /// replaces the previous one. Pass an empty block to remove all of these values.
    void SetPropertyBlock(const PropertyBlock& block);
    /// Returns an empty block if none is set.
    const PropertyBlock& GetPropertyBlock() const;

    /// `lightmapIndex`: index of the object's lightmap, or -1 if it has none. `lightmapPlace`: the object's
    /// part of the lightmap, as the scale (x, y) and offset (z, w) of its coordinates. The engine only stores
    /// these values: it draws no lightmaps.
    int lightmapIndex = -1;
    Vector4 lightmapPlace{1, 1, 0, 0};

    /// Largest error on the screen, in pixels, that is allowed when distant objects are drawn with fewer
    /// triangles. Keep it low, or eyes and window frames disappear. Clothes and hair allow more.
    float tolerance = 0.35f;

    /// Returns the mesh's bounds in world space; a single point if there's no mesh. Culling adds a margin to
    /// them if SkinnedMeshRenderer::UpdatesWhenOffScreen() is true.
    Bounds WorldBounds() const;
    virtual SkinnedMeshRenderer* AsSkinned() { return nullptr; }

    BOOST_DESCRIBE_CLASS(Renderer, (Component), (lightmapIndex, lightmapPlace, tolerance),
                         (mesh, sharedMaterials, castShadows, receiveShadows), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    Renderer() = default;
    ~Renderer() override = default;

    /// Returns the transform that the mesh's bounds follow.
    virtual engine::Transform& Anchor() const { return Transform(); }
    /// Tells the drawing code that the mesh, materials, property block, Anchor() or settings have changed.
    void MarkChanged();

    Asset<engine::Mesh> mesh;
    std::vector<Asset<Material>> sharedMaterials;
    bool castShadows = true, receiveShadows = true;

private:
    friend class DrawWorld;
    friend class VisibleSet;

    /// The copies that OwnMaterials() has made, at the same indices as in `sharedMaterials`.
    std::vector<Asset<Material>> m_ownMaterials;
    std::unique_ptr<PropertyBlock> m_block;
    /// Index in DrawWorld's lists; UINT32_MAX while the renderer isn't in them.
    uint32_t m_drawIndex = UINT32_MAX;
};

class MeshRenderer : public Renderer {
public:
    BOOST_DESCRIBE_CLASS(MeshRenderer, (Renderer), (), (), ())
};

/// Draws a mesh that is deformed by bones and blend shapes.
///
/// Bone number n of the mesh follows bones[n]. If bones[n] is null, the bone's vertices follow the renderer's
/// own object.
class SkinnedMeshRenderer : public Renderer {
public:
    std::vector<Ref<engine::Transform>> bones;

    /// Returns true if the bounds for culling are one metre larger on each side. Set this if bones move the
    /// mesh far out of its original bounds. Otherwise, the mesh may disappear while it's still in view.
    bool UpdatesWhenOffScreen() const { return updateWhenOffScreen; }
    void SetUpdateWhenOffScreen(bool updates);

    /// Returns the bone that the bounds for culling follow, or null if they follow the renderer's own object.
    engine::Transform* RootBone() const { return rootBone.Get(); }
    void SetRootBone(engine::Transform* bone);

    /// Returns the weight of a blend shape by its index in the mesh. Weights go from 0 to 100, but aren't
    /// clamped. The default is 0.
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
