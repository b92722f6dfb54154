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

constexpr const char* BloomTag = "BloomPostProcessing Pass";
/// Texture with a copy of the frame.
constexpr const char* BloomCopy = "m_TemporaryColorTexture";
// Textures that the shader reads: in all passes, in CombineLevels, and in AddBloom.
constexpr const char *BloomSource = "_SourceTexCustom", *LowBloomSource = "_SourceTexCustomLowMip",
                     *BloomResult = "_Bloom_Texture";

/// Indices of the passes in the shader "AlphaBloom".
enum BloomPass { ExtractBright, BlurHorizontally, BlurVertically, CombineLevels, AddBloom };

// The glow consists of levels: smaller and smaller copies of the frame's bright parts. Each level has two
// textures. The "down" texture is drawn on the way from the largest level to the smallest. The "up" texture
// is drawn on the way back, and combines the level with all smaller ones.

/// Names of the textures of all levels, the largest first.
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

/// Converts an sRGB value to linear light.
float ToLinear(float value) {
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

/// Converts the tint from sRGB to linear light, and gives it a brightness of 1, so that only the intensity
/// decides how bright the glow is.
Colour NormaliseBrightness(const Colour& tint) {
    const Colour linear{ToLinear(tint.r), ToLinear(tint.g), ToLinear(tint.b), 1};
    // The factors are the shares of red, green and blue in the brightness that people see.
    const float brightness = 0.2126729f * linear.r + 0.7151522f * linear.g + 0.072175f * linear.b;
    if (brightness <= 0) return Colour::White();
    return {linear.r / brightness, linear.g / brightness, linear.b / brightness, 1};
}

/// Draws `from` into `to` with a pass of the bloom shader, which reads its source under the name BloomSource.
void DrawBloomPass(engine::CommandBuffer& commands, const engine::TargetHandle& from,
                   const engine::TargetHandle& to, const engine::Asset<engine::Material>& material,
                   BloomPass pass) {
    commands.SetGlobalTexture(BloomSource, from);
    commands.DrawTexture(from, to, material, pass);
}

}  // namespace

// --- The pass

AlphaBloomRenderPass::AlphaBloomRenderPass() {
    event = engine::frameevent::BeforePostProcessing;
    m_UseRGBM = !engine::Texture::CanDrawInto(TextureFormat::R11G11B10);
    m_DefaultHDRFormat = m_UseRGBM ? TextureFormat::Rgba8 : TextureFormat::R11G11B10;
}

/// Describes a texture like that of the frame, but with this size and format, and without depth and
/// multisampling.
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
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

/// Passes the settings to the shader.
void AlphaBloomRenderPass::UpdateMaterial() const {
    // The share of the smaller levels when two levels are combined, from 0.05 to 0.95.
    const float spread = 0.05f + 0.9f * std::clamp(setting.scatter, 0.0f, 1.0f);
    m_Material->SetVector("_Params",
                          {spread, setting.clamp, ToLinear(setting.threshold), setting.tonemapping});
    m_Material->SetColour("_BlendColor", setting.blendColor);

    // With this keyword, the shader packs the glow into 8-bit colours. Set it only if it has to change: the
    // engine prepares the material again after each call.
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

/// Adds the glow to the frame: blurs the frame's bright parts at several sizes, and combines these levels.
void AlphaBloomRenderPass::Render(engine::CommandBuffer& commands) {
    UpdateMaterial();
    const Levels &downs = DownLevelNames(), &ups = UpLevelNames();
    // Despite its name, `skipIterations` is the number of levels.
    const auto levelCount = static_cast<size_t>(std::clamp(setting.skipIterations, 1, k_MaxPyramidSize));

    // The last step draws into the frame, so it has to read the frame from a copy.
    commands.RequestTemporary(
        BloomCopy, GetCompatibleDescriptor(m_Descriptor.width, m_Descriptor.height, m_Descriptor.format));
    commands.DrawTexture(m_ColorSource, BloomCopy);

    DrawLevels(commands, levelCount);
    JoinLevels(commands, levelCount);

    // `ups[0]` combines all levels. If there is only one level, nothing was drawn into `ups[0]`, so use
    // `downs[0]`.
    commands.SetGlobalTexture(BloomResult, levelCount == 1 ? downs[0] : ups[0]);
    DrawBloomPass(commands, BloomCopy, m_ColorSource, m_Material, AddBloom);

    // Reset the global values, which would keep their textures alive.
    for (const char* texture : {BloomSource, LowBloomSource, BloomResult})
        commands.SetGlobalTexture(texture, nullptr);
    for (size_t i = 0; i < levelCount; ++i) {
        commands.ReleaseTemporary(downs[i]);
        commands.ReleaseTemporary(ups[i]);
    }
    commands.ReleaseTemporary(BloomCopy);
}

/// Draws the bright parts of the frame into the first level, then blurs each level into the next, smaller
/// one.
void AlphaBloomRenderPass::DrawLevels(engine::CommandBuffer& commands, size_t levelCount) const {
    const Levels &downs = DownLevelNames(), &ups = UpLevelNames();
    // The largest level is a quarter as wide and high as the frame.
    int width = std::max(1, m_Descriptor.width / 4), height = std::max(1, m_Descriptor.height / 4);
    for (size_t i = 0; i < levelCount; ++i) {
        const auto description = GetCompatibleDescriptor(width, height, m_DefaultHDRFormat);
        commands.RequestTemporary(downs[i], description);
        commands.RequestTemporary(ups[i], description);
        if (i == 0) {
            DrawBloomPass(commands, BloomCopy, downs[0], m_Material, ExtractBright);
        } else {
            // `ups[i]` isn't needed yet, so it can hold the level that is blurred in only one direction.
            DrawBloomPass(commands, downs[i - 1], ups[i], m_Material, BlurHorizontally);
            DrawBloomPass(commands, ups[i], downs[i], m_Material, BlurVertically);
        }
        width = std::max(1, width / 2);
        height = std::max(1, height / 2);
    }
}

/// Combines all levels, from the smallest to the largest.
void AlphaBloomRenderPass::JoinLevels(engine::CommandBuffer& commands, size_t levelCount) const {
    const Levels &downs = DownLevelNames(), &ups = UpLevelNames();
    // Each `ups[i]` gets the level `downs[i]`, combined with all smaller levels. Start with the second
    // smallest level: the smallest one has nothing to be combined with, so it's still in its "down" texture.
    const PropertyName* smaller = &downs[levelCount - 1];
    for (size_t i = levelCount - 1; i-- > 0;) {
        commands.SetGlobalTexture(LowBloomSource, *smaller);
        // Don't load the old content of `ups[i]`: the next call draws over all of it.
        commands.SetTarget(ups[i], /*keep=*/false);
        DrawBloomPass(commands, downs[i], ups[i], m_Material, CombineLevels);
        smaller = &ups[i];
    }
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

/// Adds bloom to the third-person camera's frame, if scene scripts have turned it on with OpenProcessing.
void AlphaBloomFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) {
    // Queue the pass only if it draws something: if any pass is queued, the engine also copies the camera's
    // depth, which takes time.
    const bool isOn = ProcessingManager::Instance().OpenProcessing && IsThirdPersonCamera(data);
    if (!isOn || !EnsureMaterial("AlphaBloomRenderPass")) return;

    m_ScriptablePass->setting = setting;
    m_ScriptablePass->m_Material = Material();
    m_ScriptablePass->setTarget(queue.ColourTarget());
    queue.Add(*m_ScriptablePass);
}
