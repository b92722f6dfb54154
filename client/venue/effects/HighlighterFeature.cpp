#include "client/venue/effects/HighlighterFeature.h"

#include <algorithm>

#include "client/venue/effects/Highlighter.h"
#include "client/venue/effects/ShaderFeature.h"

namespace TelvoVR::HighlightRendering {

namespace {

constexpr const char *Mask = "_GlowMaskTex", *Shape = "_GlowTex", *Wide = "_GlowWideTex";

/// The glow material's passes.
enum Step { DrawShape, Across, Upwards, Light };

bool Glows(const Highlighter* highlighter) { return highlighter->IsPlaying() && highlighter->GlowMaterial(); }

/// Draws the highlighted things alone into a texture. False when the camera sees none of them.
bool DrawThings(engine::DrawContext& context, const Highlighter& highlighter, const char* texture,
                const engine::Asset<engine::Material>& material) {
    engine::CommandBuffer& commands = engine::CommandBuffer::Take("Highlighter");
    commands.SetTarget(texture);
    context.Execute(commands);
    engine::CommandBuffer::GiveBack(commands);
    engine::DrawFilter filter;
    filter.only = highlighter.Renderers();
    filter.material = material;
    return context.DrawRenderers(filter);
}

}  // namespace

void HighlighterPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    // Light has no sharp edges, so half the size will do.
    engine::TextureDescription size = PictureOf(data);
    size.format = engine::TextureFormat::Rgba8;
    size.width = std::max(1, size.width / 2);
    size.height = std::max(1, size.height / 2);
    for (const Highlighter* highlighter : Highlighter::Enabled()) {
        if (Glows(highlighter) && !highlighter->Renderers().empty()) Draw(context, *highlighter, size);
    }
}

void HighlighterPass::Draw(engine::DrawContext& context, const Highlighter& highlighter,
                           const engine::TextureDescription& size) {
    const engine::Asset<engine::Material>& glow = highlighter.GlowMaterial();
    engine::CommandBuffer& commands = engine::CommandBuffer::Take("Highlighter");
    for (const char* texture : {Mask, Shape, Wide}) commands.RequestTemporary(texture, size);
    context.Execute(commands);
    commands.Reset();
    if (DrawThings(context, highlighter, Shape, glow)) {
        DrawThings(context, highlighter, Mask, highlighter.GlowMaskMaterial());
        commands.Draw(Shape, Wide, glow, Across);
        commands.Draw(Wide, Shape, glow, Upwards);
        commands.Draw(Shape, engine::TargetHandle::Place::Camera, glow, Light);
    }
    for (const char* texture : {Mask, Shape, Wide}) commands.ReleaseTemporary(texture);
    context.Execute(commands);
    engine::CommandBuffer::GiveBack(commands);
}

void HighlighterFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData&) {
    if (std::ranges::any_of(Highlighter::Enabled(), &Glows)) queue.Add(m_pass);
}

}  // namespace TelvoVR::HighlightRendering
