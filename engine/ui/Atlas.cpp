#include "engine/ui/Atlas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/base/Log.h"
#include "engine/render/Texture.h"

namespace engine::ui {

namespace {

constexpr int FirstSize = 2048, LargestSize = 4096;
/// Side length of the white square in the lower left corner; see Atlas::WhiteTexel().
constexpr int WhiteSide = 4;
/// Texels between two images, so that texture filtering doesn't mix them. One texel isn't enough: text on
/// World canvases is drawn with an extra texel around each glyph.
constexpr int Gap = 2;

}  // namespace

Atlas& Atlas::Shared() {
    static Atlas& atlas = *new Atlas;
    return atlas;
}

Atlas::Atlas() { Clear(FirstSize); }

void Atlas::Clear(int size) {
    m_texture = nullptr;
    SetSize(size);
    for (int y = 0; y < WhiteSide; ++y) {
        for (int x = 0; x < WhiteSide; ++x) m_texture->SetPixel(x, y, Colour::White());
    }

    m_shelves.clear();
    m_glyphs.clear();
    m_pictures.clear();
    m_coloured.clear();
    m_free.clear();
    m_top = WhiteSide + Gap;
}

void Atlas::SetSize(int size) {
    // Transparent white: with transparent black, texture filtering would give shapes a dark rim.
    constexpr uint32_t Clear = 0x00FFFFFF;
    const auto newSide = static_cast<size_t>(size);
    std::vector<std::byte> bytes(newSide * newSide * sizeof Clear);
    auto* pixels = reinterpret_cast<uint32_t*>(bytes.data());
    std::fill_n(pixels, newSide * newSide, Clear);

    // Copy the existing images row by row.
    const size_t oldSide = m_texture ? static_cast<size_t>(m_size) : 0;
    const size_t oldRowBytes = oldSide * sizeof Clear;
    for (size_t y = 0; y < oldSide; ++y)
        std::memcpy(pixels + y * newSide, m_texture->Bytes().data() + y * oldRowBytes, oldRowBytes);

    m_texture = Asset<engine::Texture>::Make(size, size, std::move(bytes));
    m_texture->name = "Canvas atlas";
    m_texture->wrap = TextureWrap::Clamp;
    m_size = size;
}

void Atlas::Grow() {
    if (m_size < LargestSize) {
        SetSize(m_size * 2);
        return;
    }
    LogWarning("The texture atlas of the UI is full, so it is cleared and filled again");
    // The new generation tells the widgets that they must draw their images again.
    ++m_generation;
    Clear(LargestSize);
}

bool Atlas::FindRoom(int width, int height, AtlasCell& cell) {
    for (Shelf& shelf : m_shelves) {
        // A shelf is a row of images. On one that is much higher than the image, space would be wasted.
        const bool isTooLow = height > shelf.height;
        const bool isMuchTooHigh = height * 4 < shelf.height * 3;
        const bool isFull = shelf.used + width > m_size;
        if (isTooLow || isMuchTooHigh || isFull) continue;

        cell = {.x = static_cast<uint16_t>(shelf.used),
                .y = static_cast<uint16_t>(shelf.y),
                .width = static_cast<uint16_t>(width),
                .height = static_cast<uint16_t>(height)};
        shelf.used += width + Gap;
        return true;
    }

    // Add a new shelf with the height of this image, and put the image there.
    const bool isAtlasFull = m_top + height > m_size || Gap + width > m_size;
    if (isAtlasFull) return false;
    m_shelves.push_back({.y = m_top, .height = height, .used = Gap});
    m_top += height + Gap;
    return FindRoom(width, height, cell);
}

AtlasCell Atlas::Allocate(int width, int height) {
    AtlasCell cell;
    const bool isEmpty = width <= 0 || height <= 0;
    const bool isTooLarge = width > LargestSize / 2 || height > LargestSize / 2;
    if (isEmpty || isTooLarge) return cell;

    // Reuse a free cell if one has exactly this size.
    const auto reused = std::find_if(m_free.begin(), m_free.end(), [&](const AtlasCell& free) {
        return free.width == width && free.height == height;
    });
    if (reused != m_free.end()) {
        cell = *reused;
        *reused = m_free.back();
        m_free.pop_back();
        return cell;
    }

    while (!FindRoom(width, height, cell)) Grow();
    return cell;
}

void Atlas::Write(const AtlasCell& cell, std::span<const uint8_t> coverage) {
    if (cell.width == 0) return;
    m_pixels.resize(static_cast<size_t>(cell.width) * cell.height);
    // The rows of the coverage go from top to bottom, those of the texture from bottom to top.
    for (int y = 0; y < cell.height; ++y) {
        const uint8_t* row = coverage.data() + static_cast<ptrdiff_t>(cell.height - 1 - y) * cell.width;
        for (int x = 0; x < cell.width; ++x) {
            m_pixels[static_cast<size_t>(y) * cell.width + x] = {1, 1, 1, static_cast<float>(row[x]) / 255};
        }
    }
    m_texture->SetPixels(cell.x, cell.y, cell.width, cell.height, m_pixels);
}

const GlyphCell& Atlas::Glyph(FontFace& face, uint32_t glyph, const GlyphLook& look) {
    // Lengths take 16 bits of the key, in sixteenths of a pixel.
    const auto lengthBits = [](float pixels) {
        return static_cast<uint64_t>(std::lround(pixels * 16)) & 0xFFFF;
    };
    const GlyphKey key{.glyph = static_cast<uint64_t>(face.Id()) << 32 | glyph,
                       .look = lengthBits(look.pixels) | lengthBits(look.outline) << 16 |
                               static_cast<uint64_t>(look.phase) << 32 |
                               static_cast<uint64_t>(look.slanted) << 40};
    const auto found = m_glyphs.find(key);
    if (found != m_glyphs.end()) return found->second;

    const GlyphPicture picture = face.Draw(glyph, look);
    const AtlasCell cell = Allocate(picture.width, picture.height);
    Write(cell, picture.coverage);
    GlyphCell& result = m_glyphs[key];
    result = {.cell = cell, .left = picture.left, .bottom = picture.top - picture.height};
    return result;
}

const AtlasCell& Atlas::Picture(uint64_t key, int width, int height,
                                const std::function<void(std::span<uint8_t>)>& draw) {
    const auto found = m_pictures.find(key);
    if (found != m_pictures.end()) return found->second;

    const AtlasCell cell = Allocate(width, height);
    if (cell.width > 0) {
        std::vector<uint8_t> coverage(static_cast<size_t>(width) * height);
        draw(coverage);
        Write(cell, coverage);
    }
    AtlasCell& result = m_pictures[key];
    result = cell;
    return result;
}

Atlas::SharedCell Atlas::ColourPicture(uint64_t key, int width, int height,
                                       const std::function<void(std::span<Colour>)>& draw) {
    SharedCell known = m_coloured[key].lock();
    if (known) return known;

    const AtlasCell cell = Allocate(width, height);
    m_pixels.resize(static_cast<size_t>(cell.width) * cell.height);
    if (cell.width > 0) {
        draw(m_pixels);
        m_texture->SetPixels(cell.x, cell.y, cell.width, cell.height, m_pixels);
    }

    const auto onLastPointerGone = [this, key, generation = m_generation](const AtlasCell* pointer) {
        const std::unique_ptr<const AtlasCell> unused(pointer);  // deletes the cell
        // If the atlas was cleared meanwhile, other images may be there.
        if (generation == m_generation) Release(key, *unused);
    };
    const SharedCell shared(new AtlasCell(cell), onLastPointerGone);
    m_coloured[key] = shared;
    return shared;
}

void Atlas::Release(uint64_t key, const AtlasCell& cell) {
    if (cell.width > 0) m_free.push_back(cell);
    // Erase the key only if no newer image uses it.
    const auto found = m_coloured.find(key);
    const bool isUnused = found != m_coloured.end() && found->second.expired();
    if (isUnused) m_coloured.erase(found);
}

}  // namespace engine::ui
