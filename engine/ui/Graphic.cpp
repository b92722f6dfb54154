#include "engine/ui/Graphic.h"

#include "engine/render/Texture.h"

namespace engine::ui {

void Graphic::SetColour(engine::Colour value) {
    if (colour == value) return;
    colour = value;
    MarkVertices();
}

void Graphic::MarkVertices() {
    if (ActiveAndEnabled()) CanvasRebuild::Register(this);
}

void Graphic::Rebuild(RebuildStage stage) {
    if (stage != RebuildStage::PreRender) return;
    static VertexBuilder& builder = *new VertexBuilder;
    builder.Clear();
    Fill(builder);
    if (UsesAtlas())
        SetAtlasMesh(builder.Mesh());
    else
        SetMesh(builder.Mesh());
}

void Graphic::OnJoin() {
    CanvasRenderer::OnJoin();
    MarkVertices();
}

void Graphic::OnLeave() {
    CanvasRebuild::Unregister(*this);
    CanvasRenderer::OnLeave();
}

}  // namespace engine::ui
