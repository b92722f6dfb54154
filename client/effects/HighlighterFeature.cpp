#include "client/effects/HighlighterFeature.h"

#include <algorithm>

#include "client/effects/Highlighter.h"
#include "client/effects/ShaderFeature.h"

namespace TelvoVR::HighlightRendering {

namespace {

constexpr const char *Mask = "_GlowMaskTex", *Shape = "_GlowTex", *Wide = "_GlowWideTex",
                     *Soft = "_GlowSoftTex";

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
    engine::TextureDescription size = PictureOf(data);
    size.format = engine::TextureFormat::Rgba8;
    for (const Highlighter* highlighter : Highlighter::Enabled()) {
        if (Glows(highlighter) && !highlighter->Renderers().empty()) Draw(context, *highlighter, size);
    }
}

void HighlighterPass::Draw(engine::DrawContext& context, const Highlighter& highlighter,
                           const engine::TextureDescription& size) {
    const engine::Asset<engine::Material>& glow = highlighter.GlowMaterial();
    // Light has no sharp edges, so half the size will do for it.
    engine::TextureDescription half = size;
    half.width = std::max(1, size.width / 2);
    half.height = std::max(1, size.height / 2);
    engine::CommandBuffer& commands = engine::CommandBuffer::Take("Highlighter");
    for (const char* texture : {Mask, Shape}) commands.RequestTemporary(texture, size);
    for (const char* texture : {Wide, Soft}) commands.RequestTemporary(texture, half);
    context.Execute(commands);
    commands.Reset();
    if (DrawThings(context, highlighter, Shape, glow)) {
        DrawThings(context, highlighter, Mask, highlighter.GlowMaskMaterial());
        commands.Draw(Shape, Wide, glow, Across);
        commands.Draw(Wide, Soft, glow, Upwards);
        commands.Draw(Soft, engine::TargetHandle::Place::Camera, glow, Light);
    }
    for (const char* texture : {Mask, Shape, Wide, Soft}) commands.ReleaseTemporary(texture);
    context.Execute(commands);
    engine::CommandBuffer::GiveBack(commands);
}

void HighlighterFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData&) {
    if (std::ranges::any_of(Highlighter::Enabled(), &Glows)) queue.Add(m_pass);
}

}  // namespace TelvoVR::HighlightRendering
