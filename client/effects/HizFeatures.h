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

/// One half of the culling behind things; see HizHardwareOcclusionCulling.
template <typename Pass, int Event, int Offset>
class HizFeature : public engine::RenderFeature {
public:
    int renderPassEvent = Event, renderPassEventOffset = Offset;
    // Kept for stored settings.
    bool isEnable = true;

    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override {
        if (!HizHardwareOcclusionCulling::Instance().IsFor(data)) return;
        m_pass.event = renderPassEvent + renderPassEventOffset;
        queue.Add(m_pass);
    }

    BOOST_DESCRIBE_CLASS(HizFeature, (engine::RenderFeature),
                         (renderPassEvent, renderPassEventOffset, isEnable), (), ())

private:
    Pass m_pass;
};

/// Keeps the depth of the picture for the next frame, once everything solid stands in it.
class HizDepthFeature : public HizFeature<HizGenerateDepthPass, engine::frameevent::AfterSky, -1> {
    using Base = HizFeature<HizGenerateDepthPass, engine::frameevent::AfterSky, -1>;
    BOOST_DESCRIBE_CLASS(HizDepthFeature, (Base), (), (), ())
};

/// Culls before things are drawn.
class HizCullingFeature : public HizFeature<HizCullPass, engine::frameevent::BeforeOpaque, 0> {
    using Base = HizFeature<HizCullPass, engine::frameevent::BeforeOpaque, 0>;
    BOOST_DESCRIBE_CLASS(HizCullingFeature, (Base), (), (), ())
};
