#include "client/effects/PictureFeatures.h"

namespace {
constexpr const char *Published = "_DepthTexture", *Own = "_DepthTexture1";
}

bool PictureRenderPass::Setup(const PictureSetting& chosen, const engine::Asset<engine::Material>& shows,
                              engine::TargetHandle target) {
    setting = chosen;
    material = shows;
    m_ColorSource = std::move(target);
    return static_cast<bool>(material);
}

void CopyRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("CopyPostProcessing Pass");
    if (!engine::ShaderGlobals().GetTexture(Published))
        commands.RequestTemporary(Published, ColourDescription(data));
    commands.DrawTexture(Published, m_ColorSource, material);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void CopyRenderPass::FrameCleanup(engine::CommandBuffer& commands) { commands.ReleaseTemporary(Published); }

void DepthRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("DepthPostProcessing Pass");
    commands.RequestTemporary(Own, ColourDescription(data));
    commands.DrawTexture(m_ColorSource, Own, material);
    if (setting.CoverCamera)
        commands.DrawTexture(Own, m_ColorSource);
    else
        commands.SetGlobalTexture(Published, Own);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void DepthRenderPass::FrameCleanup(engine::CommandBuffer& commands) {
    if (!setting.CoverCamera) commands.SetGlobalTexture(Published, nullptr);
    commands.ReleaseTemporary(Own);
}
