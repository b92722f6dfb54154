#include "client/effects/PictureFeatures.h"

namespace {
/// The texture that DepthRenderPass draws.
constexpr const char* DepthPicture = "_DepthTexture1";
/// The name under which other passes find that texture, unless it replaces the camera's frame.
constexpr const char* PublishedDepth = "_DepthTexture";
}  // namespace

bool PictureRenderPass::Setup(const PictureSetting& chosen,
                              const engine::Asset<engine::Material>& passMaterial,
                              engine::TargetHandle target) {
    setting = chosen;
    material = passMaterial;
    m_ColorSource = std::move(target);
    return static_cast<bool>(material);
}

/// Replaces the camera's frame with the texture that DepthRenderPass has published.
void CopyRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("CopyPostProcessing Pass");
    // If DepthRenderPass hasn't published a texture in this frame, use a new one, which is cleared.
    const bool hasDepth = static_cast<bool>(engine::ShaderGlobals().GetTexture(PublishedDepth));
    if (!hasDepth) commands.RequestTemporary(PublishedDepth, ColourDescription(data));
    commands.DrawTexture(PublishedDepth, m_ColorSource, material);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void CopyRenderPass::FrameCleanup(engine::CommandBuffer& commands) {
    commands.ReleaseTemporary(PublishedDepth);
}

/// Draws the distances of all pixels as grey values.
void DepthRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("DepthPostProcessing Pass");
    commands.RequestTemporary(DepthPicture, ColourDescription(data));
    // The shader doesn't use the colours: it reads the frame's depth by itself.
    commands.DrawTexture(m_ColorSource, DepthPicture, material);
    // Show the result, or publish it for other passes. They can use it until FrameCleanup().
    if (setting.CoverCamera)
        commands.DrawTexture(DepthPicture, m_ColorSource);
    else
        commands.SetGlobalTexture(PublishedDepth, DepthPicture);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void DepthRenderPass::FrameCleanup(engine::CommandBuffer& commands) {
    if (!setting.CoverCamera) commands.SetGlobalTexture(PublishedDepth, nullptr);
    commands.ReleaseTemporary(DepthPicture);
}
