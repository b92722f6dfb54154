#pragma once

#include "engine/ui/CanvasRenderer.h"
#include "engine/ui/Rebuild.h"
#include "engine/ui/Theme.h"

namespace engine::ui {

/// A widget that can be seen: it has a colour and fills a mesh.
///
///     class Wave : public engine::ui::Graphic {
///         void Fill(engine::ui::VertexBuilder& builder) override;
///         BOOST_DESCRIBE_CLASS(Wave, (engine::ui::Graphic), (), (), ())
///     };
class Graphic : public CanvasRenderer, public CanvasElement {
public:
    engine::Colour Colour() const { return colour; }
    void SetColour(engine::Colour value);
    /// Pointers hit it. False lets them through to what lies behind.
    bool raycastTarget = true;

    /// Fills the mesh anew in this frame's rebuild.
    virtual void MarkVertices();
    bool TakesPointer(Vector2 /*point*/) const override { return raycastTarget; }

    void Refill() override { MarkVertices(); }
    void Rebuild(RebuildStage stage) override;
    void OnResized() override {
        CanvasRenderer::OnResized();
        MarkVertices();
    }

    BOOST_DESCRIBE_CLASS(Graphic, (CanvasRenderer), (raycastTarget), (colour), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
    /// In the space of the own rectangle. Called in the rebuild, when the layout is done.
    virtual void Fill(VertexBuilder& builder) = 0;
    /// What the mesh's texture coordinates mean: texels of the atlas, or places in the renderer's own
    /// texture.
    virtual bool UsesAtlas() const { return false; }

    Paint colour;
};

}  // namespace engine::ui
