#include "client/effects/GaussianBlurRenderPassFeature.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr const char *BlurCopy = "m_TemporaryColorTexture", *BlurSource = "_BGTex",
                     *BlurredAcross = "_BG_H_Tex", *BlurredUpwards = "_BG_V_Tex";
}

GaussianBlurRenderPass::GaussianBlurRenderPass(const engine::Asset<engine::Shader>& shader, float size,
                                               std::string camera, float power) {
    event = engine::frameevent::BeforePostProcessing;
    if (!shader) return;
    BlurBoxMaterial = engine::Asset<engine::Material>::Make(shader);
    BlurSize = size;
    cameraBGName = std::move(camera);
    ratePow = static_cast<int32_t>(power);
}

bool GaussianBlurRenderPass::ShouldRender(const engine::RenderingData& data) const {
    return BlurSize != 0 && data.camera->Owner().Name() == cameraBGName;
}

void GaussianBlurRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    const auto width = static_cast<float>(data.target.width), height = static_cast<float>(data.target.height);
    rate = height / std::exp2(static_cast<float>(ratePow));
    engine::TextureDescription small = data.target;
    small.width = std::max(1, static_cast<int>(width / rate));
    small.height = std::max(1, static_cast<int>(height / rate));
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
    commands.DrawTexture(BlurCopy, BlurredAcross, BlurBoxMaterial, 0);
    commands.SetGlobalTexture(BlurSource, BlurredAcross);
    commands.DrawTexture(BlurredAcross, BlurredUpwards, BlurBoxMaterial, 1);
    commands.DrawTexture(BlurredUpwards, m_ColorSource);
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
