#include "engine/render/Texture.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/render/Pixels.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuState.h"
#include "engine/render/gpu/GpuTexture.h"
#include "engine/render/gpu/Screen.h"

namespace engine {

namespace {

int MipsOf(int width, int height) { return 1 + static_cast<int>(std::log2(std::max(width, height))); }

/// Increases `version` and records the changed region, so that only this part is uploaded. After too many
/// regions, the whole texture is uploaded. `gpu`: null if the texture isn't on the graphics card.
void MarkRegionChanged(GpuTexture* gpu, uint32_t& version, const GpuTexture::Region& region) {
    constexpr size_t MostRegions = 256;
    // If all pixels will be uploaded anyway, don't record regions: an empty list stands for all pixels.
    const bool hasChangedCompletely = gpu && gpu->version != version && gpu->changes.empty();
    ++version;
    if (!gpu || hasChangedCompletely) return;

    if (gpu->changes.size() < MostRegions)
        gpu->changes.push_back(region);
    else
        gpu->changes.clear();
}

/// Converts a coordinate in pixels, which may lie outside the texture, to a row or column. `size`: the number
/// of rows or columns.
int ToPixelIndex(float coordinate, int size, TextureWrap wrap) {
    const int pixel = static_cast<int>(coordinate);
    if (wrap == TextureWrap::Repeat) return ((pixel % size) + size) % size;
    return std::clamp(pixel, 0, size - 1);
}

/// The results that OverruleCanDrawInto() has set.
std::map<TextureFormat, bool>& FormatOverrides() {
    static std::map<TextureFormat, bool> formats;
    return formats;
}

}  // namespace

Texture::Texture(int width, int height, TextureFormat format, bool mips)
    : Texture(WithoutPixels(), width, height, format, mips ? MipsOf(width, height) : 1) {
    m_bytes.resize(PixelSize(format) * static_cast<size_t>(width) * static_cast<size_t>(height));
}

Texture::Texture(int width, int height, std::vector<std::byte> pixels, bool mips)
    : Texture(WithoutPixels(), width, height, TextureFormat::Rgba8, mips ? MipsOf(width, height) : 1) {
    CheckSize(pixels.size());
    m_bytes = std::move(pixels);
    // Calculate the mip levels now, on the thread that loads the texture. Otherwise, the driver would do it
    // on the main thread.
    if (mips) m_mipPixels = MakeMipLevels(width, height, m_bytes);
}

/// Creates a texture that has no pixels in memory yet.
Texture::Texture(WithoutPixels, int width, int height, TextureFormat format, int mips)
    : m_width(width), m_height(height), m_mips(mips), m_format(format) {
    if (width < 1 || height < 1 || width > 16384 || height > 16384)
        throw InvalidArgumentError(engine::Format(
            "A texture can't have {0} x {1} pixels: each side needs 1 to 16384", width, height));
}

Texture::~Texture() = default;

Asset<Texture> Texture::MakeWithoutPixels(int width, int height, TextureFormat format, int mips) {
    return Asset<Texture>(
        std::unique_ptr<Texture>(new Texture(WithoutPixels(), width, height, format, mips)));
}

Asset<Texture> Texture::Decode(std::string_view bytes, std::string name, bool mips) {
    DecodedPicture picture = DecodePicture(bytes);
    Asset<Texture> texture =
        Asset<Texture>::Make(picture.width, picture.height, std::move(picture.pixels), mips);
    texture->name = std::move(name);
    return texture;
}

Asset<Texture> Texture::FromNative(uint32_t native, int width, int height) {
    Asset<Texture> texture = MakeWithoutPixels(width, height, TextureFormat::Rgba8, /*mips=*/1);
    texture->SetNative(native, width, height);
    return texture;
}

void Texture::FreeNative(const Texture& texture) { texture.m_gpu = nullptr; }

void Texture::SetNative(uint32_t native, int width, int height) {
    auto wrapped = std::make_unique<GpuTexture>();
    wrapped->name = native;
    wrapped->target = GL_TEXTURE_2D;
    wrapped->owned = false;  // so that it isn't deleted with this texture
    m_width = width;
    m_height = height;
    m_bytes.clear();
    m_gpu = std::move(wrapped);
}

uint32_t Texture::Native() const {
    if (m_gpu && !m_gpu->owned) return m_gpu->name;
    return gl.BindTexture ? GpuTexture::Prepare(this).name : 0;
}

void Texture::SetPixel(int x, int y, Colour colour) {
    if (x < 0 || y < 0 || x >= m_width || y >= m_height || m_bytes.empty()) return;
    const size_t index = static_cast<size_t>(y) * static_cast<size_t>(m_width) + static_cast<size_t>(x);
    WritePixel(m_format, m_bytes.data() + index * PixelSize(m_format), colour);
    MarkRegionChanged(m_gpu.get(), m_version, {x, y, 1, 1});
}

Colour Texture::GetPixel(int x, int y) const {
    if (x < 0 || y < 0 || x >= m_width || y >= m_height || m_bytes.empty()) return Colour::Clear();
    const size_t index = static_cast<size_t>(y) * static_cast<size_t>(m_width) + static_cast<size_t>(x);
    return ReadPixel(m_format, m_bytes.data() + index * PixelSize(m_format));
}

Colour Texture::GetPixelBilinear(float u, float v) const {
    // The position relative to the centre of the first pixel.
    const float x = u * static_cast<float>(m_width) - 0.5f, y = v * static_cast<float>(m_height) - 0.5f;
    const float left = std::floor(x), low = std::floor(y);
    const auto pixelAt = [&](float column, float row) {
        return GetPixel(ToPixelIndex(column, m_width, wrap), ToPixelIndex(row, m_height, wrap));
    };
    const Colour lower = Lerp(pixelAt(left, low), pixelAt(left + 1, low), x - left);
    const Colour upper = Lerp(pixelAt(left, low + 1), pixelAt(left + 1, low + 1), x - left);
    return Lerp(lower, upper, y - low);
}

void Texture::SetPixels(int x, int y, int width, int height, std::span<const Colour> colours) {
    if (width < 0 || height < 0 || colours.size() != static_cast<size_t>(width) * static_cast<size_t>(height))
        throw InvalidArgumentError(
            engine::Format("Got {0} colours for {1} x {2} pixels", colours.size(), width, height));

    // Set only the part of the rectangle that lies inside the texture. `m_bytes` is empty if only the
    // graphics card has the pixels: they can't be changed then.
    const int left = std::max(x, 0), right = std::min(x + width, m_width);
    const int low = std::max(y, 0), top = std::min(y + height, m_height);
    if (left >= right || low >= top || m_bytes.empty()) return;
    const size_t size = PixelSize(m_format);
    for (int row = low; row < top; ++row) {
        const Colour* colour = colours.data() + static_cast<ptrdiff_t>(row - y) * width + (left - x);
        const size_t first =
            static_cast<size_t>(row) * static_cast<size_t>(m_width) + static_cast<size_t>(left);
        std::byte* pixel = m_bytes.data() + first * size;
        for (int column = left; column < right; ++column) {
            WritePixel(m_format, pixel, *colour);
            ++colour;
            pixel += size;
        }
    }
    MarkRegionChanged(m_gpu.get(), m_version, {left, low, right - left, top - low});
}

void Texture::CheckSize(size_t bytes) const {
    const size_t size = PixelSize(m_format) * static_cast<size_t>(m_width) * static_cast<size_t>(m_height);
    if (bytes != size)
        throw InvalidArgumentError(engine::Format("The texture needs {0} bytes, but got {1}", size, bytes));
}

void Texture::SetBytes(std::span<const std::byte> bytes) {
    CheckSize(bytes.size());
    m_bytes.assign(bytes.begin(), bytes.end());
    ++m_version;
    // Have all pixels uploaded again: an empty list of changes means that.
    if (m_gpu) m_gpu->changes.clear();
}

void Texture::SwapBytes(std::vector<std::byte>& bytes) {
    CheckSize(bytes.size());
    m_bytes.swap(bytes);
    ++m_version;
    // Have all pixels uploaded again: an empty list of changes means that.
    if (m_gpu) m_gpu->changes.clear();
}

void Texture::DropPixels() {
    // Upload the latest changes before the pixels are gone.
    if (gl.BindTexture) GpuTexture::Prepare(this);
    if (m_gpu) m_bytes = {};
}

void Texture::ReadPixels(Rectangle source, int x, int y) {
    const Asset<RenderTexture>& target = RenderTexture::Active() ? RenderTexture::Active() : Screen();
    if (!target || m_bytes.empty()) return;
    GpuTexture& gpu = GpuTexture::PrepareTarget(*target);
    ResolveSamples(gpu, target->Description());

    // Read only the part of `source` that lies inside the target. The other pixels of this texture stay
    // unchanged.
    const int left = std::max(0, static_cast<int>(source.x)), low = std::max(0, static_cast<int>(source.y));
    const int right = std::min(target->Width(), static_cast<int>(source.Right()));
    const int top = std::min(target->Height(), static_cast<int>(source.Top()));
    if (left >= right || low >= top) return;

    // Read all formats but Rgba8 as floats.
    const bool isRgba8 = target->Format() == TextureFormat::Rgba8;
    const TextureFormat format = isRgba8 ? TextureFormat::Rgba8 : TextureFormat::RgbaFloat;
    const auto width = static_cast<size_t>(right - left), height = static_cast<size_t>(top - low);
    std::vector<std::byte> pixels(width * height * PixelSize(format));
    const uint32_t previousFramebuffer = gpuState.Framebuffer();
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, gpu.plainFramebuffer);
    gl.PixelStorei(GL_PACK_ALIGNMENT, 1);
    gl.ReadPixels(left, low, right - left, top - low, GL_RGBA, isRgba8 ? GL_UNSIGNED_BYTE : GL_FLOAT,
                  pixels.data());
    gl.BindFramebuffer(GL_READ_FRAMEBUFFER, previousFramebuffer);

