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

/// Removes all images, and starts again with an empty texture of this size.
void Atlas::Clear(int size) {
    m_texture = nullptr;  // so that SetSize() copies no images
    SetSize(size);
    // Canvases use a texel of this square to draw plain colours; see WhiteTexel().
    for (int y = 0; y < WhiteSide; ++y) {
        for (int x = 0; x < WhiteSide; ++x) m_texture->SetPixel(x, y, Colour::White());
    }

    m_shelves.clear();
    m_glyphs.clear();
    m_pictures.clear();
    m_colourPictures.clear();
    m_freeCells.clear();
    m_nextShelfY = WhiteSide + Gap;
}

/// Replaces the texture by one of this size. Existing images stay at the same texels.
void Atlas::SetSize(int size) {
    // Transparent white: with transparent black, texture filtering would give shapes a dark rim.
    constexpr uint32_t TransparentWhite = 0x00FFFFFF;
    const auto newSide = static_cast<size_t>(size);
    std::vector<std::byte> bytes(newSide * newSide * sizeof TransparentWhite);
    auto* pixels = reinterpret_cast<uint32_t*>(bytes.data());
    std::fill_n(pixels, newSide * newSide, TransparentWhite);

    // Copy the existing images row by row.
    const size_t oldSide = m_texture ? static_cast<size_t>(m_size) : 0;
    const size_t oldRowBytes = oldSide * sizeof TransparentWhite;
    for (size_t y = 0; y < oldSide; ++y)
        std::memcpy(pixels + y * newSide, m_texture->Bytes().data() + y * oldRowBytes, oldRowBytes);

    m_texture = Asset<engine::Texture>::Make(size, size, std::move(bytes));
    m_texture->name = "Canvas atlas";
    m_texture->wrap = TextureWrap::Clamp;
    m_size = size;
}

/// Makes room: enlarges the texture, or clears it if it has the largest size already.
void Atlas::GrowOrClear() {
    if (m_size < LargestSize) {
        SetSize(m_size * 2);
        return;
    }
    LogWarning("The texture atlas of the UI is full, so it is cleared and filled again");
    // The new generation tells the widgets that they must draw their images again.
    ++m_generation;
    Clear(LargestSize);
}

/// Sets `cell` to an unused cell on one of the shelves. Returns false if the atlas has no room for it.
bool Atlas::FindRoom(int width, int height, AtlasCell& cell) {
    for (Shelf& shelf : m_shelves) {
        // A shelf is a row of images. Don't waste space by putting a low image on a high shelf.
        const bool isTooLow = height > shelf.height;
        const bool isMuchTooHigh = height * 4 < shelf.height * 3;
        const bool isFull = shelf.usedWidth + width > m_size;
        if (isTooLow || isMuchTooHigh || isFull) continue;

        cell = {.x = static_cast<uint16_t>(shelf.usedWidth),
                .y = static_cast<uint16_t>(shelf.y),
                .width = static_cast<uint16_t>(width),
                .height = static_cast<uint16_t>(height)};
        shelf.usedWidth += width + Gap;
        return true;
    }

    // Add a new shelf with the height of this image, and put the image there.
    const bool isAtlasFull = m_nextShelfY + height > m_size || Gap + width > m_size;
    if (isAtlasFull) return false;
    m_shelves.push_back({.y = m_nextShelfY, .height = height, .usedWidth = Gap});
    m_nextShelfY += height + Gap;
    return FindRoom(width, height, cell);
}

/// Returns an unused cell of this size. If there is no room, calls GrowOrClear(), which may remove all
/// images. Returns an empty cell if the size is 0, or too large for the atlas.
AtlasCell Atlas::Allocate(int width, int height) {
    AtlasCell cell;
    const bool isEmpty = width <= 0 || height <= 0;
    const bool isTooLarge = width > LargestSize / 2 || height > LargestSize / 2;
    if (isEmpty || isTooLarge) return cell;

    // Reuse a free cell if one has exactly this size.
    const auto reused = std::find_if(m_freeCells.begin(), m_freeCells.end(), [&](const AtlasCell& free) {
        return free.width == width && free.height == height;
    });
    if (reused != m_freeCells.end()) {
        cell = *reused;
        *reused = m_freeCells.back();
        m_freeCells.pop_back();
        return cell;
    }

    // This ends, because an empty atlas of the largest size has room for any image up to half its side.
    while (!FindRoom(width, height, cell)) GrowOrClear();
    return cell;
}

