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
    /// None is the canvas's own material.
    void SetMaterial(Asset<Material> material);
    const Asset<engine::Material>& Material() const { return m_material; }
    /// Multiplies all colours of the mesh without building it anew.
    void SetTint(Colour tint);
    Colour Tint() const { return m_tint; }
    /// Draws nothing from now on.
    void Clear();

    /// The canvas that has it among what it draws.
    Canvas* DrawnBy() const { return m_canvas; }
    void MarkMoved() { Changed(false); }
    void OnDisabled() override;

    /// The mesh has to be made anew: the atlas has lost its pictures, or they are no longer sharp at this
    /// scale.
    virtual void Refill() {}
    /// Whether a pointer at this point of the own rectangle's space hits it.
    virtual bool TakesPointer(Vector2 /*point*/) const { return false; }

    BOOST_DESCRIBE_CLASS(CanvasRenderer, (CanvasPart), (), (), ())

protected:
    /// The mesh's coordinates count the texels of the shared atlas, and its texture is the atlas.
    void SetAtlasMesh(const CanvasMesh& mesh);
    /// The mesh fits the pixels of the screen and has to lie on whole ones.
    void SetSnapping(bool snaps) { m_snaps = snaps; }
    /// How many pixels one unit of the own rectangle covers on the screen; Refill() follows when that has
    /// changed.
    float PixelDensity();

private:
    friend class CanvasDrawing;

    void Changed(bool otherKey);

    CanvasMesh m_mesh;
    Asset<engine::Texture> m_texture;
    Asset<engine::Material> m_material;
    Colour m_tint = Colour::White();
    engine::Rectangle m_bounds;
    bool m_atlas = false, m_snaps = false;

    // The canvas's notes: where it keeps this.
    Canvas* m_canvas = nullptr;
    uint32_t m_entry = 0, m_chunk = 0;
    float m_density = 0;
};

}  // namespace engine::ui
