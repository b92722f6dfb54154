#include "client/effects/AlphaBloomFeature.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "client/effects/ProcessingManager.h"
#include "engine/render/Drawing.h"

using engine::Colour;
using engine::PropertyName;
using engine::TextureFormat;

namespace {

constexpr const char *BloomCopy = "m_TemporaryColorTexture", *BloomSource = "_SourceTexCustom",
                     *LowBloomSource = "_SourceTexCustomLowMip", *BloomTag = "BloomPostProcessing Pass";

/// Indices of the passes in the shader "AlphaBloom".
enum BloomPass { ExtractBright, BlurHorizontally, BlurVertically, CombineLevels, AddBloom };

using Levels = std::array<PropertyName, AlphaBloomRenderPass::k_MaxPyramidSize>;
Levels LevelNames(const std::string& start) {
    Levels levels;
    for (size_t i = 0; i < levels.size(); ++i) levels.at(i) = start + std::to_string(i);
    return levels;
}
const Levels& DownLevelNames() {
    static const Levels levels = LevelNames("_BloomMipDowns");
    return levels;
}
const Levels& UpLevelNames() {
    static const Levels levels = LevelNames("_BloomMipUps");
    return levels;
}

float ToLinear(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

/// Returns the tint with a brightness of 1, so that only the intensity decides how bright the glow is.
Colour NormaliseBrightness(const Colour& tint) {
    const Colour light{ToLinear(tint.r), ToLinear(tint.g), ToLinear(tint.b), 1};
    const float brightness = 0.2126729f * light.r + 0.7151522f * light.g + 0.072175f * light.b;
    if (brightness <= 0) return Colour::White();
    return {light.r / brightness, light.g / brightness, light.b / brightness, 1};
}

}  // namespace

// --- The pass

AlphaBloomRenderPass::AlphaBloomRenderPass() {
    event = engine::frameevent::BeforePostProcessing;
    m_UseRGBM = !engine::Texture::CanDrawInto(TextureFormat::R11G11B10);
    m_DefaultHDRFormat = m_UseRGBM ? TextureFormat::Rgba8 : TextureFormat::R11G11B10;
}

engine::TextureDescription AlphaBloomRenderPass::GetCompatibleDescriptor(int width, int height,
                                                                         TextureFormat format) const {
    engine::TextureDescription description = m_Descriptor;
    description.width = width;
    description.height = height;
    description.format = format;
    description.depthBits = 0;
    description.samples = 1;
    return description;
}

void AlphaBloomRenderPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    m_Descriptor = data.target;
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool(BloomTag);
    Render(commands);
    commands.ReleaseTemporary(UpLevelNames()[0]);
    commands.ReleaseTemporary(BloomCopy);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void AlphaBloomRenderPass::UpdateMaterial() const {
    const float spread = 0.05f + 0.9f * std::clamp(setting.scatter, 0.0f, 1.0f);
    m_Material->SetVector("_Params",
                          {spread, setting.clamp, ToLinear(setting.threshold), setting.tonemapping});
    m_Material->SetColour("_BlendColor", setting.blendColor);
    if (m_Material->HasKeyword("_USE_RGBM") != m_UseRGBM) {
        if (m_UseRGBM)
            m_Material->EnableKeyword("_USE_RGBM");
        else
            m_Material->DisableKeyword("_USE_RGBM");
    }
    const Colour tint = NormaliseBrightness(setting.tint);
    m_Material->SetVector("_Bloom_Params", {setting.intensity, tint.r, tint.g, tint.b});
    m_Material->SetFloat("_Bloom_RGBM", m_UseRGBM ? 1 : 0);
}

void AlphaBloomRenderPass::Render(engine::CommandBuffer& commands) {
    UpdateMaterial();
    const Levels &downs = DownLevelNames(), &ups = UpLevelNames();
    const auto levels = static_cast<size_t>(std::clamp(setting.skipIterations, 1, k_MaxPyramidSize));
    commands.RequestTemporary(
        BloomCopy, GetCompatibleDescriptor(m_Descriptor.width, m_Descriptor.height, m_Descriptor.format));
    commands.DrawTexture(m_ColorSource, BloomCopy);

    int width = std::max(1, m_Descriptor.width >> 2), height = std::max(1, m_Descriptor.height >> 2);
    const auto request = [&](size_t level) {
        const auto description = GetCompatibleDescriptor(width, height, m_DefaultHDRFormat);
        commands.RequestTemporary(downs[level], description);
        commands.RequestTemporary(ups[level], description);
    };
    const auto draw = [&](const engine::TargetHandle& from, const engine::TargetHandle& to, BloomPass pass) {
        commands.SetGlobalTexture(BloomSource, from);
        commands.DrawTexture(from, to, m_Material, pass);
    };
    request(0);
    draw(BloomCopy, downs[0], ExtractBright);
    for (size_t i = 1; i < levels; ++i) {
        width = std::max(1, width / 2);
        height = std::max(1, height / 2);
        request(i);
        draw(downs[i - 1], ups[i], BlurHorizontally);
        draw(ups[i], downs[i], BlurVertically);
    }
    for (size_t i = levels - 1; i-- > 0;) {
        commands.SetGlobalTexture(LowBloomSource, i + 2 == levels ? downs[i + 1] : ups[i + 1]);
        // Don't load the old content of `ups[i]`: the next call draws over all of it.
        commands.SetTarget(ups[i], false);
        draw(downs[i], ups[i], CombineLevels);
    }
    // `ups[0]` combines all levels. If there is only one level, nothing was drawn into `ups[0]`, so use
    // `downs[0]`.
    commands.SetGlobalTexture("_Bloom_Texture", levels == 1 ? downs[0] : ups[0]);
    draw(BloomCopy, m_ColorSource, AddBloom);
    for (size_t i = 0; i < levels; ++i) {
        commands.ReleaseTemporary(downs[i]);
        if (i > 0) commands.ReleaseTemporary(ups[i]);
    }
    for (const char* texture : {BloomSource, LowBloomSource, "_Bloom_Texture"})
        commands.SetGlobalTexture(texture, nullptr);
}

// --- The feature

void AlphaBloomFeature::Create() {
    ShaderFeature::Create();
    m_ScriptablePass = std::make_unique<AlphaBloomRenderPass>();
}

void AlphaBloomFeature::Release() {
    m_ScriptablePass = nullptr;
    ShaderFeature::Release();
}

void AlphaBloomFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // Queue the pass only if it draws something: if any pass is queued, the engine also copies the camera's
    // depth, which takes time.
    if (!ProcessingManager::Instance().OpenProcessing || !IsThirdPersonCamera(data) ||
        !EnsureMaterial("AlphaBloomRenderPass"))
        return;
    m_ScriptablePass->setting = setting;
    m_ScriptablePass->m_Material = Material();
    m_ScriptablePass->setTarget(queue.ColourTarget());
    queue.Add(*m_ScriptablePass);
}
