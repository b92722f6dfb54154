#include "engine/render/frame/FullScreen.h"

#include "engine/render/frame/FrameData.h"
#include "engine/render/frame/PreparedMaterial.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuMesh.h"
#include "engine/render/gpu/GpuState.h"
#include "engine/render/gpu/GpuTexture.h"
#include "engine/render/gpu/Screen.h"

namespace engine {

namespace {

/// Returns a vertex array without vertices, for shaders that calculate the corners of a triangle themselves.
uint32_t EmptyVertexArray() {
    static uint32_t array = 0;
    if (array == 0) gl.GenVertexArrays(1, &array);
    return array;
}

/// Returns a pass of the material, ready to be drawn with the material's current values. Returns null if
/// there is no such pass or it doesn't compile.
PreparedMaterial::Pass* PrepareCurrentPass(const Material& material, int pass) {
    // With a new frame number, Prepare() notices changes since the material was last drawn in this frame.
    PreparedMaterial& prepared = PreparedMaterial::Prepare(material, NextFrameNumber());
    return PreparePass(prepared, static_cast<size_t>(pass), /*skinned=*/false);
}

/// Draws a triangle that covers the bound target. `usesDepth`: false to draw without depth test and culling,
/// whatever the material's pass says.
void DrawFullScreenTriangle(const Material& material, int pass, const Texture* source, bool usesDepth) {
    PreparedMaterial::Pass* preparedPass = PrepareCurrentPass(material, pass);
    if (!preparedPass) return;

    UploadValues(*preparedPass, /*block=*/nullptr);
    if (source) BindTexture(*preparedPass, material.MainTextureName(), source);

    RenderState state = preparedPass->state;
    if (!usesDepth)
        state = {.cull = 0,
                 .depthWrite = false,
                 .depthTest = 0,
                 .blendSource = state.blendSource,
                 .blendDestination = state.blendDestination};
    gpuState.Set(state);
    // The shader calculates the corners of the triangle itself.
    gpuState.BindVertexArray(EmptyVertexArray());
    gl.DrawArrays(GL_TRIANGLES, 0, 3);
}

}  // namespace

void BindTarget(const RenderTexture& target, bool depth, int layer) {
    GpuTexture& gpu = GpuTexture::PrepareTarget(target);
    // Before the texture is read again, ResolveSamples() has to resolve its samples and update its mipmaps.
    gpu.unresolved = gpu.staleMips = true;
    gpuState.BindFramebuffer(depth ? gpu.framebuffer : gpu.colourFramebuffer, target.Width(),
                             target.Height());

    // A texture array shares one framebuffer for all layers. Attach the layer to draw into.
    if (target.Description().layers == 1) return;
    const bool isDepthTexture = target.Format() == TextureFormat::Depth;
    gl.FramebufferTextureLayer(GL_FRAMEBUFFER, isDepthTexture ? GL_DEPTH_ATTACHMENT : GL_COLOR_ATTACHMENT0,
                               gpu.name, /*mip=*/0, layer);
}

void BindTarget(const RenderTexture& target, const RenderTexture& depth) {
    BindTarget(target, /*depth=*/true);
    gl.FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D,
                            GpuTexture::Prepare(depth.Depth().Get()).name, /*mip=*/0);
}

void ClearTarget(const RenderTexture& target, bool colour, bool depth, Colour value, int layer) {
    BindTarget(target, /*depth=*/true, layer);
    const bool isDepthTexture = target.Format() == TextureFormat::Depth;
    const bool hasDepth = isDepthTexture || target.Description().depthBits > 0;

    // OpenGL clears only what the current state allows to write. By default, that is everything.
    gpuState.Set(RenderState());
    if (colour && !isDepthTexture) gl.ClearBufferfv(GL_COLOR, 0, &value.r);
    const float farthest = 1;
    if (depth && hasDepth) gl.ClearBufferfv(GL_DEPTH, 0, &farthest);
}

const Material& BlitMaterial() {
    static const Material& copy = *new Material(Shader::Find("Copy"), "Copy");
    return copy;
}

namespace {

/// Returns a new material that smooths edges. `keyword`: the variant of its shader.
Material* MakeAntiAliasing(const char* keyword) {
    auto* material = new Material(Shader::Find("Smooth"), "Smooth");
    material->EnableKeyword(keyword);
    return material;
}

}  // namespace

