#include "client/effects/HighlighterFeature.h"

#include <algorithm>

#include "client/effects/Highlighter.h"
#include "client/effects/ShaderFeature.h"

namespace TelvoVR::HighlightRendering {

namespace {

// Textures: the part of the object that the glow doesn't cover, the object's shape, and the shape after it
// was blurred horizontally, then also vertically.
constexpr const char *Mask = "_GlowMaskTex", *Shape = "_GlowTex", *Wide = "_GlowWideTex",
                     *Soft = "_GlowSoftTex";

/// Indices of the passes in the glow material's shader.
enum GlowPass { DrawShape, BlurHorizontally, BlurVertically, AddGlow };

bool Glows(const Highlighter* highlighter) { return highlighter->IsPlaying() && highlighter->GlowMaterial(); }

/// Draws only the renderers of `highlighter`, into a texture. Returns false if the camera sees none of them.
bool DrawHighlighted(engine::DrawContext& context, const Highlighter& highlighter, const char* texture,
                     const engine::Asset<engine::Material>& material) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("Highlighter");
    commands.SetTarget(texture);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);

    engine::DrawFilter filter;
    filter.renderers = highlighter.Renderers();
    filter.material = material;
    return context.DrawRenderers(filter);
}

}  // namespace

void HighlighterPass::Execute(engine::DrawContext& context, const engine::RenderingData& data) {
    engine::TextureDescription size = ColourDescription(data);
    size.format = engine::TextureFormat::Rgba8;
    for (const Highlighter* highlighter : Highlighter::AllEnabled()) {
        // A DrawFilter without renderers would draw all objects of the scene.
        const bool hasRenderers = !highlighter->Renderers().empty();
        if (hasRenderers && Glows(highlighter)) Draw(context, *highlighter, size);
    }
}

void HighlighterPass::Draw(engine::DrawContext& context, const Highlighter& highlighter,
                           const engine::TextureDescription& size) {
    const engine::Asset<engine::Material>& glow = highlighter.GlowMaterial();

    // The blurred glow has no sharp edges, so textures of half the frame's size are enough.
    engine::TextureDescription half = size;
    half.width = std::max(1, size.width / 2);
    half.height = std::max(1, size.height / 2);

    // Create the textures now, because DrawHighlighted() draws into them immediately.
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("Highlighter");
    for (const char* texture : {Mask, Shape}) commands.RequestTemporary(texture, size);
    for (const char* texture : {Wide, Soft}) commands.RequestTemporary(texture, half);
    context.Execute(commands);
    commands.Reset();

    const bool isInView = DrawHighlighted(context, highlighter, Shape, glow);
    if (isInView) {
        DrawHighlighted(context, highlighter, Mask, highlighter.GlowMaskMaterial());
        commands.DrawTexture(Shape, Wide, glow, BlurHorizontally);
        commands.DrawTexture(Wide, Soft, glow, BlurVertically);
        commands.DrawTexture(Soft, engine::TargetHandle::Place::Camera, glow, AddGlow);
    }

    for (const char* texture : {Mask, Shape, Wide, Soft}) commands.ReleaseTemporary(texture);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void HighlighterFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData&) {
    const bool isNeeded = std::ranges::any_of(Highlighter::AllEnabled(), &Glows);
    if (isNeeded) queue.Add(m_pass);
}

}  // namespace TelvoVR::HighlightRendering
