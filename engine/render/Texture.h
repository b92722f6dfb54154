#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Vector.h"

namespace engine {

class GpuTexture;
class RenderTexture;

/// `Numbers` has four 32-bit integers per pixel, which only shaders can read and write.
enum class TextureFormat : uint8_t { Rgba8, RgbaHalf, RHalf, R11G11B10, RgbaFloat, Depth, Numbers };
enum class TextureFilter : uint8_t { Point, Bilinear };
enum class TextureWrap : uint8_t { Clamp, Repeat };

/// An image that shaders read. Row 0 is the bottom row, and v = 1 is the top edge.
///
/// Keeps its pixels in memory, in addition to the copy on the graphics card, until DropPixels() is called.
/// Changes are uploaded automatically before the texture is next used for drawing. Works without a
/// graphics card.
class Texture {
public:
    /// Creates a texture whose pixels are all transparent black.
    Texture(int width, int height, TextureFormat format = TextureFormat::Rgba8, bool mips = false);
    /// Creates a texture from pixels with four bytes each, row 0 first. Throws an InvalidArgumentError if the
    /// number of bytes is wrong.
    Texture(int width, int height, std::vector<std::byte> pixels, bool mips = false);
    virtual ~Texture();
    Texture(const Texture&) = delete;
    Texture& operator=(const Texture&) = delete;

    /// Decodes a PNG or JPEG file. Throws an InvalidArgumentError that says what is wrong with it.
    static Asset<Texture> Decode(std::string_view bytes, std::string name = {}, bool mips = true);
    /// Wraps an existing texture of the graphics card. Its creator still owns it and has to delete it.
    static Asset<Texture> FromNative(uint32_t native, int width, int height);

    std::string name;
    TextureFilter filter = TextureFilter::Bilinear;
    TextureWrap wrap = TextureWrap::Repeat;

    int Width() const { return m_width; }
    int Height() const { return m_height; }
    TextureFormat Format() const { return m_format; }
    int MipCount() const { return m_mips; }

    // --- Pixels. Outside the texture, or if only the graphics card has the pixels, writing does nothing and
    // reading returns transparent black.

    void SetPixel(int x, int y, Colour colour);
    Colour GetPixel(int x, int y) const;
    /// Interpolates between the four nearest pixels; u and v go from 0 to 1.
    Colour GetPixelBilinear(float u, float v) const;
    /// Sets a rectangle, row by row from the bottom. Throws an InvalidArgumentError unless there is one
    /// colour per pixel.
    void SetPixels(int x, int y, int width, int height, std::span<const Colour> colours);
    /// Sets all pixels from bytes in the texture's format, row 0 first. Throws an InvalidArgumentError if the
    /// number of bytes is wrong.
    void SetBytes(std::span<const std::byte> bytes);
    /// Exchanges the texture's pixels with those in `bytes`, without copying them.
    void SwapBytes(std::vector<std::byte>& bytes);
    std::span<const std::byte> Bytes() const { return m_bytes; }
    /// Copies a rectangle of the active render target to (x, y) in this texture.
    void ReadPixels(Rectangle source, int x = 0, int y = 0);
    /// Frees the pixels in memory, so that only the graphics card has them. After that, they can be neither
    /// read nor changed here, unless SetBytes() sets all of them. Does nothing without a graphics card.
    void DropPixels();
    std::string EncodePng() const;

    /// Makes a texture from FromNative() wrap another texture of the graphics card.
    void SetNative(uint32_t native, int width, int height);
    /// Returns the OpenGL name of the texture. First creates or updates the texture on the graphics card, if
    /// necessary. Returns 0 without a graphics card.
    uint32_t Native() const;

