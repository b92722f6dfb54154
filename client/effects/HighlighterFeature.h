#pragma once

#include "engine/render/Pipeline.h"

namespace TelvoVR::HighlightRendering {

class Highlighter;

/// Draws the glow of all highlighted objects, after all objects of the scene.
class HighlighterPass : public engine::RenderPass {
public:
    HighlighterPass() { event = engine::frameevent::AfterTransparent; }
    void Execute(engine::DrawContext& context, const engine::RenderingData& data) override;

private:
    static void Draw(engine::DrawContext& context, const Highlighter& highlighter,
                     const engine::TextureDescription& fullSize);
};

class HighlighterFeature : public engine::RenderFeature {
public:
    void AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData& data) override;

    BOOST_DESCRIBE_CLASS(HighlighterFeature, (engine::RenderFeature), (), (), ())

private:
    HighlighterPass m_pass;
};

}  // namespace TelvoVR::HighlightRendering
