#pragma once

#include "client/effects/ShaderFeature.h"

struct AlphaBloomSetting {
    /// Brightness above which pixels glow, as an sRGB value.
    float threshold = 0.9f;
    float intensity = 1;
    /// How far the glow spreads, from 0 to 1.
    float scatter = 0.7f;
    /// Maximum brightness for the glow: brighter pixels glow as if they had this brightness.
    float clamp = 5;
    engine::Colour tint{1, 1, 1, 1};
    /// How strongly very bright glow is dimmed; 0 doesn't dim it.
    float tonemapping = 1;
    engine::Colour blendColor{1, 1, 1, 1};
    /// Despite the name, the number of shrunken copies of the frame that make up the glow, from 1 to 16. Each
    /// copy is half as large as the one before.
    int32_t skipIterations = 2;

    BOOST_DESCRIBE_CLASS(AlphaBloomSetting, (),
                         (threshold, intensity, scatter, clamp, tint, tonemapping, blendColor,
                          skipIterations),
                         (), ())
};

/// Makes bright parts of the frame glow: blurs them in smaller and smaller copies, and adds these to the
/// frame.
class AlphaBloomRenderPass : public engine::RenderPass {
public:
    static constexpr int k_MaxPyramidSize = 16;

    AlphaBloomRenderPass();

    void setTarget(engine::TargetHandle target) { m_ColorSource = std::move(target); }
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;

    AlphaBloomSetting setting;
    engine::Asset<engine::Material> m_Material;

private:
    void UpdateMaterial() const;
    void Render(engine::CommandBuffer& commands);
    void DrawLevels(engine::CommandBuffer& commands, size_t levelCount) const;
    void JoinLevels(engine::CommandBuffer& commands, size_t levelCount) const;
    engine::TextureDescription GetCompatibleDescriptor(int width, int height,
                                                       engine::TextureFormat format) const;

    /// Description of the camera's frame.
    engine::TextureDescription m_Descriptor;
    /// The camera's frame.
    engine::TargetHandle m_ColorSource;
    /// Format of the textures with the glow.
    engine::TextureFormat m_DefaultHDRFormat;
    /// True if the graphics card can't draw into R11G11B10 textures. The shader then packs the glow into
    /// 8-bit colours.
    bool m_UseRGBM;
};

/// Adds bloom to the third-person camera's frame while ProcessingManager::OpenProcessing is true.
class AlphaBloomFeature : public ShaderFeature {
public:
    AlphaBloomFeature() : ShaderFeature("AlphaBloom", "Bloom") {}

    AlphaBloomSetting setting;

    void Create() override;
    void Release() override;
    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(AlphaBloomFeature, (ShaderFeature), (setting), (), ())

private:
    std::unique_ptr<AlphaBloomRenderPass> m_ScriptablePass;
};
