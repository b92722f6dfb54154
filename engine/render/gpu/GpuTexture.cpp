#include "engine/render/gpu/GpuTexture.h"

#include <algorithm>
#include <utility>

#include "engine/base/Log.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuState.h"

namespace engine {

/// Frees the OpenGL objects, except for a texture that other code has passed to Texture::SetNative().
GpuTexture::~GpuTexture() {
    if (owned) DiscardGpuObject(GpuObject::Texture, name);
    DiscardGpuObject(GpuObject::Texture, spareName);
    for (const uint32_t each : {framebuffer, colourFramebuffer, plainFramebuffer})
        DiscardGpuObject(GpuObject::Framebuffer, each);
    DiscardGpuObject(GpuObject::Renderbuffer, colourSamples);
    DiscardGpuObject(GpuObject::Renderbuffer, depthSamples);
}

const GlFormat& ToGlFormat(TextureFormat format) {
    // In the order of TextureFormat: internal format, layout, type and bytes per pixel.
    static constexpr GlFormat Formats[] = {
        {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE, 4},
        {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT, 8},
        {GL_R16F, GL_RED, GL_HALF_FLOAT, 2},
        {GL_R11F_G11F_B10F, GL_RGB, GL_UNSIGNED_INT_10F_11F_11F_REV, 4},
        {GL_RGBA32F, GL_RGBA, GL_FLOAT, 16},
        {GL_DEPTH_COMPONENT32F, GL_DEPTH_COMPONENT, GL_FLOAT, 4},
        {GL_RGBA32UI, GL_RGBA_INTEGER, GL_UNSIGNED_INT, 16},
    };
    return Formats[static_cast<size_t>(format)];
}

namespace {

/// Creates the OpenGL texture, without pixels.
void CreateGlTexture(GpuTexture& gpu, uint32_t target, int width, int height, TextureFormat format, int mips,
                     int layers = 1) {
    gpu.target = target;
    gl.GenTextures(1, &gpu.name);
    gpuState.BindForUpdate(target, gpu.name);
    if (target == GL_TEXTURE_2D_ARRAY)
        gl.TexStorage3D(target, mips, ToGlFormat(format).stored, width, height, layers);
    else
        gl.TexStorage2D(target, mips, ToGlFormat(format).stored, width, height);
}

/// Uploads the smaller mip levels. `mipPixels` has their pixels with four bytes each, from the largest level
/// to the smallest.
void UploadMipLevels(const Texture& texture, const std::vector<std::byte>& mipPixels) {
    const std::byte* pixels = mipPixels.data();
    for (int mip = 1; mip < texture.MipCount(); ++mip) {
        const int width = std::max(texture.Width() >> mip, 1), height = std::max(texture.Height() >> mip, 1);
        gl.TexSubImage2D(GL_TEXTURE_2D, mip, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
        pixels += static_cast<size_t>(width) * static_cast<size_t>(height) * 4;
    }
}

/// Uploads the changed pixels. `mipPixels`: the pixels of the smaller mip levels; if empty, the driver
/// calculates these levels.
void Upload(const Texture& texture, const std::vector<std::byte>& mipPixels, GpuTexture& gpu) {
    // Only the graphics card has the pixels of some textures, such as cube textures.
    if (texture.Bytes().empty()) return;
    const GlFormat& format = ToGlFormat(texture.Format());
    gpuState.BindForUpdate(gpu.target, gpu.name);

    // An empty list of changes means that all pixels have changed.
    if (gpu.changes.empty()) gpu.changes.push_back({0, 0, texture.Width(), texture.Height()});
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    // The rows of a region are as far apart in memory as those of the whole texture.
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, texture.Width());
    for (const GpuTexture::Region& region : gpu.changes) {
        const size_t firstPixel = static_cast<size_t>(region.y) * static_cast<size_t>(texture.Width()) +
                                  static_cast<size_t>(region.x);
        const std::byte* pixels = texture.Bytes().data() + firstPixel * static_cast<size_t>(format.bytes);
        gl.TexSubImage2D(GL_TEXTURE_2D, /*mip=*/0, region.x, region.y, region.width, region.height,
                         format.layout, format.type, pixels);
    }
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    gpu.changes.clear();

    if (!mipPixels.empty())
        UploadMipLevels(texture, mipPixels);
    else if (texture.MipCount() > 1)
        gl.GenerateMipmap(GL_TEXTURE_2D);
}

/// Replaces the OpenGL texture before its pixels change. Otherwise, a software renderer would first have to
/// finish everything that is being drawn with the old pixels.
///
/// If all pixels change, as with each frame of a film, creates a new OpenGL texture each time. If only some
/// pixels change, as with new letters of a font, two OpenGL textures take turns.
void ReplaceBusyGlTexture(const Texture& texture, GpuTexture& gpu) {
    // Without pixels from an earlier upload, nothing can be waiting for the texture.
    const bool hasPixels = gpu.version != 0;
    if (!hasPixels || !Limits().waitsForTextures || gpu.target != GL_TEXTURE_2D) return;

    std::vector<GpuTexture::Region> newChanges = gpu.changes;
    const bool hasChangedCompletely = newChanges.empty();  // see GpuTexture::changes
    if (hasChangedCompletely) {
        DiscardGpuObject(GpuObject::Texture, gpu.name);
        DiscardGpuObject(GpuObject::Texture, gpu.spareName);
        gpu.name = gpu.spareName = 0;
    } else {
        std::swap(gpu.name, gpu.spareName);
    }

    if (gpu.name == 0) {
        CreateGlTexture(gpu, gpu.target, texture.Width(), texture.Height(), texture.Format(),
                        texture.MipCount());
        // Make Upload() fill the new texture with all pixels.
        gpu.changes.clear();
    } else {
        // This texture also needs the changes that it has missed.
        gpu.changes.insert(gpu.changes.end(), gpu.missedChanges.begin(), gpu.missedChanges.end());
    }
    // The texture that was in use so far doesn't get the new changes now.
    gpu.missedChanges = std::move(newChanges);
    // Make SetSampling() set the filter and the wrap mode of this texture.
    gpu.filter = gpu.wrap = -1;
}

/// Sets the filter and the wrap mode of the OpenGL texture, unless it has them already.
void SetSampling(const Texture& texture, GpuTexture& gpu) {
    const int filter = static_cast<int>(texture.filter), wrap = static_cast<int>(texture.wrap);
    if (gpu.filter == filter && gpu.wrap == wrap) return;
    gpu.filter = filter;
    gpu.wrap = wrap;
    gpuState.BindForUpdate(gpu.target, gpu.name);

    // OpenGL ES can't filter depths, 32-bit floats and integers.
    const bool canBeFiltered = texture.Format() != TextureFormat::Depth &&
                               texture.Format() != TextureFormat::RgbaFloat &&
                               texture.Format() != TextureFormat::Numbers;
    const bool isSmooth = texture.filter == TextureFilter::Bilinear && canBeFiltered;
    const bool hasMips = texture.MipCount() > 1;
    GLint minFilter = isSmooth ? GL_LINEAR : GL_NEAREST;
    if (hasMips) minFilter = isSmooth ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_NEAREST;
    gl.TexParameteri(gpu.target, GL_TEXTURE_MIN_FILTER, minFilter);
    gl.TexParameteri(gpu.target, GL_TEXTURE_MAG_FILTER, isSmooth ? GL_LINEAR : GL_NEAREST);
    // Keep textures sharp when they're seen at a flat angle, such as paving towards the horizon.
    if (isSmooth && hasMips && Limits().anisotropy > 1)
        gl.TexParameterf(gpu.target, GL_TEXTURE_MAX_ANISOTROPY_EXT, Limits().anisotropy);

    const GLint edge = texture.wrap == TextureWrap::Repeat ? GL_REPEAT : GL_CLAMP_TO_EDGE;
    gl.TexParameteri(gpu.target, GL_TEXTURE_WRAP_S, edge);
    gl.TexParameteri(gpu.target, GL_TEXTURE_WRAP_T, edge);
}

const Texture* MakeBlackTexture() {
    auto* texture = new Texture(1, 1);
    texture->SetPixel(0, 0, Colour::Black());
    return texture;
}

const GpuTexture& BlackTexture() {
    static const Texture* const black = MakeBlackTexture();
    return GpuTexture::Prepare(black);
}

/// Creates a buffer with several samples per pixel, into which a render texture is drawn first.
uint32_t MakeRenderbuffer(uint32_t storedFormat, const TextureDescription& description, int samples) {
    uint32_t buffer = 0;
    gl.GenRenderbuffers(1, &buffer);
    gl.BindRenderbuffer(GL_RENDERBUFFER, buffer);
    gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, samples, storedFormat, description.width,
                                      description.height);
    return buffer;
}

/// What a framebuffer draws into: textures, the first layers of texture arrays, or renderbuffers. 0 for none.
struct Attachments {
    enum class Kind { Textures, Layers, Renderbuffers };

