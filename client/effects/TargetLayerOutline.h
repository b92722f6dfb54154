#pragma once

#include "engine/render/Pipeline.h"
#include "engine/render/Volume.h"

/// What scenes decide about the outline. Register engine::Volume<OutlineVolume>, and put it on any object.
struct OutlineVolume {
    engine::VolumeParameter<bool> isActive{false};
    engine::VolumeParameter<float> width{0.1f};
    engine::VolumeParameter<engine::Colour> color{{0, 0, 0, 1}};
    /// Metres that something may stand behind others and still gets its line.
    engine::VolumeParameter<float> depthOffset{1};
    /// Bits by layer number: whose things get a line.
    engine::VolumeParameter<uint32_t> layer{UINT32_MAX};
    // Kept for stored settings.
    engine::VolumeParameter<bool> isShowInScene{false};

    BOOST_DESCRIBE_CLASS(OutlineVolume, (), (isActive, width, color, depthOffset, layer, isShowInScene), (),
                         ())
};

/// Draws the chosen things apart, finds their edge, and lays it over the picture.
class CustomRenderPass : public engine::RenderPass {
public:
    explicit CustomRenderPass(engine::Asset<engine::Material> material);

    bool IsActive() const { return _volume.isActive.value; }
    void Configure(engine::CommandBuffer& commands, const engine::TextureDescription& camera) override;
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;

private:
    const OutlineVolume& _volume = engine::Volume<OutlineVolume>::Mixed();
    engine::DrawFilter _filtering;
    engine::Asset<engine::Material> _material;
};

/// Draws a line around the things of some layers, for the camera behind the player.
class TargetLayerOutline : public engine::RenderFeature {
public:
    int _event = engine::frameevent::BeforePostProcessing;
    engine::Asset<engine::Material> _mat;

    void Create() override { m_ScriptablePass = std::make_unique<CustomRenderPass>(_mat); }
    void End() override { m_ScriptablePass = nullptr; }
    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(TargetLayerOutline, (engine::RenderFeature), (_event, _mat), (), ())

private:
    std::unique_ptr<CustomRenderPass> m_ScriptablePass;
};
