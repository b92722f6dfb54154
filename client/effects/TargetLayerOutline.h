#pragma once

#include "engine/render/Pipeline.h"
#include "engine/render/Volume.h"

/// Settings for TargetLayerOutline. Scenes set them with an engine::Volume<OutlineVolume> on any object.
struct OutlineVolume {
    engine::VolumeParameter<bool> isActive{false};
    engine::VolumeParameter<float> width{0.1f};
    engine::VolumeParameter<engine::Colour> color{{0, 0, 0, 1}};
    /// Objects get an outline even if they're up to this many metres behind others.
    engine::VolumeParameter<float> depthOffset{1};
    /// Layers whose objects get an outline, one bit per layer number.
    engine::VolumeParameter<uint32_t> layer{UINT32_MAX};
    // Not used. Stored settings may still contain it.
    engine::VolumeParameter<bool> isShowInScene{false};

    BOOST_DESCRIBE_CLASS(OutlineVolume, (), (isActive, width, color, depthOffset, layer, isShowInScene), (),
                         ())
};

/// Draws the outlines for TargetLayerOutline: draws the objects of its layers into a separate texture, finds
/// their edges there, and draws these edges over the frame.
class CustomRenderPass : public engine::RenderPass {
public:
    explicit CustomRenderPass(engine::Asset<engine::Material> material);

    bool IsActive() const { return _volume.isActive.value; }
    void Configure(engine::CommandBuffer& commands, const engine::TextureDescription& frame) override;
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;
    void FrameCleanup(engine::CommandBuffer& commands) override;

private:
    const OutlineVolume& _volume = engine::Volume<OutlineVolume>::CombinedSettings();
    engine::DrawFilter _filtering;
    engine::Asset<engine::Material> _material;
};

/// Draws an outline around the objects of some layers in the third-person camera's frame.
class TargetLayerOutline : public engine::RenderFeature {
public:
    int _event = engine::frameevent::BeforePostProcessing;
    engine::Asset<engine::Material> _mat;

    void Create() override { m_ScriptablePass = std::make_unique<CustomRenderPass>(_mat); }
    void Release() override { m_ScriptablePass = nullptr; }
    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(TargetLayerOutline, (engine::RenderFeature), (_event, _mat), (), ())

private:
    std::unique_ptr<CustomRenderPass> m_ScriptablePass;
};
