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

/// A place in the atlas, in texels from the lower left.
struct AtlasCell {
    uint16_t x = 0, y = 0, width = 0, height = 0;

    engine::Rectangle Rectangle() const {
        return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(width),
                static_cast<float>(height)};
    }
};

/// Where a glyph's picture is, and how it lies to the pen: from there to its lower left corner, in pixels.
struct GlyphCell {
    AtlasCell cell;
    int left = 0, bottom = 0;
};

/// The one texture that holds all glyphs and theme shapes, each drawn for the very size at which it is shown.
/// So text is sharp at every scale, and a window that mixes text, buttons and cards takes one draw.
///
/// The texture grows as needed. When even the largest is full, all is thrown away and drawn anew as widgets
/// ask for it; Generation() tells them to.
class Atlas {
public:
    static Atlas& Shared();

    const GlyphCell& Glyph(FontFace& face, uint32_t glyph, const GlyphLook& look);
    /// The picture under `key`, drawn by `draw` when there is none yet: coverage 0 to 255, rows from the top.
    const AtlasCell& Picture(uint64_t key, int width, int height,
                             const std::function<void(std::span<uint8_t>)>& draw);

    using SharedCell = std::shared_ptr<const AtlasCell>;
    /// A picture in colour, row by row from the bottom. Its room is free again once nobody holds the cell.
    SharedCell Coloured(uint64_t key, int width, int height,
                        const std::function<void(std::span<Colour>)>& draw);

    /// The opacity is the coverage, and all is white but pictures in colour.
    const Asset<engine::Texture>& Texture() const { return m_texture; }
    /// Texels along each side.
    float Size() const { return static_cast<float>(m_size); }
    /// Coordinates of a fully opaque point.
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
    /// A row of pictures of about the same height.
    struct Shelf {
        int y, height, used;
    };

    Atlas();
    void Clear(int size);
    /// What is there keeps its place, in texels.
    void SetSize(int size);
    AtlasCell Place(int width, int height);
    bool FindRoom(int width, int height, AtlasCell& cell);
    void Write(const AtlasCell& cell, std::span<const uint8_t> coverage);
    void Grow();

    Asset<engine::Texture> m_texture;
    int m_size = 0, m_top = 0;
    uint32_t m_generation = 1;
    std::vector<Shelf> m_shelves;
    std::unordered_map<GlyphKey, GlyphCell, GlyphHash> m_glyphs;
    std::unordered_map<uint64_t, AtlasCell> m_pictures;
    std::unordered_map<uint64_t, std::weak_ptr<const AtlasCell>> m_coloured;
    /// Where pictures in colour were.
    std::vector<AtlasCell> m_free;
    std::vector<Colour> m_pixels;
};

}  // namespace engine::ui
