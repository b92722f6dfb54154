#include "client/effects/GaussianBlurRenderPassFeature.h"

#include <algorithm>
#include <cmath>

namespace {
// Small textures: a copy of the frame, then blurred horizontally, then also vertically.
constexpr const char *BlurCopy = "m_TemporaryColorTexture", *BlurredAcross = "_BG_H_Tex",
                     *BlurredUpwards = "_BG_V_Tex";
/// The texture that the shader blurs.
constexpr const char* BlurSource = "_BGTex";

/// Indices of the passes in the shader.
enum GaussianPass { HorizontalPass, VerticalPass };
}  // namespace

GaussianBlurRenderPass::GaussianBlurRenderPass(const engine::Asset<engine::Shader>& shader, float size,
                                               std::string cameraName, float heightExponent) {
    event = engine::frameevent::BeforePostProcessing;
    // Without a shader, `BlurSize` stays 0, so that ShouldRender() always returns false.
    if (!shader) return;
    BlurBoxMaterial = engine::Asset<engine::Material>::Make(shader);
    BlurSize = size;
    cameraBGName = std::move(cameraName);
    m_heightExponent = static_cast<int32_t>(heightExponent);
}

bool GaussianBlurRenderPass::ShouldRender(const engine::RenderingData& data) const {
    return BlurSize != 0 && data.camera->Owner().Name() == cameraBGName;
}

void GaussianBlurRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    // Blur a small copy of the frame, which is always 2^m_heightExponent pixels high.
    const auto width = static_cast<float>(data.target.width), height = static_cast<float>(data.target.height);
    const float shrinkFactor = height / std::exp2(static_cast<float>(m_heightExponent));

    engine::TextureDescription small = data.target;
    small.width = std::max(1, static_cast<int>(width / shrinkFactor));
    small.height = std::max(1, static_cast<int>(height / shrinkFactor));
    small.depthBits = 0;
    small.samples = 1;

    BlurBoxMaterial->SetFloat("_blurSize", BlurSize);

    engine::CommandBuffer& commands =
        engine::CommandBuffer::TakeFromPool("GaussianBlurRenderPassFeature Pass");
    commands.SetTarget(m_ColorSource);
    for (const char* texture : {BlurredAcross, BlurredUpwards, BlurCopy})
        commands.RequestTemporary(texture, small);

    commands.DrawTexture(m_ColorSource, BlurCopy);
    commands.SetGlobalTexture(BlurSource, BlurCopy);
    commands.DrawTexture(BlurCopy, BlurredAcross, BlurBoxMaterial, HorizontalPass);
    commands.SetGlobalTexture(BlurSource, BlurredAcross);
    commands.DrawTexture(BlurredAcross, BlurredUpwards, BlurBoxMaterial, VerticalPass);
    commands.DrawTexture(BlurredUpwards, m_ColorSource);

    // Otherwise, the global value would keep the texture alive.
    commands.SetGlobalTexture(BlurSource, nullptr);
    for (const char* texture : {BlurredAcross, BlurredUpwards, BlurCopy}) commands.ReleaseTemporary(texture);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void GaussianBlurRenderPassFeature::Create() {
    m_ScriptablePass =
        std::make_unique<GaussianBlurRenderPass>(gaussianBlurShader, _blurSize, BGCameraName, _rate);
}

void GaussianBlurRenderPassFeature::AddRenderPasses(engine::PassQueue& queue,
                                                    const engine::RenderingData& data) {
    if (!m_ScriptablePass->ShouldRender(data)) return;
    m_ScriptablePass->setTarget(queue.ColourTarget());
    queue.Add(*m_ScriptablePass);
}
