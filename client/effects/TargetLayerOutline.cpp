#include "client/effects/TargetLayerOutline.h"

#include "client/effects/ShaderFeature.h"

namespace {

/// Texture with the objects that get an outline.
constexpr const char* OutlinedObjects = "_TargetRT";
// Textures with only the outlines, and with the frame and the outlines.
constexpr const char *Outlines = "_OutlineTex", *FrameWithOutlines = "_OutlineTex2";
/// Copy of OutlinedObjects for other shaders.
constexpr const char* ObjectsCopy = "_Depth";
/// The frame, which the shader combines with the outlines.
constexpr const char* OutlineSource = "_SourceTex";

/// Indices of the passes in the outline material's shader.
enum OutlineStep { FindEdge, MixEdge, DrawObjects };

}  // namespace

CustomRenderPass::CustomRenderPass(engine::Asset<engine::Material> material)
    : _material(std::move(material)) {
    _filtering.passes = {"Forward", "Unlit", "ForwardOnly"};
}

/// Makes a texture like the frame the target, for the objects that get an outline.
void CustomRenderPass::Configure(engine::CommandBuffer& commands, const engine::TextureDescription& frame) {
    _filtering.layers = _volume.layer.value;
    commands.RequestTemporary(OutlinedObjects, frame);
    // The engine clears this texture before it calls Execute(), which then draws into it.
    SetTarget(OutlinedObjects);
    SetClear(engine::Colour::Clear());
}

/// Draws the objects into a separate texture, finds their edges there, and draws these over the frame.
void CustomRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    _material->SetFloat("_OutlineWidth", _volume.width.value);
    _material->SetColour("_OutlineColor", _volume.color.value);
    _material->SetFloat("_DepthOffset", _volume.depthOffset.value);

    // Configure() has made `OutlinedObjects` the target. Draw the objects there as they are, which fills the
    // depth buffer. Then draw their shapes for FindEdge over that, with alpha 1 where they're visible.
    context.DrawRenderers(_filtering);
    engine::DrawFilter shapes = _filtering;
    shapes.material = _material;
    shapes.pass = DrawObjects;
    shapes.backToFront = true;
    const bool isAnyInView = context.DrawRenderers(shapes);
    if (!isAnyInView) return;

    const engine::TargetHandle frame = engine::TargetHandle::Place::Camera;
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("OutLine");
    commands.BeginDebugGroup("DrawTargetLayerOutline");

    commands.RequestTemporary(Outlines, ColourDescription(data));
    commands.DrawTexture(OutlinedObjects, Outlines, _material, FindEdge);

    commands.SetGlobalTexture(OutlineSource, frame);
    commands.RequestTemporary(FrameWithOutlines, ColourDescription(data));
    commands.DrawTexture(Outlines, FrameWithOutlines, _material, MixEdge);

    // This pass doesn't need the copy, but other shaders can read it until FrameCleanup().
    commands.RequestTemporary(ObjectsCopy, ColourDescription(data));
    commands.DrawTexture(OutlinedObjects, ObjectsCopy);

    commands.DrawTexture(FrameWithOutlines, frame);
    // Otherwise, the global value would keep the texture alive.
    commands.SetGlobalTexture(OutlineSource, nullptr);

    commands.EndDebugGroup("DrawTargetLayerOutline");
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void CustomRenderPass::FrameCleanup(engine::CommandBuffer& commands) {
    for (const char* texture : {OutlinedObjects, Outlines, FrameWithOutlines, ObjectsCopy})
        commands.ReleaseTemporary(texture);
}

void TargetLayerOutline::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // Queue the pass only if it draws something, because it begins by clearing a texture as large as the
    // frame.
    const bool isNeeded = _mat && m_ScriptablePass->IsActive() && IsThirdPersonCamera(data);
    if (!isNeeded) return;

    m_ScriptablePass->event = _event;
    queue.Add(*m_ScriptablePass);
}
