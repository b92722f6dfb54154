#include "engine/ui/CanvasDisplay.h"

#include <algorithm>

#include "engine/render/CommandBuffer.h"
#include "engine/render/Mesh.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

const Asset<Texture>& TextureOf(const CanvasChunk& chunk) {
    return chunk.texture ? chunk.texture : Atlas::Shared().Texture();
}

const Asset<Material>& MaterialFor(CanvasChunk& chunk, bool overlay) {
    // What the atlas holds looks alike on all canvases.
    static Asset<Material>* const plain = new Asset<Material>[2];
    Asset<Material>& material = chunk.material ? chunk.material : chunk.texture ? chunk.look : plain[overlay];
    if (!material) {
        material = Asset<Material>::Make(Shader::Find("Canvas"), "Canvas");
        if (overlay) material->EnableKeyword("_OVERLAY");
        if (overlay) material->SetInteger("_ZTest", 8);
    }
    if (!(material->MainTexture() == TextureOf(chunk))) material->SetMainTexture(TextureOf(chunk));
    return material;
}

/// Room for some more vertices than there are, so that a text that grows a little needs no new buffers.
void SetVertices(Mesh& mesh, const std::vector<CanvasVertex>& vertices) {
    static std::vector<CanvasVertex>& padded = *new std::vector<CanvasVertex>;
    constexpr size_t Step = 256;
    padded.assign(vertices.begin(), vertices.end());
    padded.resize(std::max<size_t>((vertices.size() + Step - 1) / Step * Step, Step));
    if (mesh.VertexCount() != padded.size()) {
        static constexpr VertexElement Elements[] = {{VertexAttribute::Position, VertexFormat::Float32, 3},
                                                     {VertexAttribute::Colour, VertexFormat::Byte, 4},
                                                     {VertexAttribute::Uv0, VertexFormat::Float32, 2}};
        mesh.SetLayout(padded.size(), Elements);
    }
    mesh.SetStream(0, std::as_bytes(std::span(padded)));
}

void AddSheets(const Canvas& canvas, bool overlay, std::vector<SheetStack::Sheet>& sheets) {
    for (const std::unique_ptr<CanvasChunk>& chunk : canvas.Drawing().Chunks()) {
        if (chunk->inner) AddSheets(*chunk->inner, overlay, sheets);
        if (chunk->inner || chunk->mesh.Empty()) continue;
        if (!chunk->shown) chunk->shown = Asset<Mesh>::Make("Canvas");
        if (chunk->shownVersion != chunk->version) {
            SetVertices(*chunk->shown, chunk->mesh.vertices);
            chunk->shown->SetTriangles(chunk->mesh.indices);
            chunk->shownVersion = chunk->version;
        }
        sheets.push_back({chunk->shown, MaterialFor(*chunk, overlay), &canvas.Rectangle()});
    }
}

}  // namespace

void CanvasDisplay::Refresh(Canvas& canvas) {
    if (!canvas.Drawing().TakeChange()) return;
    const bool overlay = canvas.Mode() == CanvasMode::ScreenOverlay;
    SheetStack& stack = canvas.Sheets();
    stack.sheets.clear();
    AddSheets(canvas, overlay, stack.sheets);
    if (!overlay) stack.Show(canvas.Rectangle());
}

void CanvasDisplay::DrawOverlays() {
    static CommandBuffer& commands = *new CommandBuffer("Canvases");
    const Vector2 screen = ScreenSize();
    commands.Reset();
    commands.SetTarget(TargetHandle::Place::Screen);
    commands.SetGlobalVector("_PixelsToClip", {2 / screen.x, 2 / screen.y, 0, 0});
    for (Canvas* canvas : Canvas::All()) {
        if (canvas->Mode() != CanvasMode::ScreenOverlay) continue;
        Refresh(*canvas);
        for (const SheetStack::Sheet& sheet : canvas->Sheets().sheets) {
            if (sheet.place) commands.DrawMesh(sheet.mesh, sheet.place->WorldMatrix(), sheet.material);
        }
    }
    commands.Execute();
}

}  // namespace engine::ui
