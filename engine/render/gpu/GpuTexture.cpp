#include "engine/render/gpu/GpuTexture.h"

#include <algorithm>
#include <utility>

#include "engine/base/Log.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuState.h"

namespace engine {

GpuTexture::~GpuTexture() {
    if (owned) DiscardGpuObject(GpuObject::Texture, name);
    DiscardGpuObject(GpuObject::Texture, other);
    for (const uint32_t each : {framebuffer, colourFramebuffer, plainFramebuffer})
        DiscardGpuObject(GpuObject::Framebuffer, each);
    DiscardGpuObject(GpuObject::Renderbuffer, colourSamples);
    DiscardGpuObject(GpuObject::Renderbuffer, depthSamples);
}

const GlFormat& ToGlFormat(TextureFormat format) {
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

void MakeStorage(GpuTexture& gpu, uint32_t target, int width, int height, TextureFormat format, int mips,
                 int layers = 1) {
    gpu.target = target;
    gl.GenTextures(1, &gpu.name);
    gpuState.BindForUpdate(target, gpu.name);
    if (target == GL_TEXTURE_2D_ARRAY)
        gl.TexStorage3D(target, mips, ToGlFormat(format).stored, width, height, layers);
    else
        gl.TexStorage2D(target, mips, ToGlFormat(format).stored, width, height);
}

/// Uploads the smaller mip levels. `pictures` has their pixels, from the largest level to the smallest.
void UploadMipLevels(const Texture& texture, const std::vector<std::byte>& pictures) {
    const std::byte* pixels = pictures.data();
    for (int mip = 1; mip < texture.MipCount(); ++mip) {
        const int width = std::max(texture.Width() >> mip, 1), height = std::max(texture.Height() >> mip, 1);
        gl.TexSubImage2D(GL_TEXTURE_2D, mip, 0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
        pixels += static_cast<size_t>(width) * static_cast<size_t>(height) * 4;
    }
}

void Upload(const Texture& texture, const std::vector<std::byte>& smaller, GpuTexture& gpu) {
    if (texture.Bytes().empty()) return;
    const GlFormat& format = ToGlFormat(texture.Format());
    gpuState.BindForUpdate(gpu.target, gpu.name);
    gl.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    if (gpu.changes.empty()) gpu.changes.push_back({0, 0, texture.Width(), texture.Height()});
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, texture.Width());
    for (const GpuTexture::Region& part : gpu.changes) {
        const size_t first =
            static_cast<size_t>(part.y) * static_cast<size_t>(texture.Width()) + static_cast<size_t>(part.x);
        gl.TexSubImage2D(GL_TEXTURE_2D, 0, part.x, part.y, part.width, part.height, format.layout,
                         format.type, texture.Bytes().data() + first * static_cast<size_t>(format.bytes));
    }
    gl.PixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    gpu.changes.clear();
    if (!smaller.empty())
        UploadMipLevels(texture, smaller);
    else if (texture.MipCount() > 1)
        gl.GenerateMipmap(GL_TEXTURE_2D);
}

/// Replaces the OpenGL texture before its pixels change. Otherwise, a software renderer would first have to
/// finish everything that is being drawn with the old pixels.
///
/// If all pixels change, as with each frame of a film, creates a new OpenGL texture each time. If only some
/// pixels change, as with new letters of a font, two OpenGL textures take turns.
void ReplaceStorage(const Texture& texture, GpuTexture& gpu) {
    const bool filled = gpu.version != 0;
    if (!filled || !Limits().waitsForTextures || gpu.target != GL_TEXTURE_2D) return;
    std::vector<GpuTexture::Region> changes = gpu.changes;
    if (changes.empty())
        DiscardGpuObject(GpuObject::Texture, std::exchange(gpu.name, 0));
    else
        std::swap(gpu.name, gpu.other);
    if (gpu.name != 0) {
        gpu.changes.insert(gpu.changes.end(), gpu.missed.begin(), gpu.missed.end());
    } else {
        MakeStorage(gpu, gpu.target, texture.Width(), texture.Height(), texture.Format(), texture.MipCount());
        gpu.changes.clear();
    }
    if (changes.empty()) DiscardGpuObject(GpuObject::Texture, std::exchange(gpu.other, 0));
    gpu.missed = std::move(changes);
    gpu.filter = gpu.wrap = -1;
}

void SetSampling(const Texture& texture, GpuTexture& gpu) {
    const int filter = static_cast<int>(texture.filter), wrap = static_cast<int>(texture.wrap);
    if (gpu.filter == filter && gpu.wrap == wrap) return;
    gpu.filter = filter;
    gpu.wrap = wrap;
    gpuState.BindForUpdate(gpu.target, gpu.name);
    const bool smooth =
        texture.filter == TextureFilter::Bilinear && texture.Format() != TextureFormat::Depth &&
        texture.Format() != TextureFormat::RgbaFloat && texture.Format() != TextureFormat::Numbers;
    const bool mips = texture.MipCount() > 1;
    const GLint smaller = smooth ? (mips ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR)
                                 : (mips ? GL_NEAREST_MIPMAP_NEAREST : GL_NEAREST);
    gl.TexParameteri(gpu.target, GL_TEXTURE_MIN_FILTER, smaller);
    gl.TexParameteri(gpu.target, GL_TEXTURE_MAG_FILTER, smooth ? GL_LINEAR : GL_NEAREST);
    // Keep textures sharp when they're seen at a flat angle, such as paving towards the horizon.
    if (smooth && mips && Limits().anisotropy > 1)
        gl.TexParameterf(gpu.target, GL_TEXTURE_MAX_ANISOTROPY_EXT, Limits().anisotropy);
    const GLint edge = texture.wrap == TextureWrap::Repeat ? GL_REPEAT : GL_CLAMP_TO_EDGE;
    gl.TexParameteri(gpu.target, GL_TEXTURE_WRAP_S, edge);
    gl.TexParameteri(gpu.target, GL_TEXTURE_WRAP_T, edge);
}

const GpuTexture& BlackTexture() {
    static const Texture& black = *[] {
        auto* texture = new Texture(1, 1);
        texture->SetPixel(0, 0, Colour::Black());
        return texture;
    }();
    return GpuTexture::Prepare(&black);
}

uint32_t MakeRenderbuffer(uint32_t stored, const TextureDescription& description, int samples) {
    uint32_t buffer = 0;
    gl.GenRenderbuffers(1, &buffer);
    gl.BindRenderbuffer(GL_RENDERBUFFER, buffer);
    gl.RenderbufferStorageMultisample(GL_RENDERBUFFER, samples, stored, description.width,
                                      description.height);
    return buffer;
}

struct Attachments {
    uint32_t colour = 0, depth = 0;
    bool buffers = false, layers = false;
};

uint32_t MakeFramebuffer(const Attachments& attached) {
    uint32_t framebuffer = 0;
    gl.GenFramebuffers(1, &framebuffer);
    gpuState.BindFramebuffer(framebuffer, 1, 1);
    const auto attach = [&](GLenum place, uint32_t name) {
        if (name == 0) return;
        if (attached.buffers)
            gl.FramebufferRenderbuffer(GL_FRAMEBUFFER, place, GL_RENDERBUFFER, name);
        else if (attached.layers)
            gl.FramebufferTextureLayer(GL_FRAMEBUFFER, place, name, 0, 0);
        else
            gl.FramebufferTexture2D(GL_FRAMEBUFFER, place, GL_TEXTURE_2D, name, 0);
    };
    attach(GL_COLOR_ATTACHMENT0, attached.colour);
    attach(GL_DEPTH_ATTACHMENT, attached.depth);
    if (attached.colour == 0) {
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
    if (const RenderTexture* drawn = texture->AsTarget()) {
        GpuTexture& gpu = PrepareTarget(*drawn);
        ResolveSamples(gpu, drawn->Description());
        SetSampling(*texture, gpu);
        return gpu;
    }
    if (!texture->m_gpu) {
        auto made = std::make_unique<GpuTexture>();
        const bool cube = dynamic_cast<const CubeTexture*>(texture) != nullptr;
        MakeStorage(*made, cube ? GL_TEXTURE_CUBE_MAP : GL_TEXTURE_2D, texture->Width(), texture->Height(),
                    texture->Format(), texture->MipCount());
        texture->m_gpu = std::move(made);
    }
    GpuTexture& gpu = *texture->m_gpu;
    if (gpu.version != texture->m_version) {
        ReplaceStorage(*texture, gpu);
        std::vector<std::byte> smaller = std::exchange(texture->m_mipPixels, {});
        // `smaller` has the mip levels of the texture's first pixels. Drop it if the pixels have changed.
        if (texture->m_version != 1) smaller.clear();
        Upload(*texture, smaller, gpu);
    }
    gpu.version = texture->m_version;
    SetSampling(*texture, gpu);
    return gpu;
}

GpuTexture& GpuTexture::PrepareTarget(const RenderTexture& target) {
    if (target.m_gpu) return *target.m_gpu;
    const TextureDescription& description = target.Description();
    auto made = std::make_unique<GpuTexture>();
    GpuTexture& gpu = *made;
    const bool layers = description.layers > 1;
    MakeStorage(gpu, layers ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D, description.width, description.height,
                description.format, description.mips, description.layers);
    const bool depthOnly = description.format == TextureFormat::Depth;
    const uint32_t colour = depthOnly ? 0 : gpu.name;
    uint32_t depth = depthOnly ? gpu.name : 0;
    if (description.depthBits > 0 && !depthOnly) depth = Prepare(target.m_depth.Get()).name;
    const int samples = description.randomWrite ? 1 : std::min(description.samples, Limits().samples);
    gpu.plainFramebuffer = MakeFramebuffer({colour, depth, false, layers});
    if (samples > 1) {
        gpu.colourSamples = MakeRenderbuffer(ToGlFormat(description.format).stored, description, samples);
        if (depth) gpu.depthSamples = MakeRenderbuffer(GL_DEPTH_COMPONENT32F, description, samples);
        gpu.framebuffer = MakeFramebuffer({gpu.colourSamples, gpu.depthSamples, true});
        gpu.colourFramebuffer = MakeFramebuffer({gpu.colourSamples, 0, true});
    } else if (depth && colour) {
        gpu.framebuffer = gpu.plainFramebuffer;
        gpu.colourFramebuffer = MakeFramebuffer({colour, 0, false, layers});
    } else {
        gpu.framebuffer = gpu.colourFramebuffer = gpu.plainFramebuffer;
    }
    target.m_gpu = std::move(made);
    return gpu;
}

void ResolveSamples(GpuTexture& texture, const TextureDescription& description) {
    if (texture.unresolved && texture.colourSamples != 0) {
        const uint32_t before = gpuState.Framebuffer();
        gl.BindFramebuffer(GL_READ_FRAMEBUFFER, texture.framebuffer);
        gl.BindFramebuffer(GL_DRAW_FRAMEBUFFER, texture.plainFramebuffer);
        const GLbitfield depth = texture.depthSamples ? GL_DEPTH_BUFFER_BIT : 0;
        gl.BlitFramebuffer(0, 0, description.width, description.height, 0, 0, description.width,
                           description.height, GL_COLOR_BUFFER_BIT | depth, GL_NEAREST);
        gl.BindFramebuffer(GL_FRAMEBUFFER, before);
    }
    texture.unresolved = false;
    if (texture.staleMips && description.automaticMips && description.mips > 1) {
        gpuState.BindForUpdate(texture.target, texture.name);
        gl.GenerateMipmap(texture.target);
    }
    texture.staleMips = false;
}

}  // namespace engine