const Material& AntiAliasingMaterial(bool scaled) {
    static const Material& forSameSize = *new Material(Shader::Find("Smooth"), "Smooth");
    static const Material& forScaling = *MakeAntiAliasing("_SCALED");
    return scaled ? forScaling : forSameSize;
}

const Material& DeferredLightMaterial() {
    static const Material& light = *new Material(Shader::Find("LitPicture"), "LitPicture");
    return light;
}

void DrawFullScreen(const Texture* source, const RenderTexture& target, const Material& material, int pass,
                    const Rectangle* area) {
    // Prepare the source before binding the target, because resolving the source's samples may bind other
    // framebuffers.
    GpuTexture::Prepare(source);
    BindTarget(target, /*depth=*/false);
    if (area)
        gpuState.SetViewport(static_cast<int>(area->x), static_cast<int>(area->y),
                             static_cast<int>(area->width), static_cast<int>(area->height));
    DrawFullScreenTriangle(material, pass, source, /*usesDepth=*/false);
}

void DrawWorldAndUi(const Texture* world, const Asset<RenderTexture>& ui, const RenderTexture& target) {
    // With _JOIN, the shader draws _FrontTex over the smoothed picture.
    static Material& material = *MakeAntiAliasing("_JOIN");
    static const PropertyName UiTexture("_FrontTex");
    material.SetTexture(UiTexture, ui);
    DrawFullScreen(world, target, material);
}

void DrawBackground(const Material& material, const Texture* source) {
    DrawFullScreenTriangle(material, /*pass=*/0, source, /*usesDepth=*/true);
}

void DrawMeshNow(const Mesh& mesh, const Matrix& worldMatrix, const Material& material, size_t subMesh,
                 int pass) {
    PreparedMaterial::Pass* preparedPass = PrepareCurrentPass(material, pass);
    const GpuMesh& gpu = GpuMesh::Prepare(mesh);
    if (!preparedPass || subMesh >= gpu.parts.size()) return;
    const GpuMesh::Part& part = gpu.parts[subMesh];
    const bool hasMissingVertices = part.highest >= mesh.VertexCount();
    if (hasMissingVertices) return;

    // Upload the data of the only instance. `data` is static to reuse its buffers.
    static FrameData& data = *new FrameData;
    data.Clear();
    InstanceData instance{};
    WriteRows(worldMatrix, instance.world);
    data.AddInstance(instance, /*lamps=*/0);
    data.Upload();

    UploadValues(*preparedPass, /*block=*/nullptr);
    gpuState.Set(preparedPass->state);
    gpuState.BindVertexArray(gpu.vertexArray);
    gl.BindVertexBuffer(InstanceBinding, data.InstanceBuffer(), /*offset=*/0, sizeof(InstanceData));
    // OpenGL takes the offset in the index buffer as a pointer.
    gl.DrawElements(part.mode, static_cast<GLsizei>(part.all.count),
                    gpu.wideIndices ? GL_UNSIGNED_INT : GL_UNSIGNED_SHORT,
                    reinterpret_cast<const void*>(static_cast<uintptr_t>(part.all.first)));
}

uint64_t NextFrameNumber() {
    static uint64_t number = 0;
    return ++number;
}

/// Copies the source to the whole target, or to the screen if `target` is null.
void DrawTexture(const Asset<Texture>& source, const Asset<RenderTexture>& target) {
    const Asset<RenderTexture>& destination = target ? target : Screen();
    const bool hasGpuContext = gl.DrawArrays != nullptr;
    if (destination && hasGpuContext) DrawFullScreen(source.Get(), *destination, BlitMaterial());
}

/// Draws the source with a pass of the material over the whole target, or over the screen if `target` is
/// null.
void DrawTexture(const Asset<Texture>& source, const Asset<RenderTexture>& target, Material& material,
                 int pass) {
    const Asset<RenderTexture>& destination = target ? target : Screen();
    const bool hasGpuContext = gl.DrawArrays != nullptr;
    if (destination && hasGpuContext) DrawFullScreen(source.Get(), *destination, material, pass);
}

}  // namespace engine
