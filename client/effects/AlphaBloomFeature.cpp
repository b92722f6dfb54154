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

/// The material's passes.
enum BloomStep { Bright, BloomAcross, BloomUpwards, Join, Blend };

using Levels = std::array<PropertyName, AlphaBloomRenderPass::k_MaxPyramidSize>;
Levels Named(const std::string& start) {
    Levels levels;
    for (size_t i = 0; i < levels.size(); ++i) levels.at(i) = start + std::to_string(i);
    return levels;
}
const Levels& Downs() {
    static const Levels levels = Named("_BloomMipDowns");
    return levels;
}
const Levels& Ups() {
    static const Levels levels = Named("_BloomMipUps");
    return levels;
}

float ToLinear(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

/// Keeps the colour and leaves the brightness to the strength.
Colour EvenlyBright(const Colour& tint) {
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
    engine::CommandBuffer& commands = engine::CommandBuffer::Take(BloomTag);
    Render(commands);
    commands.ReleaseTemporary(Ups()[0]);
    commands.ReleaseTemporary(BloomCopy);
    context.Execute(commands);
    engine::CommandBuffer::GiveBack(commands);
}

void AlphaBloomRenderPass::SetMaterial() const {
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
    const Colour tint = EvenlyBright(setting.tint);
    m_Material->SetVector("_Bloom_Params", {setting.intensity, tint.r, tint.g, tint.b});
    m_Material->SetFloat("_Bloom_RGBM", m_UseRGBM ? 1 : 0);
}

void AlphaBloomRenderPass::Render(engine::CommandBuffer& commands) {
    SetMaterial();
    const Levels &downs = Downs(), &ups = Ups();
    const auto levels = static_cast<size_t>(std::clamp(setting.skipIterations, 1, k_MaxPyramidSize));
    commands.RequestTemporary(
        BloomCopy, GetCompatibleDescriptor(m_Descriptor.width, m_Descriptor.height, m_Descriptor.format));
    commands.Draw(m_ColorSource, BloomCopy);

    int width = std::max(1, m_Descriptor.width >> 2), height = std::max(1, m_Descriptor.height >> 2);
    const auto request = [&](size_t level) {
        const auto description = GetCompatibleDescriptor(width, height, m_DefaultHDRFormat);
        commands.RequestTemporary(downs[level], description);
        commands.RequestTemporary(ups[level], description);
    };
    const auto draw = [&](const engine::TargetHandle& from, const engine::TargetHandle& to, BloomStep step) {
        commands.SetGlobalTexture(BloomSource, from);
        commands.Draw(from, to, m_Material, step);
    };
    request(0);
    draw(BloomCopy, downs[0], Bright);
    for (size_t i = 1; i < levels; ++i) {
        width = std::max(1, width / 2);
        height = std::max(1, height / 2);
        request(i);
        draw(downs[i - 1], ups[i], BloomAcross);
        draw(ups[i], downs[i], BloomUpwards);
    }
    for (size_t i = levels - 1; i-- > 0;) {
        commands.SetGlobalTexture(LowBloomSource, i + 2 == levels ? downs[i + 1] : ups[i + 1]);
        // What it held before doesn't matter.
        commands.SetTarget(ups[i], false);
        draw(downs[i], ups[i], Join);
    }
    // A single level has nothing to be joined with.
    commands.SetGlobalTexture("_Bloom_Texture", levels == 1 ? downs[0] : ups[0]);
    draw(BloomCopy, m_ColorSource, Blend);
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

void AlphaBloomFeature::End() {
    m_ScriptablePass = nullptr;
    ShaderFeature::End();
}

void AlphaBloomFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // A pass that does nothing would still cost the frame a copy of its depth.
    if (!ProcessingManager::Instance().OpenProcessing || !IsThirdCamera(data) ||
        !Ready("AlphaBloomRenderPass"))
        return;
    m_ScriptablePass->setting = setting;
    m_ScriptablePass->m_Material = Material();
    m_ScriptablePass->setTarget(queue.ColourTarget());
    queue.Add(*m_ScriptablePass);
}
