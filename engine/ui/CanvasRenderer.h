#pragma once

#include "engine/base/Asset.h"
#include "engine/ui/CanvasMesh.h"
#include "engine/ui/CanvasPart.h"

namespace engine {
class Material;
class Texture;
}  // namespace engine

namespace engine::ui {

/// Draws a mesh at its object's place on the canvas. Children lie over their parents, later siblings over
/// earlier ones.
class CanvasRenderer : public CanvasPart {
public:
    CanvasRenderer() : CanvasPart(Role::Renderer) {}

    /// Copies the mesh.
    void SetMesh(const CanvasMesh& mesh);
    const CanvasMesh& Mesh() const { return m_mesh; }
    /// None is plain white.
    void SetTexture(Asset<Texture> texture);
    const Asset<engine::Texture>& Texture() const { return m_texture; }
    /// None for what the atlas holds, plain white among it.
    Asset<engine::Texture> ShownTexture() const { return m_atlas ? nullptr : m_texture; }
    /// None is the canvas's own material.
    void SetMaterial(Asset<Material> material);
    const Asset<engine::Material>& Material() const { return m_material; }
    /// Multiplies all colours of the mesh without building it anew.
    void SetTint(Colour tint);
    Colour Tint() const { return m_tint; }
    /// Draws nothing from now on.
    void Clear();

    void OnResized() override;
    /// The mesh has to be made anew: the atlas has lost its pictures, or they are no longer sharp at this
    /// scale.
    virtual void Refill() {}
    /// Pixels for a unit beyond which it gets no finer, however near one comes to it in the world: its
    /// pictures would fill the atlas.
    virtual float FinestDensity() const { return 64; }
    /// Whether a pointer at this point of the own rectangle's space hits it.
    virtual bool TakesPointer(Vector2 /*point*/) const { return false; }

    BOOST_DESCRIBE_CLASS(CanvasRenderer, (CanvasPart), (), (), ())

protected:
    /// The largest picture that is drawn anew for a canvas in the world, in pixels.
    static constexpr float LargestPicture = 128;

    /// The mesh's coordinates count the texels of the shared atlas, and its texture is the atlas.
    void SetAtlasMesh(const CanvasMesh& mesh);
    /// The mesh fits the pixels of the screen and has to lie on whole ones.
    void SetSnapping(bool snaps) { m_snaps = snaps; }
    /// How many pixels one unit of the own rectangle covers on the screen; Refill() follows when that has
    /// changed.
    float PixelDensity();

private:
    friend class CanvasDrawing;

    void Take(const CanvasMesh& mesh, bool atlas);

    CanvasMesh m_mesh;
    Asset<engine::Texture> m_texture;
    Asset<engine::Material> m_material;
    Colour m_tint = Colour::White();
    engine::Rectangle m_bounds;
    bool m_atlas = false, m_snaps = false;
    float m_density = 0;
};

}  // namespace engine::ui
