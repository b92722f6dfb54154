#include "client/effects/TargetLayerOutline.h"

#include "client/effects/ShaderFeature.h"

namespace {

constexpr const char *Things = "_TargetRT", *Edge = "_OutlineTex", *Mixed = "_OutlineTex2", *Kept = "_Depth",
                     *OutlineSource = "_SourceTex";

/// The material's passes.
enum OutlineStep { FindEdge, MixEdge, DrawThings };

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
    again.pass = DrawThings;
    again.backToFront = true;
    if (!context.DrawRenderers(again)) return;

    const engine::TargetHandle camera = engine::TargetHandle::Place::Camera;
    engine::CommandBuffer& commands = engine::CommandBuffer::Take("OutLine");
    commands.BeginSample("DrawTargetLayerOutline");
    commands.RequestTemporary(Edge, PictureOf(data));
    commands.Draw(Things, Edge, _material, FindEdge);
    commands.SetGlobalTexture(OutlineSource, camera);
    commands.RequestTemporary(Mixed, PictureOf(data));
    commands.Draw(Edge, Mixed, _material, MixEdge);
    commands.RequestTemporary(Kept, PictureOf(data));
    commands.Draw(Things, Kept);
    commands.Draw(Mixed, camera);
    commands.SetGlobalTexture(OutlineSource, nullptr);
    commands.EndSample("DrawTargetLayerOutline");
    context.Execute(commands);
    engine::CommandBuffer::GiveBack(commands);
}

void CustomRenderPass::FrameCleanup(engine::CommandBuffer& commands) {
    for (const char* texture : {Things, Edge, Mixed, Kept}) commands.ReleaseTemporary(texture);
}

void TargetLayerOutline::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // The pass clears a whole picture of its own first.
    if (!_mat || !m_ScriptablePass->IsActive() || !IsThirdCamera(data)) return;
    m_ScriptablePass->event = _event;
    queue.Add(*m_ScriptablePass);
}
