#include "client/effects/TargetLayerOutline.h"

#include "client/effects/ShaderFeature.h"

namespace {

constexpr const char *Things = "_TargetRT", *Edge = "_OutlineTex", *Mixed = "_OutlineTex2", *Kept = "_Depth",
                     *OutlineSource = "_SourceTex";

/// Indices of the passes in the outline material's shader.
enum OutlineStep { FindEdge, MixEdge, DrawObjects };

}  // namespace

CustomRenderPass::CustomRenderPass(engine::Asset<engine::Material> material)
    : _material(std::move(material)) {
    _filtering.passes = {"Forward", "Unlit", "ForwardOnly"};
}

void CustomRenderPass::Configure(engine::CommandBuffer& commands, const engine::TextureDescription& camera) {
    _filtering.layers = _volume.layer.value;
    commands.RequestTemporary(Things, camera);
    SetTarget(Things);
    SetClear(engine::Colour::Clear());
}

void CustomRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    _material->SetFloat("_OutlineWidth", _volume.width.value);
    _material->SetColour("_OutlineColor", _volume.color.value);
    _material->SetFloat("_DepthOffset", _volume.depthOffset.value);

    context.DrawRenderers(_filtering);
    engine::DrawFilter again = _filtering;
    again.material = _material;
    again.pass = DrawObjects;
    again.backToFront = true;
    if (!context.DrawRenderers(again)) return;

    const engine::TargetHandle camera = engine::TargetHandle::Place::Camera;
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("OutLine");
    commands.BeginDebugGroup("DrawTargetLayerOutline");
    commands.RequestTemporary(Edge, ColourDescription(data));
    commands.DrawTexture(Things, Edge, _material, FindEdge);
    commands.SetGlobalTexture(OutlineSource, camera);
    commands.RequestTemporary(Mixed, ColourDescription(data));
    commands.DrawTexture(Edge, Mixed, _material, MixEdge);
    commands.RequestTemporary(Kept, ColourDescription(data));
    commands.DrawTexture(Things, Kept);
    commands.DrawTexture(Mixed, camera);
    commands.SetGlobalTexture(OutlineSource, nullptr);
    commands.EndDebugGroup("DrawTargetLayerOutline");
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void CustomRenderPass::FrameCleanup(engine::CommandBuffer& commands) {
    for (const char* texture : {Things, Edge, Mixed, Kept}) commands.ReleaseTemporary(texture);
}

void TargetLayerOutline::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // Queue the pass only if it draws something, because it begins by clearing a texture as large as the
    // frame.
    if (!_mat || !m_ScriptablePass->IsActive() || !IsThirdPersonCamera(data)) return;
    m_ScriptablePass->event = _event;
    queue.Add(*m_ScriptablePass);
}