    uint32_t colour = 0, depth = 0;
    Kind kind = Kind::Textures;
};

/// Creates a framebuffer that draws into these textures or renderbuffers. If the driver can't do that, logs
/// an error and returns the framebuffer all the same.
uint32_t MakeFramebuffer(const Attachments& attached) {
    uint32_t framebuffer = 0;
    gl.GenFramebuffers(1, &framebuffer);
    // Nothing is drawn here, so the size of the viewport doesn't matter.
    gpuState.BindFramebuffer(framebuffer, /*width=*/1, /*height=*/1);

    const auto attach = [&](GLenum attachment, uint32_t name) {
        if (name == 0) return;
        if (attached.kind == Attachments::Kind::Renderbuffers)
            gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, name);
        else if (attached.kind == Attachments::Kind::Layers)
            gl.FramebufferTextureLayer(GL_FRAMEBUFFER, attachment, name, /*mip=*/0, /*layer=*/0);
        else
            gl.FramebufferTexture2D(GL_FRAMEBUFFER, attachment, GL_TEXTURE_2D, name, /*mip=*/0);
    };
    attach(GL_COLOR_ATTACHMENT0, attached.colour);
    attach(GL_DEPTH_ATTACHMENT, attached.depth);

    const bool hasOnlyDepth = attached.colour == 0;
    if (hasOnlyDepth) {
        const GLenum none = GL_NONE;
        gl.DrawBuffers(1, &none);
        gl.ReadBuffer(GL_NONE);
    }

