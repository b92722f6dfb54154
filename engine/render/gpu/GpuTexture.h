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

    /// Returns the texture on the graphics card, brought up to date and ready to be read by shaders. Returns
    /// a black one for null.
    static const GpuTexture& Prepare(const Texture* texture);
    /// Returns the render texture on the graphics card, ready to be drawn into. Creates it at the first call.
    static GpuTexture& PrepareTarget(const RenderTexture& target);

    uint32_t name = 0;
    /// GL_TEXTURE_2D, GL_TEXTURE_2D_ARRAY or GL_TEXTURE_CUBE_MAP.
    uint32_t target = 0;
    /// False if other code deletes the OpenGL texture `name`.
    bool owned = true;
    /// The version of the texture's pixels that was last uploaded; 0 for none.
    uint32_t version = 0;
    /// A rectangle whose pixels have changed since `version` was uploaded. If the texture has a newer
    /// version, but `changes` is empty, all pixels have changed.
    struct Region {
        int x, y, width, height;
    };
    std::vector<Region> changes;
    /// `spareName`: a second OpenGL texture that takes turns with `name`, so that the pixels of one can
    /// change while the other is still being drawn. `missedChanges`: the changes that it doesn't have yet.
    uint32_t spareName = 0;
    std::vector<Region> missedChanges;
    /// The filter and wrap mode that the OpenGL texture has; -1 if none were set yet.
    int filter = -1, wrap = -1;

    // --- Render textures. With multisampling, they're drawn into renderbuffers and resolved before reading.
    /// `framebuffer`: with depth. `colourFramebuffer`: without depth, for full-screen passes that read the
    /// depth. `plainFramebuffer`: without multisampling, for reading.
    uint32_t framebuffer = 0, colourFramebuffer = 0, plainFramebuffer = 0;
    /// The renderbuffers for multisampling; 0 without it.
    uint32_t colourSamples = 0, depthSamples = 0;
    /// True if something was drawn since ResolveSamples() last resolved the samples and updated the mipmaps.
    bool unresolved = false, staleMips = false;
};

/// Resolves the samples of a render texture and updates its mipmaps, so that it can be read. Does nothing if
/// nothing was drawn since the last call.
void ResolveSamples(GpuTexture& texture, const TextureDescription& description);

/// A layer of an OpenGL texture. For cube textures, `layer` is the number of the face.
struct TextureLayer {
    uint32_t name, target;
    int mip = 0, layer = 0;
};
/// Copies the pixels of a layer to one of another texture, without any conversion.
void CopyLayer(const TextureLayer& from, const TextureLayer& to, int width, int height);

/// OpenGL's constants for a TextureFormat. `stored`: the internal format. `layout`, `type`: format and type
/// of the pixels that are uploaded. `bytes`: size of a pixel.
struct GlFormat {
    uint32_t stored, layout, type;
    int bytes;
};
const GlFormat& ToGlFormat(TextureFormat format);

}  // namespace engine
