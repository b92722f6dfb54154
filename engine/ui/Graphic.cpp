#include "engine/ui/Graphic.h"

#include "engine/render/Texture.h"

namespace engine::ui {

void Graphic::SetColour(engine::Colour value) {
    if (colour == value) return;
    colour = value;
    InvalidateMesh();
}

void Graphic::InvalidateMesh() {
    // A disabled widget needs no rebuild yet: OnJoin() schedules it.
    if (ActiveAndEnabled()) RebuildQueue::Register(this);
}

/// Called once for each stage of a rebuild. Builds the mesh in the first one. The second is only for widgets
/// that need the finished layout of a text.
void Graphic::Rebuild(RebuildStage stage) {
    if (stage != RebuildStage::PreRender) return;
    // All graphics share one builder to reuse its memory.
    static VertexBuilder& builder = *new VertexBuilder;
    builder.Clear();
    BuildMesh(builder);
    if (UsesAtlas())
        SetAtlasMesh(builder.Mesh());
    else
        SetMesh(builder.Mesh());
}

void Graphic::OnJoin() {
    CanvasRenderer::OnJoin();
    InvalidateMesh();
}

void Graphic::OnLeave() {
    RebuildQueue::Unregister(*this);
    CanvasRenderer::OnLeave();
}

}  // namespace engine::ui