    const GLenum status = gl.CheckFramebufferStatus(GL_FRAMEBUFFER);
    if (status != GL_FRAMEBUFFER_COMPLETE)
        LogError("Can't render into a texture: its framebuffer has the status {0}", status);
    return framebuffer;
}

}  // namespace

const GpuTexture& GpuTexture::Prepare(const Texture* texture) {
    if (!texture) return BlackTexture();

    if (const RenderTexture* renderTexture = texture->AsTarget()) {
        GpuTexture& gpu = PrepareTarget(*renderTexture);
        ResolveSamples(gpu, renderTexture->Description());
        SetSampling(*texture, gpu);
        return gpu;
    }

    if (!texture->m_gpu) {
        auto created = std::make_unique<GpuTexture>();
        const bool isCube = dynamic_cast<const CubeTexture*>(texture) != nullptr;
        CreateGlTexture(*created, isCube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, texture->Width(),
                        texture->Height(), texture->Format(), texture->MipCount());
        texture->m_gpu = std::move(created);
    }

    GpuTexture& gpu = *texture->m_gpu;
    const bool hasNewPixels = gpu.version != texture->m_version;
    if (hasNewPixels) {
        ReplaceBusyGlTexture(*texture, gpu);
        // `m_mipPixels` has the mip levels of the texture's first pixels. Drop it if the pixels have changed:
        // Upload() then makes the driver calculate the levels.
        std::vector<std::byte> mipPixels = std::exchange(texture->m_mipPixels, {});
        const bool areFirstPixels = texture->m_version == 1;
        if (!areFirstPixels) mipPixels.clear();
        Upload(*texture, mipPixels, gpu);
    }
    gpu.version = texture->m_version;
    SetSampling(*texture, gpu);
    return gpu;
}

