#pragma once

#include "engine/base/Asset.h"
#include "engine/ui/CanvasMesh.h"
#include "engine/ui/CanvasPart.h"

namespace engine {
class Material;
class Texture;
}  // namespace engine

namespace engine::ui {

/// Draws a mesh on the canvas, at the position of its object. Children are drawn over their parents, later
/// siblings over earlier ones.
class CanvasRenderer : public CanvasPart {
public:
    CanvasRenderer() : CanvasPart(Role::Renderer) {}

    /// Sets the mesh to draw. The mesh is copied.
    void SetMesh(const CanvasMesh& mesh);
    const CanvasMesh& Mesh() const { return m_mesh; }
    /// Sets the texture. Null means plain white.
    void SetTexture(Asset<Texture> texture);
    const Asset<engine::Texture>& Texture() const { return m_texture; }
    /// Returns the texture that is drawn. Null means the atlas, which also supplies plain white.
    Asset<engine::Texture> ShownTexture() const { return m_usesAtlas ? nullptr : m_texture; }
    /// Sets the material. Null means the canvas's default material.
    void SetMaterial(Asset<Material> material);
    const Asset<engine::Material>& Material() const { return m_material; }
    /// Multiplies all colours of the mesh by `tint`. This is cheaper than setting a new mesh.
    void SetTint(Colour tint);
    Colour Tint() const { return m_tint; }
    /// Removes the mesh, so that nothing is drawn.
    void Clear();

    void OnResized() override;
    /// Builds the mesh again. Called when the atlas was cleared and no longer contains the images of the
    /// mesh, or when these images are no longer sharp at the current scale.
    virtual void RebuildMesh() {}
    /// Returns the highest resolution at which to rasterise this renderer's images on a World canvas, in
    /// pixels per unit. Without a limit, the images would fill the atlas when the camera comes very near.
    virtual float MaxPixelDensity() const { return 64; }
    /// Returns whether a pointer at `point` hits the renderer. `point` is in the space of the renderer's
    /// rectangle.
    virtual bool HitTest(Vector2 /*point*/) const { return false; }

    BOOST_DESCRIBE_CLASS(CanvasRenderer, (CanvasPart), (), (), ())

protected:
    /// Side length in pixels of the largest image that is rasterised for a World canvas.
    static constexpr float LargestPicture = 128;

    /// Sets a mesh that uses the atlas as its texture. The texture coordinates are in texels of the atlas.
    void SetAtlasMesh(const CanvasMesh& mesh);
    /// Pass true for images that are rasterised for the screen's resolution, such as text and shapes. The
    /// mesh is then drawn at whole pixels, and RebuildMesh() is called when the resolution changes.
    void SetSnapping(bool snaps) { m_snapsToPixels = snaps; }
    /// Returns the resolution at which to rasterise text and shapes, in pixels per unit. RebuildMesh() is
    /// called when it changes.
    float PixelDensity();

private:
    friend class CanvasDrawing;

    void CopyMesh(const CanvasMesh& mesh, bool usesAtlas);

    CanvasMesh m_mesh;
    Asset<engine::Texture> m_texture;
    Asset<engine::Material> m_material;
    Colour m_tint = Colour::White();
    /// Contains all vertices of the mesh.
    engine::Rectangle m_bounds;
    /// `m_usesAtlas`: see SetAtlasMesh(). `m_snapsToPixels`: see SetSnapping().
    bool m_usesAtlas = false, m_snapsToPixels = false;
    /// What PixelDensity() returns; 0 until its first call.
    float m_density = 0;
};

}  // namespace engine::ui
