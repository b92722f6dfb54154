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

/// Numbers are four whole ones of 32 bits; they are for shaders alone.
enum class TextureFormat : uint8_t { Rgba8, RgbaHalf, RHalf, R11G11B10, RgbaFloat, Depth, Numbers };
enum class TextureFilter : uint8_t { Point, Bilinear };
enum class TextureWrap : uint8_t { Clamp, Repeat };

/// A picture that shaders read. Row 0 is the bottom row, and v = 1 the top edge.
///
/// Keeps its pixels beside the graphics card's copy until they are dropped. Changes count from the next
/// drawing on; there is no separate upload. Works without a graphics card.
class Texture {
public:
    /// Black and clear at first.
    Texture(int width, int height, TextureFormat format = TextureFormat::Rgba8, bool mips = false);
    /// Of these pixels, four bytes each, row 0 first. Throws an InvalidArgumentError for a wrong size.
    Texture(int width, int height, std::vector<std::byte> pixels, bool mips = false);
    virtual ~Texture();
    Texture(const Texture&) = delete;
    Texture& operator=(const Texture&) = delete;

    /// A PNG or JPEG picture. Throws an InvalidArgumentError that says what is wrong with the bytes.
    static Asset<Texture> Decode(std::string_view bytes, std::string name = {}, bool mips = true);
    /// Wraps a texture that somebody else made on the graphics card and keeps.
    static Asset<Texture> FromNative(uint32_t native, int width, int height);

    std::string name;
    TextureFilter filter = TextureFilter::Bilinear;
    TextureWrap wrap = TextureWrap::Repeat;

    int Width() const { return m_width; }
    int Height() const { return m_height; }
    TextureFormat Format() const { return m_format; }
    int MipCount() const { return m_mips; }

    // --- Pixels. Positions outside the picture write nothing and read clear black.

    void SetPixel(int x, int y, Colour colour);
    Colour GetPixel(int x, int y) const;
    /// Filtered between the four nearest pixels; u and v from 0 to 1.
    Colour GetPixelBilinear(float u, float v) const;
    /// Row by row from the bottom. Throws an InvalidArgumentError unless there is one for each pixel.
    void SetPixels(int x, int y, int width, int height, std::span<const Colour> colours);
    /// All pixels as the format stores them, row 0 first. Throws an InvalidArgumentError for a wrong size.
    void SetBytes(std::span<const std::byte> bytes);
    /// The same without copying: `bytes` gets those that were there.
    void SwapBytes(std::vector<std::byte>& bytes);
    std::span<const std::byte> Bytes() const { return m_bytes; }
    /// Copies a rectangle of the active render target to (x, y) of this picture.
    void ReadPixels(Rectangle source, int x = 0, int y = 0);
    /// After this the pixels live on the graphics card only.
    void DropPixels();
    std::string EncodePng() const;

    /// Points a wrapped texture at another one.
    void SetNative(uint32_t native, int width, int height);
    /// The graphics card's name for it, which is made and brought up to date; 0 without a graphics card.
    uint32_t Native() const;

    /// Whether the graphics card draws into the format and blends there. Tests may overrule it.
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
    std::vector<std::byte> m_bytes;
    /// All smaller pictures of the pixels it was made of, until the graphics card has them.
    mutable std::vector<std::byte> m_smaller;
    mutable std::unique_ptr<GpuTexture> m_gpu;
};

/// What a render texture is made of. Passes copy their camera's and change fields.
struct TextureDescription {
    int width = 0, height = 0;
    TextureFormat format = TextureFormat::Rgba8;
    /// 0 or 32.
    int depthBits = 0;
    int samples = 1;
    int mips = 1;
    /// Several pictures behind each other, for shaders that ask for an array. Each is drawn on its own.
    int layers = 1;
    /// Fills the smaller pictures after each drawing.
    bool automaticMips = false;
    /// Written by compute shaders at any place.
    bool randomWrite = false;

    bool operator==(const TextureDescription&) const = default;
};

/// A texture that cameras and passes draw into.
///
/// Exists on the graphics card from Create(), or the first use, to Release(). With samples it smooths edges;
/// reading it then mixes them first, by itself.
class RenderTexture final : public Texture {
public:
    explicit RenderTexture(const TextureDescription& description, std::string name = {});
    RenderTexture(int width, int height, int depthBits = 32, TextureFormat format = TextureFormat::Rgba8)
        : RenderTexture({.width = width, .height = height, .format = format, .depthBits = depthBits}) {}

    const TextureDescription& Description() const { return m_description; }
    /// At another size or format; what was drawn is gone.
    void Resize(const TextureDescription& description);
    void Create();
    void Release();
    bool Created() const { return m_gpu != nullptr; }
    /// The depth as a texture of its own; none without depth.
    Asset<Texture> Depth() const;

    /// From a pool by exact description, cleared; back with ReleaseTemporary.
    static Asset<RenderTexture> GetTemporary(const TextureDescription& description);
    static void ReleaseTemporary(const Asset<RenderTexture>& texture);

    /// What was drawn there, as a picture of its own.
    static Asset<Texture> Read(const Asset<RenderTexture>& target);

    /// Where full-screen draws and ReadPixels go when nothing else is named; none is the screen.
    static const Asset<RenderTexture>& Active();
    static void SetActive(Asset<RenderTexture> target);

private:
    friend class GpuTexture;
    const RenderTexture* AsTarget() const override { return this; }

    TextureDescription m_description;
    Asset<Texture> m_depth;
};

/// Six square pictures around a point, in the order +x, -x, +y, -y, +z, -z.
class CubeTexture final : public Texture {
public:
    explicit CubeTexture(int size, std::string name = {});

    /// A face's pixels from the graphics card, row 0 first.
    Asset<Texture> ReadFace(int face) const;
};

/// Draws the source over the whole target (none is the screen), as it is or through a pass of the material,
/// which gets the source as its main texture.
void DrawTexture(const Asset<Texture>& source, const Asset<RenderTexture>& target);
void DrawTexture(const Asset<Texture>& source, const Asset<RenderTexture>& target, class Material& material,
                 int pass = 0);

}  // namespace engine
