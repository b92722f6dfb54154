#pragma once

#include "client/effects/ShaderFeature.h"

/// Settings for FogFeature, which draws distance fog and ground fog. Distances and heights are in metres.
struct FogSetting {
    engine::Colour FogColor{1, 1, 1, 1};
    float FarStart = 0, FarEnd = 500;
    /// Heights between which the ground fog thins out: full at `HeightStart`, gone at `HeightEnd`.
    float HeightStart = 0, HeightEnd = 200;
    /// Distances from the camera between which the ground fog gets denser: none up to `HeightFarStart`, full
    /// from `HeightFarEnd` on.
    float HeightFarStart = 0, HeightFarEnd = 200;
    float FogIntensity = 0.5f;
    /// Larger values widen the area around the sun in which the fog takes on SunFogColor.
    float colorOffset = 1;
    engine::Colour SunFogColor{1, 1, 1, 1};
    // Not used. Stored settings may still contain them.
    float SunFogRange = 10, SunFogIntensity = 1;

    BOOST_DESCRIBE_CLASS(FogSetting, (),
                         (FogColor, FarStart, FarEnd, HeightStart, HeightEnd, HeightFarStart, HeightFarEnd,
                          FogIntensity, colorOffset, SunFogColor, SunFogRange, SunFogIntensity),
                         (), ())
};

class FogRenderPass : public engine::RenderPass {
public:
    FogRenderPass() { event = engine::frameevent::BeforePostProcessing; }

    /// Stores the arguments for Configure() and Execute(). Returns false if `fogMaterial` is null.
    bool Setup(const FogSetting& fog, const engine::Asset<engine::Material>& fogMaterial,
               engine::TargetHandle target);
    void Configure(engine::CommandBuffer& commands, const engine::TextureDescription& camera) override;
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;

private:
    FogSetting setting;
    engine::Asset<engine::Material> material;
    engine::TargetHandle m_ColorSource;
};

/// Adds fog to the third-person camera's frame while ProcessingManager::OpenProcessing is true.
class FogFeature : public ShaderFeature {
public:
    FogFeature() : ShaderFeature("Fog", "Fog") {}

    FogSetting setting;

    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(FogFeature, (ShaderFeature), (setting), (), ())

private:
    FogRenderPass m_ScriptablePass;
};