GpuTexture& GpuTexture::PrepareTarget(const RenderTexture& target) {
    if (target.m_gpu) return *target.m_gpu;
    const TextureDescription& description = target.Description();
    auto created = std::make_unique<GpuTexture>();
    GpuTexture& gpu = *created;
    const bool hasLayers = description.layers > 1;
    CreateGlTexture(gpu, hasLayers ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D, description.width,
                    description.height, description.format, description.mips, description.layers);

    // Create the framebuffer for reading.
    const bool isDepthTexture = description.format == TextureFormat::Depth;
    const uint32_t colour = isDepthTexture ? 0 : gpu.name;
    uint32_t depth = isDepthTexture ? gpu.name : 0;
    if (description.depthBits > 0 && !isDepthTexture) depth = Prepare(target.m_depthBuffer.Get()).name;
    const auto kind = hasLayers ? Attachments::Kind::Layers : Attachments::Kind::Textures;
    gpu.plainFramebuffer = MakeFramebuffer({.colour = colour, .depth = depth, .kind = kind});

    // Create those for drawing: `framebuffer` with depth, and `colourFramebuffer` for passes that read the
    // depth. Without multisampling, they draw into the texture itself. Textures that compute shaders write
    // (`randomWrite`) need that.
    const int samples = description.randomWrite ? 1 : std::min(description.samples, Limits().samples);
    if (samples > 1) {
        constexpr auto Renderbuffers = Attachments::Kind::Renderbuffers;
        gpu.colourSamples = MakeRenderbuffer(ToGlFormat(description.format).stored, description, samples);
        if (depth) gpu.depthSamples = MakeRenderbuffer(GL_DEPTH_COMPONENT32F, description, samples);
        gpu.framebuffer =
            MakeFramebuffer({.colour = gpu.colourSamples, .depth = gpu.depthSamples, .kind = Renderbuffers});
        gpu.colourFramebuffer = MakeFramebuffer({.colour = gpu.colourSamples, .kind = Renderbuffers});
    } else if (depth && colour) {
        gpu.framebuffer = gpu.plainFramebuffer;
        gpu.colourFramebuffer = MakeFramebuffer({.colour = colour, .kind = kind});
    } else {
        gpu.framebuffer = gpu.colourFramebuffer = gpu.plainFramebuffer;
    }
    target.m_gpu = std::move(created);
    return gpu;
}

void ResolveSamples(GpuTexture& texture, const TextureDescription& description) {
    const bool hasSamples = texture.colourSamples != 0;
    if (texture.unresolved && hasSamples) {
        const uint32_t framebufferBefore = gpuState.Framebuffer();
        gl.BindFramebuffer(GL_READ_FRAMEBUFFER, texture.framebuffer);
        gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, texture.plainFramebuffer);
        const GLbitfield depth = texture.depthSamples ? GL_DEPTH_BUFFER_BIT : 0;
        gl.BlitFramebuffer(0, 0, description.width, description.height, 0, 0, description.width,
                           description.height, GL_COLOR_BUFFER_BIT | depth, GL_NEAREST);
        // The calls above bypass `gpuState`, so bind the framebuffer again that it believes to be bound.
        gl.BindFramebuffer(GL_FRAMEBUFFER, framebufferBefore);
    }
    texture.unresolved = false;

    if (texture.staleMips && description.automaticMips && description.mips > 1) {
        gpuState.BindForUpdate(texture.target, texture.name);
        gl.GenerateMipmap(texture.target);
    }
    texture.staleMips = false;
}

void CopyLayer(const TextureLayer& from, const TextureLayer& to, int width, int height) {
    constexpr GLint X = 0, Y = 0;
    constexpr GLsizei LayerCount = 1;
    gl.CopyImageSubData(from.name, from.target, from.mip, X, Y, from.layer, to.name, to.target, to.mip, X, Y,
                        to.layer, width, height, LayerCount);
}

}  // namespace engine
