#pragma once

#include "engine/ui/CanvasRenderer.h"
#include "engine/ui/Rebuild.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

/// Base class of all visible widgets. They have a colour, and build their mesh in BuildMesh():
///
///     class Wave : public engine::ui::Graphic {
///         void BuildMesh(engine::ui::VertexBuilder& builder) override;
///         BOOST_DESCRIBE_CLASS(Wave, (engine::ui::Graphic), (), (), ())
///     };
class Graphic : public CanvasRenderer, public CanvasElement {
public:
    engine::Colour Colour() const { return colour; }
    void SetColour(engine::Colour value);
    /// Whether pointers hit this widget. If false, they reach what lies behind it.
    bool raycastTarget = true;

    /// Schedules a call of BuildMesh() for the next rebuild, which follows the layout in each frame.
    virtual void InvalidateMesh();
    bool HitTest(Vector2 /*point*/) const override { return raycastTarget; }

    void RebuildMesh() override { InvalidateMesh(); }
    void Rebuild(RebuildStage stage) override;
    void OnResized() override {
        CanvasRenderer::OnResized();
        InvalidateMesh();
    }

    BOOST_DESCRIBE_CLASS(Graphic, (CanvasRenderer), (raycastTarget), (colour), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    /// Adds the widget's triangles to `builder`, in the space of its own rectangle. Called when the layout is
    /// done.
    virtual void BuildMesh(VertexBuilder& builder) = 0;
    /// Returns whether BuildMesh() sets texture coordinates in texels of the atlas. If false, they go from 0
    /// to 1 and refer to the widget's own texture.
    virtual bool UsesAtlas() const { return false; }

    ThemeColour colour;
};

}  // namespace engine::ui
