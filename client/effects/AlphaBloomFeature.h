#pragma once

#include "client/effects/ShaderFeature.h"

struct AlphaBloomSetting {
    /// How bright something has to be to shine, as the screen shows it.
    float threshold = 0.9f;
    float intensity = 1;
    /// How far the light goes, up to 1.
    float scatter = 0.7f;
    /// What is brighter counts as this.
    float clamp = 5;
    engine::Colour tint{1, 1, 1, 1};
    /// How much very bright light is held back.
    float tonemapping = 1;
    engine::Colour blendColor{1, 1, 1, 1};
    /// Sizes that the light is spread in, each half as large as the one before; 1 to 16.
    int32_t skipIterations = 2;

    BOOST_DESCRIBE_CLASS(AlphaBloomSetting, (),
                         (threshold, intensity, scatter, clamp, tint, tonemapping, blendColor,
                          skipIterations),
                         (), ())
};

/// Spreads what is bright in a picture over ever smaller copies, and lays them over it.
class AlphaBloomRenderPass : public engine::RenderPass {
public:
    static constexpr int k_MaxPyramidSize = 16;

    AlphaBloomRenderPass();

    void setTarget(engine::TargetHandle target) { m_ColorSource = std::move(target); }
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;

    AlphaBloomSetting setting;
    engine::Asset<engine::Material> m_Material;

private:
    void SetMaterial() const;
    void Render(engine::CommandBuffer& commands);
    /// The picture's description with this size and format, and nothing but colour.
    engine::TextureDescription GetCompatibleDescriptor(int width, int height,
                                                       engine::TextureFormat format) const;

    engine::TextureDescription m_Descriptor;
    engine::TargetHandle m_ColorSource;
    engine::TextureFormat m_DefaultHDRFormat;
    /// The graphics card lacks the better format, so the shader packs the light into 8 bits.
    bool m_UseRGBM;
};

/// Bloom for the camera behind the player, while ProcessingManager says so.
class AlphaBloomFeature : public ShaderFeature {
public:
    AlphaBloomFeature() : ShaderFeature("AlphaBloom", "Bloom") {}

    AlphaBloomSetting setting;

    void Create() override;
    void End() override;
    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(AlphaBloomFeature, (ShaderFeature), (setting), (), ())

private:
    std::unique_ptr<AlphaBloomRenderPass> m_ScriptablePass;
};
