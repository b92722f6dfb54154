#pragma once

#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Mesh.h"

namespace engine {

class Template;

/// Draws with each material of a scene into hidden textures, before the scene is shown. Drivers compile a
/// shader when it's first used for drawing, which would otherwise delay the scene's first frame.
///
///     ShaderWarmup warmup(preloaded->Models());
///     while (warmup.CompileSome()) co_await NextFrame();
class ShaderWarmup {
public:
    explicit ShaderWarmup(const std::vector<Asset<Template>>& models);

    /// Works for a few milliseconds. Returns false when everything is done.
    bool CompileSome();

private:
    struct Part {
        Asset<Mesh> mesh;
        Asset<Material> material;
        size_t subMesh;
    };
    /// The hidden textures: for the picture, for the G-buffer of deferred shading, and for shadows.
    struct Targets {
        Asset<RenderTexture> picture, gBuffer, shadow;
    };
    void DrawPart(const Part& part, const Targets& targets) const;

    std::vector<Part> m_parts;
    /// Index of the part to draw next.
    size_t m_next = 0;
    /// False in the first of two rounds, which compiles the shaders' variants without shadows. True in the
    /// second round, which compiles those with shadows.
    bool m_withShadows = false;
};

}  // namespace engine