    /// Returns true if the graphics card can draw and blend into textures of this format. Tests can change
    /// the result with OverruleCanDrawInto().
    static bool CanDrawInto(TextureFormat format);
    static void OverruleCanDrawInto(TextureFormat format, bool can);

protected:
    friend class GpuTexture;
    struct WithoutPixels {};
    Texture(WithoutPixels, int width, int height, TextureFormat format, int mips);
    static Asset<Texture> MakeWithoutPixels(int width, int height, TextureFormat format, int mips);
    void CheckSize(size_t bytes) const;
    static void FreeNative(const Texture& texture);
    virtual const RenderTexture* AsTarget() const { return nullptr; }

    int m_width, m_height, m_mips = 1;
    TextureFormat m_format;
    uint32_t m_version = 1;
    /// The pixels, row 0 first. Empty if only the graphics card has them.
    std::vector<std::byte> m_bytes;
    /// Mip levels of the original pixels, until they have been uploaded to the graphics card.
    mutable std::vector<std::byte> m_mipPixels;
    mutable std::unique_ptr<GpuTexture> m_gpu;
};

/// Size, format and features of a render texture. Passes copy the description of their camera's target and
/// change some fields.
struct TextureDescription {
    int width = 0, height = 0;
    TextureFormat format = TextureFormat::Rgba8;
    /// 32 for a texture with a depth buffer, 0 for one without.
    int depthBits = 0;
    int samples = 1;
    int mips = 1;
    /// Number of layers. More than 1 makes a texture array, whose layers are drawn separately.
    int layers = 1;
    /// Recalculates the smaller mip levels whenever something was drawn into the texture.
    bool automaticMips = false;
    /// Lets compute shaders write into the texture.
    bool randomWrite = false;

    bool operator==(const TextureDescription&) const = default;
};

/// A texture that cameras and passes draw into.
///
/// Exists on the graphics card from Create(), or its first use, until Release(). With several samples per
/// pixel, edges are smooth. The samples are merged automatically when the texture is read.
class RenderTexture final : public Texture {
public:
    explicit RenderTexture(const TextureDescription& description, std::string name = {});
    RenderTexture(int width, int height, int depthBits = 32, TextureFormat format = TextureFormat::Rgba8)
        : RenderTexture({.width = width, .height = height, .format = format, .depthBits = depthBits}) {}

    const TextureDescription& Description() const { return m_description; }
    /// Changes size or format. The content is lost.
    void Resize(const TextureDescription& description);
    void Create();
    void Release();
    bool Created() const { return m_gpu != nullptr; }
    /// Returns the depth buffer as a texture, or null if there is none.
    Asset<Texture> Depth() const;

    /// Returns a texture with exactly this description from a pool, cleared unless its format is `Numbers`.
    /// Hand it back with ReleaseTemporary().
    static Asset<RenderTexture> GetTemporary(const TextureDescription& description);
    static void ReleaseTemporary(const Asset<RenderTexture>& texture);

    /// Copies the content of the target into a new texture.
    static Asset<Texture> Read(const Asset<RenderTexture>& target);

    /// Returns the target that ReadPixels() reads, and that command buffers draw into until they set another
    /// one. Null means the screen.
    static const Asset<RenderTexture>& Active();
    static void SetActive(Asset<RenderTexture> target);

private:
    friend class GpuTexture;
    const RenderTexture* AsTarget() const override { return this; }

    TextureDescription m_description;
    Asset<Texture> m_depthBuffer;
};

/// Six square images of the surroundings of a point, in the order +x, -x, +y, -y, +z, -z.
class CubeTexture final : public Texture {
public:
    explicit CubeTexture(int size, std::string name = {});

    /// Copies a face from the graphics card into a new texture. `face`: its index in the order above, from 0
    /// to 5.
    Asset<Texture> ReadFace(int face) const;
};

/// Draws the source over the whole target, or over the screen if `target` is null. The second version draws
/// it with a pass of the given material, which gets the source as its main texture.
void DrawTexture(const Asset<Texture>& source, const Asset<RenderTexture>& target);
void DrawTexture(const Asset<Texture>& source, const Asset<RenderTexture>& target, class Material& material,
                 int pass = 0);

}  // namespace engine
