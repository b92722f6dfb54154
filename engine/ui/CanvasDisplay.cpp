#include "engine/ui/CanvasDisplay.h"

#include <algorithm>

#include "engine/render/CommandBuffer.h"
#include "engine/render/Mesh.h"
#include "engine/render/Renderer.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

const Asset<Texture>& TextureOf(const CanvasChunk& chunk) {
    return chunk.texture ? chunk.texture : Atlas::Shared().Texture();
}

Asset<Material> MaterialFor(const CanvasChunk& chunk, Asset<Material>& own, bool overlay) {
    if (!chunk.material && !own) {
        own = Asset<Material>::Make(Shader::Find("Canvas"), "Canvas");
        if (overlay) own->EnableKeyword("_OVERLAY");
        if (overlay) own->SetInteger("_ZTest", 8);
    }
    const Asset<Material>& material = chunk.material ? chunk.material : own;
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

}  // namespace

void CanvasDisplay::ShowInWorld(Canvas& canvas) {
    auto* renderer = canvas.Owner().GetOrAddComponent<MeshRenderer>();
    renderer->SetCastsShadows(false);
    renderer->SetReceivesShadows(false);
    if (!renderer->Mesh()) renderer->SetMesh(Asset<Mesh>::Make("Canvas"));
    Mesh& mesh = *renderer->Mesh();
    // One after the other in one mesh: its parts keep their order where distances are equal.
    CanvasMesh whole;
    const auto& chunks = canvas.Drawing().Chunks();
    std::vector<uint32_t> starts;
    for (const CanvasChunk& chunk : chunks) {
        starts.push_back(static_cast<uint32_t>(whole.vertices.size()));
        whole.vertices.insert(whole.vertices.end(), chunk.mesh.vertices.begin(), chunk.mesh.vertices.end());
    }
    SetVertices(mesh, whole.vertices);
    mesh.SetSubMeshCount(chunks.size());
    std::vector<Asset<Material>> materials = renderer->SharedMaterials();
    materials.resize(chunks.size());
    for (size_t i = 0; i < chunks.size(); ++i) {
        whole.indices.assign(chunks[i].mesh.indices.begin(), chunks[i].mesh.indices.end());
        for (uint32_t& index : whole.indices) index += starts[i];
        mesh.SetTriangles(whole.indices, i);
        if (chunks[i].material) materials[i] = nullptr;
        materials[i] = MaterialFor(chunks[i], materials[i], false);
    }
    renderer->SetSharedMaterials(std::move(materials));
}

void CanvasDisplay::HideInWorld(Canvas& canvas) {
    if (auto* renderer = canvas.GetComponent<MeshRenderer>()) renderer->SetMesh(nullptr);
}

void CanvasDisplay::DrawOverlays() {
    static CommandBuffer& commands = *new CommandBuffer("Canvases");
    const Vector2 screen = ScreenSize();
    commands.Reset();
    commands.SetTarget(TargetHandle::Place::Screen);
    commands.SetGlobalVector("_PixelsToClip", {2 / screen.x, 2 / screen.y, 0, 0});
    for (Canvas* canvas : Canvas::All()) {
        if (canvas->Mode() != CanvasMode::ScreenOverlay) continue;
        const Matrix& place = canvas->Rectangle().WorldMatrix();
        for (CanvasChunk& chunk : canvas->Drawing().Chunks()) {
            if (chunk.mesh.Empty()) continue;
            if (!chunk.shown) chunk.shown = Asset<Mesh>::Make("Canvas");
            if (chunk.shownVersion != chunk.version) {
                SetVertices(*chunk.shown, chunk.mesh.vertices);
                chunk.shown->SetTriangles(chunk.mesh.indices);
                chunk.shownVersion = chunk.version;
            }
            commands.DrawMesh(chunk.shown, place, MaterialFor(chunk, chunk.look, true));
        }
    }
    commands.Execute();
}

}  // namespace engine::ui