    // The position in this texture of the first pixel that was read.
    const int firstColumn = x + left - static_cast<int>(source.x);
    const int firstRow = y + low - static_cast<int>(source.y);
    for (size_t row = 0; row < height; ++row) {
        for (size_t column = 0; column < width; ++column) {
            const std::byte* pixel = pixels.data() + (row * width + column) * PixelSize(format);
            SetPixel(firstColumn + static_cast<int>(column), firstRow + static_cast<int>(row),
                     ReadPixel(format, pixel));
        }
    }
}

/// Returns the pixels as a PNG file. They're all transparent if only the graphics card has them.
std::string Texture::EncodePng() const {
    if (m_format == TextureFormat::Rgba8 && !m_bytes.empty())
        return EncodePngPicture(m_width, m_height, m_bytes.data());

    // Convert other formats to one byte per channel.
    Texture copy(m_width, m_height);
    for (int y = 0; y < m_height; ++y) {
        for (int x = 0; x < m_width; ++x) copy.SetPixel(x, y, GetPixel(x, y));
    }
    return EncodePngPicture(m_width, m_height, copy.m_bytes.data());
}

bool Texture::CanDrawInto(TextureFormat format) {
    const auto found = FormatOverrides().find(format);
    if (found != FormatOverrides().end()) return found->second;
    // OpenGL ES 3.2 guarantees drawing and blending for all other colour formats.
    return format != TextureFormat::RgbaFloat;
}

void Texture::OverruleCanDrawInto(TextureFormat format, bool can) { FormatOverrides()[format] = can; }

}  // namespace engine
