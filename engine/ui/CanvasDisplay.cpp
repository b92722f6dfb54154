#include "engine/ui/CanvasDisplay.h"

#include <algorithm>

#include "engine/render/Mesh.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

/// How a canvas is drawn: in the world, where objects can hide it; in the world, but over all objects; or on
/// the screen.
enum DrawMode { World, Front, Screen };
constexpr int DrawModeCount = 3;

DrawMode DrawModeOf(const Canvas& canvas) {
    if (canvas.Mode() == CanvasMode::ScreenOverlay) return Screen;
    return canvas.Sheets().inFront ? Front : World;
}

const Asset<Texture>& TextureOf(const CanvasChunk& chunk) {
    return chunk.texture ? chunk.texture : Atlas::Shared().Texture();
}

/// Returns whether the chunk's texture has been destroyed. Such a chunk can't be drawn any more.
bool IsTextureDestroyed(const CanvasChunk& chunk) {
    // The handle of a destroyed texture is null too, but doesn't equal one that was never set.
    const bool hasTexture = !(chunk.texture == Asset<Texture>());
    return hasTexture && !chunk.texture;
}

/// Returns the material for drawing the chunk, with the chunk's texture. Creates default materials when
/// they're first needed.
const Asset<Material>& MaterialFor(CanvasChunk& chunk, DrawMode mode) {
    // Chunks that use the atlas don't need a material of their own: on all canvases, they share one for each
    // DrawMode.
    static Asset<Material>* const atlasMaterials = new Asset<Material>[DrawModeCount];
    Asset<Material>& defaultMaterial = chunk.texture ? chunk.defaultMaterials[mode] : atlasMaterials[mode];
    Asset<Material>& material = chunk.material ? chunk.material : defaultMaterial;
    if (!material) {
        material = Asset<Material>::Make(Shader::Find("Canvas"), "Canvas");
        // With this keyword, the shader takes positions in the world as pixels of the screen.
        if (mode == Screen) material->EnableKeyword("_OVERLAY");
        // Only in the World mode can objects hide the canvas.
        constexpr int AlwaysPasses = 8;
        if (mode != World) material->SetInteger("_ZTest", AlwaysPasses);
    }

    const Asset<Texture>& texture = TextureOf(chunk);
    if (!(material->MainTexture() == texture)) material->SetMainTexture(texture);
    return material;
}

/// Copies the vertices to the mesh, padded to a multiple of 256. A text that grows a little then needs no new
/// buffers. No triangle uses the extra vertices.
void SetVertices(Mesh& mesh, const std::vector<CanvasVertex>& vertices) {
    // Kept between calls to reuse its memory.
    static std::vector<CanvasVertex>& padded = *new std::vector<CanvasVertex>;
    constexpr size_t Step = 256;
    const size_t roundedUp = (vertices.size() + Step - 1) / Step * Step;
    padded.assign(vertices.begin(), vertices.end());
    padded.resize(std::max(roundedUp, Step));

    if (mesh.VertexCount() != padded.size()) {
        static constexpr VertexElement Elements[] = {{VertexAttribute::Position, VertexFormat::Float32, 3},
                                                     {VertexAttribute::Colour, VertexFormat::Byte, 4},
                                                     {VertexAttribute::Uv0, VertexFormat::Float32, 2}};
        mesh.SetLayout(padded.size(), Elements);
    }
    mesh.SetStream(0, std::as_bytes(std::span(padded)));
}

/// Adds a sheet for each mesh of a canvas and of the canvases nested in it, in drawing order. A sheet is a
/// mesh with its material and position. Meshes that have changed are uploaded to the graphics card.
void AddSheets(const Canvas& canvas, DrawMode mode, std::vector<SheetStack::Sheet>& sheets) {
    for (const std::unique_ptr<CanvasChunk>& chunk : canvas.Drawing().Chunks()) {
        if (chunk->nestedCanvas) {
            AddSheets(*chunk->nestedCanvas, mode, sheets);
            continue;
        }
        if (chunk->mesh.Empty() || IsTextureDestroyed(*chunk)) continue;

        if (!chunk->gpuMesh) chunk->gpuMesh = Asset<Mesh>::Make("Canvas");
        if (chunk->gpuVersion != chunk->version) {
            SetVertices(*chunk->gpuMesh, chunk->mesh.vertices);
            chunk->gpuMesh->SetTriangles(chunk->mesh.indices);
            chunk->gpuVersion = chunk->version;
        }
        sheets.push_back({chunk->gpuMesh, MaterialFor(*chunk, mode), &canvas.Rectangle()});
    }
}

}  // namespace

void CanvasDisplay::UploadMeshes(Canvas& canvas) {
    CanvasDrawing& drawing = canvas.Drawing();
    const DrawMode mode = DrawModeOf(canvas);
    // The sheets contain the materials, which depend on the mode. So a new mode needs new sheets, too.
    const bool hasNewMode = drawing.drawMode != mode;
    drawing.drawMode = mode;
    const bool hasNewMeshes = drawing.TakeChange();
    if (!hasNewMeshes && !hasNewMode) return;

    SheetStack& stack = canvas.Sheets();
    stack.sheets.clear();
    AddSheets(canvas, mode, stack.sheets);
    // Let the cameras draw the canvas, unless it's an overlay: DrawOverlays() draws those.
    if (mode != Screen) stack.Show(canvas.Rectangle());
}

void CanvasDisplay::DrawOverlays(const TargetHandle& target) {
    static CommandBuffer& commands = *new CommandBuffer("Canvases");
    const Vector2 screen = ScreenSize();
    commands.Reset();
    commands.SetTarget(target);
    commands.SetGlobalVector("_PixelsToClip", {2 / screen.x, 2 / screen.y, 0, 0});

    for (Canvas* canvas : Canvas::Roots()) {
        if (canvas->Mode() != CanvasMode::ScreenOverlay) continue;
        UploadMeshes(*canvas);
        for (const SheetStack::Sheet& sheet : canvas->Sheets().sheets) {
            // `place` is null after the canvas's object was destroyed.
            if (sheet.place) commands.DrawMesh(sheet.mesh, sheet.place->WorldMatrix(), sheet.material);
        }
    }
    commands.Execute();
}

}  // namespace engine::ui
