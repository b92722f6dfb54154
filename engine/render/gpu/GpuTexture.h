#pragma once

#include <cstdint>
#include <vector>

#include "engine/render/Texture.h"

namespace engine {

/// A texture on the graphics card, and the framebuffers that draw into it.
class GpuTexture {
public:
    GpuTexture() = default;
    ~GpuTexture();
    GpuTexture(const GpuTexture&) = delete;

    /// The texture, made and brought up to date, ready to be read by shaders. Never none: what is missing
    /// reads black.
    static const GpuTexture& Use(const Texture* texture);
    /// Has colour (and depth) to draw into; made on demand.
    static GpuTexture& UseTarget(const RenderTexture& target);

    uint32_t name = 0;
    /// GL_TEXTURE_2D or GL_TEXTURE_CUBE_MAP.
    uint32_t target = 0;
    bool owned = true;
    uint32_t version = 0;
    /// What has changed since then; nothing stands for all of it.
    struct Region {
        int x, y, width, height;
    };
    std::vector<Region> changes;
    /// Takes turns with the one above, and lacks what that one was given last.
    uint32_t other = 0;
    std::vector<Region> missed;
    /// The sampling that the texture was last given.
    int filter = -1, wrap = -1;

    // --- Of render textures. With samples, drawing goes to the renderbuffers, and reading mixes them first.
    /// With depth; colour alone, for full-screen draws that read the depth; without samples, for reading.
    uint32_t framebuffer = 0, colourFramebuffer = 0, plainFramebuffer = 0;
    uint32_t colourSamples = 0, depthSamples = 0;
    bool unmixed = false, staleMips = false;
};

/// Mixes the samples of what was drawn, so that the texture can be read.
void MixSamples(GpuTexture& texture, const TextureDescription& description);

/// What OpenGL calls a format.
struct GlFormat {
    uint32_t stored, layout, type;
    int bytes;
};
const GlFormat& FormatOf(TextureFormat format);

}  // namespace engine
