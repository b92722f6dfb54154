#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Vector.h"
#include "engine/ui/text/FontFace.h"

namespace engine {
class Texture;
}

namespace engine::ui {

/// A rectangle of the atlas, in texels from the lower left corner.
struct AtlasCell {
    uint16_t x = 0, y = 0, width = 0, height = 0;

    engine::Rectangle Rectangle() const {
        return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(width),
                static_cast<float>(height)};
    }
};

/// A glyph in the atlas. `left` and `bottom`: offset from the pen position to the lower left corner of the
/// glyph's image, in pixels.
struct GlyphCell {
    AtlasCell cell;
    int left = 0, bottom = 0;
};

/// The texture that all canvases share. It holds glyphs, theme shapes and portraits, each rasterised at the
/// size at which it's shown. So text is sharp at every scale, and a window that mixes text, buttons and cards
/// takes a single draw call.
///
/// The texture grows as needed. When the largest size is full, everything is removed and Generation()
/// increases: widgets must then ask for their images again.
class Atlas {
public:
    static Atlas& Shared();

    /// Returns a glyph's image. If the atlas doesn't have it yet, rasterises it first.
    const GlyphCell& Glyph(FontFace& face, uint32_t glyph, const GlyphLook& look);
    /// Returns the cell of the image with this key. If the atlas doesn't have the image yet, calls `draw` to
    /// fill in its coverage: from 0 to 255, rows from top to bottom.
    const AtlasCell& Picture(uint64_t key, int width, int height,
                             const std::function<void(std::span<uint8_t>)>& draw);

    using SharedCell = std::shared_ptr<const AtlasCell>;
    /// Like Picture(), but for images in colour; `draw` fills the rows from bottom to top. The image's space
    /// is reused once all copies of the returned pointer are gone.
    SharedCell ColourPicture(uint64_t key, int width, int height,
                             const std::function<void(std::span<Colour>)>& draw);

    /// Returns the atlas texture. Alpha is the coverage. All texels are white, except those of images in
    /// colour.
    const Asset<engine::Texture>& Texture() const { return m_texture; }
    /// Returns the width of the texture in texels, which is also its height.
    float Size() const { return static_cast<float>(m_size); }
    /// Returns the texture coordinates of an opaque white point, from 0 to 1.
    Vector2 WhiteTexel() const { return {2 / Size(), 2 / Size()}; }
    uint32_t Generation() const { return m_generation; }

private:
    struct GlyphKey {
        uint64_t glyph, look;
        bool operator==(const GlyphKey&) const = default;
    };
    struct GlyphHash {
        size_t operator()(const GlyphKey& key) const {
            return std::hash<uint64_t>()(key.glyph * 0x9E3779B97F4A7C15ull ^ key.look);
        }
    };
    /// A row of images of about the same height.
    struct Shelf {
        /// `usedWidth`: width of the part that is taken, from the left.
        int y, height, usedWidth;
    };

    Atlas();
    void Clear(int size);
    void SetSize(int size);
    AtlasCell Allocate(int width, int height);
    bool FindRoom(int width, int height, AtlasCell& cell);
    void WriteCoverage(const AtlasCell& cell, std::span<const uint8_t> coverage);
    void GrowOrClear();
    void Release(uint64_t key, const AtlasCell& cell);

    Asset<engine::Texture> m_texture;
    /// `m_size`: width and height of the texture. `m_nextShelfY`: lower edge of the next shelf.
    int m_size = 0, m_nextShelfY = 0;
    uint32_t m_generation = 1;
    std::vector<Shelf> m_shelves;
    std::unordered_map<GlyphKey, GlyphCell, GlyphHash> m_glyphs;
    /// The images that were drawn by Picture().
    std::unordered_map<uint64_t, AtlasCell> m_pictures;
    std::unordered_map<uint64_t, std::weak_ptr<const AtlasCell>> m_colourPictures;
    /// Free cells that images in colour have left behind. The next image of the same size gets one of them.
    std::vector<AtlasCell> m_freeCells;
    /// The pixels of the image that is being copied to the texture. Kept to reuse its memory.
    std::vector<Colour> m_pixelsToUpload;
};

}  // namespace engine::ui
