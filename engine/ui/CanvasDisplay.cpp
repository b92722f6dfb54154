#include "engine/ui/CanvasDisplay.h"

#include <algorithm>
#include <utility>

#include "engine/render/Mesh.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

/// What a canvas lies on: things may hide one in the world only.
enum Ground { World, Front, Screen };

Ground GroundOf(const Canvas& canvas) {
    if (canvas.Mode() == CanvasMode::ScreenOverlay) return Screen;
    return canvas.Sheets().inFront ? Front : World;
}

const Asset<Texture>& TextureOf(const CanvasChunk& chunk) {
    return chunk.texture ? chunk.texture : Atlas::Shared().Texture();
}

/// Of a texture that was destroyed: there is nothing left to show.
bool IsGone(const CanvasChunk& chunk) { return !chunk.texture && !(chunk.texture == Asset<Texture>()); }

const Asset<Material>& MaterialFor(CanvasChunk& chunk, Ground ground) {
    // What the atlas holds looks alike on all canvases.
    static Asset<Material>* const plain = new Asset<Material>[3];
    Asset<Material>& own = chunk.texture ? chunk.looks[ground] : plain[ground];
    Asset<Material>& material = chunk.material ? chunk.material : own;
    if (!material) {
        constexpr int Always = 8;
        material = Asset<Material>::Make(Shader::Find("Canvas"), "Canvas");
        if (ground == Screen) material->EnableKeyword("_OVERLAY");
        if (ground != World) material->SetInteger("_ZTest", Always);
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

void AddSheets(const Canvas& canvas, Ground ground, std::vector<SheetStack::Sheet>& sheets) {
    for (const std::unique_ptr<CanvasChunk>& chunk : canvas.Drawing().Chunks()) {
        if (chunk->inner) AddSheets(*chunk->inner, ground, sheets);
        if (chunk->inner || chunk->mesh.Empty() || IsGone(*chunk)) continue;
        if (!chunk->shown) chunk->shown = Asset<Mesh>::Make("Canvas");
        if (chunk->shownVersion != chunk->version) {
            SetVertices(*chunk->shown, chunk->mesh.vertices);
            chunk->shown->SetTriangles(chunk->mesh.indices);
            chunk->shownVersion = chunk->version;
        }
        sheets.push_back({chunk->shown, MaterialFor(*chunk, ground), &canvas.Rectangle()});
    }
}

}  // namespace

void CanvasDisplay::Refresh(Canvas& canvas) {
    const Ground ground = GroundOf(canvas);
    const bool moved = std::exchange(canvas.Drawing().ground, ground) != ground;
    if (!canvas.Drawing().TakeChange() && !moved) return;
    SheetStack& stack = canvas.Sheets();
    stack.sheets.clear();
    AddSheets(canvas, ground, stack.sheets);
    if (ground != Screen) stack.Show(canvas.Rectangle());
}

void CanvasDisplay::DrawOverlays(const TargetHandle& target) {
    static CommandBuffer& commands = *new CommandBuffer("Canvases");
    const Vector2 screen = ScreenSize();
    commands.Reset();
    commands.SetTarget(target);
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
