#pragma once

#include "client/effects/ShaderFeature.h"

/// Distances and heights in metres.
struct FogSetting {
    engine::Colour FogColor{1, 1, 1, 1};
    float FarStart = 0, FarEnd = 500;
    /// The haze on the ground is thickest at the first and gone at the second.
    float HeightStart = 0, HeightEnd = 200;
    float HeightFarStart = 0, HeightFarEnd = 200;
    float FogIntensity = 0.5f;
    /// How widely the sun colours it.
    float colorOffset = 1;
    engine::Colour SunFogColor{1, 1, 1, 1};
    // Kept for stored settings.
    float SunFogRange = 10, SunFogIntensity = 1;

    BOOST_DESCRIBE_CLASS(FogSetting, (),
                         (FogColor, FarStart, FarEnd, HeightStart, HeightEnd, HeightFarStart, HeightFarEnd,
                          FogIntensity, colorOffset, SunFogColor, SunFogRange, SunFogIntensity),
                         (), ())
};

class FogRenderPass : public engine::RenderPass {
public:
    FogRenderPass() { event = engine::frameevent::BeforePostProcessing; }

    /// False without a material.
    bool Setup(const FogSetting& fog, const engine::Asset<engine::Material>& shows,
               engine::TargetHandle target);
    void Configure(engine::CommandBuffer& commands, const engine::TextureDescription& camera) override;
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;

private:
    FogSetting setting;
    engine::Asset<engine::Material> material;
    engine::TargetHandle m_ColorSource;
};

/// Haze for the camera behind the player, while ProcessingManager says so.
class FogFeature : public ShaderFeature {
public:
    FogFeature() : ShaderFeature("Fog", "Fog") {}

    FogSetting setting;

    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(FogFeature, (ShaderFeature), (setting), (), ())

private:
    FogRenderPass m_ScriptablePass;
};
