#pragma once

#include "client/effects/HizHardwareOcclusionCulling.h"

class HizGenerateDepthPass : public engine::RenderPass {
public:
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override {
        HizHardwareOcclusionCulling::Instance().ExecuteDepthGenerateAndroid(context, event, data);
    }
};

class HizCullPass : public engine::RenderPass {
public:
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override {
        HizHardwareOcclusionCulling::Instance().ExecuteCull(context, event, data);
    }
};

/// Base class for the two features that run HizHardwareOcclusionCulling.
template <typename Pass, int Event, int Offset>
class HizFeature : public engine::RenderFeature {
public:
    int renderPassEvent = Event, renderPassEventOffset = Offset;
    // Not used. Stored settings may still contain it.
    bool isEnable = true;

    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override {
        if (!HizHardwareOcclusionCulling::Instance().ShouldCull(data)) return;
        m_pass.event = renderPassEvent + renderPassEventOffset;
        queue.Add(m_pass);
    }

    BOOST_DESCRIBE_CLASS(HizFeature, (engine::RenderFeature),
                         (renderPassEvent, renderPassEventOffset, isEnable), (), ())

private:
    Pass m_pass;
};

/// Stores the frame's depth for culling in the next frame. Runs after all opaque objects have been drawn.
class HizDepthFeature : public HizFeature<HizGenerateDepthPass, engine::frameevent::AfterSky, -1> {
    using Base = HizFeature<HizGenerateDepthPass, engine::frameevent::AfterSky, -1>;
    BOOST_DESCRIBE_CLASS(HizDepthFeature, (Base), (), (), ())
};

/// Runs the occlusion culling, before any objects are drawn.
class HizCullingFeature : public HizFeature<HizCullPass, engine::frameevent::BeforeOpaque, 0> {
    using Base = HizFeature<HizCullPass, engine::frameevent::BeforeOpaque, 0>;
    BOOST_DESCRIBE_CLASS(HizCullingFeature, (Base), (), (), ())
};