/// Copies the image of a glyph or shape to its cell. `coverage` has a value from 0 to 255 for each pixel, in
/// rows from top to bottom.
void Atlas::WriteCoverage(const AtlasCell& cell, std::span<const uint8_t> coverage) {
    if (cell.width == 0) return;  // the image is empty, such as that of a space, or too large
    m_pixelsToUpload.resize(static_cast<size_t>(cell.width) * cell.height);
    // The rows of the coverage go from top to bottom, those of the texture from bottom to top.
    for (int y = 0; y < cell.height; ++y) {
        const uint8_t* row = coverage.data() + static_cast<ptrdiff_t>(cell.height - 1 - y) * cell.width;
        for (int x = 0; x < cell.width; ++x) {
            const float opacity = static_cast<float>(row[x]) / 255;
            m_pixelsToUpload[static_cast<size_t>(y) * cell.width + x] = {1, 1, 1, opacity};
        }
    }
    m_texture->SetPixels(cell.x, cell.y, cell.width, cell.height, m_pixelsToUpload);
}

const GlyphCell& Atlas::Glyph(FontFace& face, uint32_t glyph, const GlyphLook& look) {
    // Pack the look into 64 bits. Each length takes 16 of them, in sixteenths of a pixel.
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
    WriteCoverage(cell, picture.coverage);
    GlyphCell& result = m_glyphs[key];
    result = {.cell = cell, .left = picture.left, .bottom = picture.top - picture.height};
    return result;
}

const AtlasCell& Atlas::Picture(uint64_t key, int width, int height,
                                const std::function<void(std::span<uint8_t>)>& draw) {
    const auto found = m_pictures.find(key);
    if (found != m_pictures.end()) return found->second;

    const AtlasCell cell = Allocate(width, height);
    const bool fitsAtlas = cell.width > 0;
    if (fitsAtlas) {
        std::vector<uint8_t> coverage(static_cast<size_t>(width) * height);
        draw(coverage);
        WriteCoverage(cell, coverage);
    }
    AtlasCell& result = m_pictures[key];
    result = cell;
    return result;
}

Atlas::SharedCell Atlas::ColourPicture(uint64_t key, int width, int height,
                                       const std::function<void(std::span<Colour>)>& draw) {
    SharedCell known = m_colourPictures[key].lock();
    if (known) return known;

    const AtlasCell cell = Allocate(width, height);
    m_pixelsToUpload.resize(static_cast<size_t>(cell.width) * cell.height);
    const bool fitsAtlas = cell.width > 0;
    if (fitsAtlas) {
        draw(m_pixelsToUpload);
        m_texture->SetPixels(cell.x, cell.y, cell.width, cell.height, m_pixelsToUpload);
    }

    const auto onLastPointerGone = [this, key, generation = m_generation](const AtlasCell* pointer) {
        const std::unique_ptr<const AtlasCell> cellToDelete(pointer);
        // If the atlas was cleared meanwhile, other images may be there.
        if (generation == m_generation) Release(key, *cellToDelete);
    };
    const SharedCell shared(new AtlasCell(cell), onLastPointerGone);
    m_colourPictures[key] = shared;
    return shared;
}

/// Makes the cell available to the next image of the same size. Called when the last user of its image is
/// gone.
void Atlas::Release(uint64_t key, const AtlasCell& cell) {
    if (cell.width > 0) m_freeCells.push_back(cell);
    // Keep the key if an image with the same key was drawn again meanwhile.
    const auto found = m_colourPictures.find(key);
    const bool isUnused = found != m_colourPictures.end() && found->second.expired();
    if (isUnused) m_colourPictures.erase(found);
}

}  // namespace engine::ui
