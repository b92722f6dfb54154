#include "client/effects/HighlighterFeature.h"

#include <algorithm>

#include "client/effects/Highlighter.h"
#include "client/effects/ShaderFeature.h"

namespace TelvoVR::HighlightRendering {

namespace {

// Textures: the part of the object that the glow doesn't cover, the object's shape, and the shape after it
// was blurred horizontally, then also vertically.
constexpr const char *GlowMask = "_GlowMaskTex", *Shape = "_GlowTex", *BlurredAcross = "_GlowWideTex",
                     *BlurredShape = "_GlowSoftTex";

/// Indices of the passes in the glow material's shader.
enum GlowPass { DrawShape, BlurHorizontally, BlurVertically, AddGlow };

bool IsGlowing(const Highlighter* highlighter) {
    return highlighter->IsPlaying() && highlighter->GlowMaterial();
}

/// Draws only the renderers of `highlighter`, into a texture. Returns false if the camera sees none of them.
bool DrawHighlighted(engine::DrawContext& context, const Highlighter& highlighter, const char* texture,
                     const engine::Asset<engine::Material>& material) {
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("Highlighter");
    // DrawRenderers() draws into the current target, so this has to be set before.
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
    engine::TextureDescription fullSize = ColourDescription(data);
    fullSize.format = engine::TextureFormat::Rgba8;
    for (const Highlighter* highlighter : Highlighter::AllEnabled()) {
        // A DrawFilter without renderers would draw all objects of the scene.
        const bool hasRenderers = !highlighter->Renderers().empty();
        if (hasRenderers && IsGlowing(highlighter)) Draw(context, *highlighter, fullSize);
    }
}

/// Draws the glow of one highlighter over the frame. `fullSize` describes a texture as large as the frame.
void HighlighterPass::Draw(engine::DrawContext& context, const Highlighter& highlighter,
                           const engine::TextureDescription& fullSize) {
    const engine::Asset<engine::Material>& glow = highlighter.GlowMaterial();

    // The blurred glow has no sharp edges, so textures of half the frame's size are enough.
    engine::TextureDescription halfSize = fullSize;
    halfSize.width = std::max(1, fullSize.width / 2);
    halfSize.height = std::max(1, fullSize.height / 2);

    // Commands only run in Execute(). Create the textures now, because DrawHighlighted() draws into them
    // immediately.
    engine::CommandBuffer& commands = engine::CommandBuffer::TakeFromPool("Highlighter");
    for (const char* texture : {GlowMask, Shape}) commands.RequestTemporary(texture, fullSize);
    for (const char* texture : {BlurredAcross, BlurredShape}) commands.RequestTemporary(texture, halfSize);
    context.Execute(commands);
    commands.Reset();

    const bool isInView = DrawHighlighted(context, highlighter, Shape, glow);
    if (isInView) {
        DrawHighlighted(context, highlighter, GlowMask, highlighter.GlowMaskMaterial());
        commands.DrawTexture(Shape, BlurredAcross, glow, BlurHorizontally);
        commands.DrawTexture(BlurredAcross, BlurredShape, glow, BlurVertically);
        // AddGlow leaves out the glow over the part of the object in `GlowMask`, a texture that it finds by
        // its name.
        commands.DrawTexture(BlurredShape, engine::TargetHandle::Place::Camera, glow, AddGlow);
    }

    for (const char* texture : {GlowMask, Shape, BlurredAcross, BlurredShape})
        commands.ReleaseTemporary(texture);
    context.Execute(commands);
    engine::CommandBuffer::ReturnToPool(commands);
}

void HighlighterFeature::AddRenderPasses(engine::PassQueue& queue, const engine::RenderingData&) {
    const bool isNeeded = std::ranges::any_of(Highlighter::AllEnabled(), &IsGlowing);
    if (isNeeded) queue.Add(m_pass);
}

}  // namespace TelvoVR::HighlightRendering
