#include "engine/ui/Atlas.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/base/Log.h"
#include "engine/render/Texture.h"

namespace engine::ui {

namespace {

constexpr int FirstSize = 2048, LargestSize = 4096;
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
    const auto side = static_cast<size_t>(size), before = m_texture ? static_cast<size_t>(m_size) : 0;
    std::vector<std::byte> bytes(side * side * sizeof Clear);
    auto* pixels = reinterpret_cast<uint32_t*>(bytes.data());
    std::fill_n(pixels, side * side, Clear);
    for (size_t y = 0; y < before; ++y) {
        const size_t length = before * sizeof Clear;
        std::memcpy(pixels + y * side, m_texture->Bytes().data() + y * length, length);
    }
    m_texture = Asset<engine::Texture>::Make(size, size, std::move(bytes));
    m_texture->name = "Canvas atlas";
    m_texture->wrap = TextureWrap::Clamp;
    m_size = size;
}

void Atlas::Grow() {
    if (m_size < LargestSize) return SetSize(m_size * 2);
    LogWarning("The texture atlas of the UI is full, so it is cleared and filled again");
    ++m_generation;
    Clear(LargestSize);
}

bool Atlas::FindRoom(int width, int height, AtlasCell& cell) {
    for (Shelf& shelf : m_shelves) {
        // A shelf is a row of images. Skip shelves that are too low or full, and those that are much too
        // high: they would waste space.
        if (height > shelf.height || height * 4 < shelf.height * 3 || shelf.used + width > m_size) continue;
        cell = {static_cast<uint16_t>(shelf.used), static_cast<uint16_t>(shelf.y),
                static_cast<uint16_t>(width), static_cast<uint16_t>(height)};
        shelf.used += width + Gap;
        return true;
    }
    if (m_top + height > m_size || Gap + width > m_size) return false;
    m_shelves.push_back({m_top, height, Gap});
    m_top += height + Gap;
    return FindRoom(width, height, cell);
}

AtlasCell Atlas::Allocate(int width, int height) {
    AtlasCell cell;
    if (width <= 0 || height <= 0 || width > LargestSize / 2 || height > LargestSize / 2) return cell;
    const auto free = std::find_if(m_free.begin(), m_free.end(), [&](const AtlasCell& left) {
        return left.width == width && left.height == height;
    });
    if (free != m_free.end()) {
        cell = *free;
        *free = m_free.back();
        m_free.pop_back();
        return cell;
    }
    while (!FindRoom(width, height, cell)) Grow();
    return cell;
}

void Atlas::Write(const AtlasCell& cell, std::span<const uint8_t> coverage) {
    if (cell.width == 0) return;
    m_pixels.resize(static_cast<size_t>(cell.width) * cell.height);
    for (int y = 0; y < cell.height; ++y) {
        const uint8_t* row = coverage.data() + static_cast<ptrdiff_t>(cell.height - 1 - y) * cell.width;
        for (int x = 0; x < cell.width; ++x) {
            m_pixels[static_cast<size_t>(y) * cell.width + x] = {1, 1, 1, static_cast<float>(row[x]) / 255};
        }
    }
    m_texture->SetPixels(cell.x, cell.y, cell.width, cell.height, m_pixels);
}

const GlyphCell& Atlas::Glyph(FontFace& face, uint32_t glyph, const GlyphLook& look) {
    const auto part = [](float value) { return static_cast<uint64_t>(std::lround(value * 16)) & 0xFFFF; };
    const GlyphKey key{static_cast<uint64_t>(face.Id()) << 32 | glyph,
                       part(look.pixels) | part(look.outline) << 16 |
                           static_cast<uint64_t>(look.phase) << 32 |
                           static_cast<uint64_t>(look.slanted) << 40};
    if (const auto found = m_glyphs.find(key); found != m_glyphs.end()) return found->second;
    const GlyphPicture picture = face.Draw(glyph, look);
    const AtlasCell cell = Allocate(picture.width, picture.height);
    Write(cell, picture.coverage);
    return m_glyphs[key] = {cell, picture.left, picture.top - picture.height};
}

const AtlasCell& Atlas::Picture(uint64_t key, int width, int height,
                                const std::function<void(std::span<uint8_t>)>& draw) {
    if (const auto found = m_pictures.find(key); found != m_pictures.end()) return found->second;
    const AtlasCell cell = Allocate(width, height);
    if (cell.width > 0) {
        std::vector<uint8_t> coverage(static_cast<size_t>(width) * height);
        draw(coverage);
        Write(cell, coverage);
    }
    return m_pictures[key] = cell;
}

Atlas::SharedCell Atlas::ColourPicture(uint64_t key, int width, int height,
                                       const std::function<void(std::span<Colour>)>& draw) {
    if (SharedCell known = m_coloured[key].lock()) return known;
    const AtlasCell cell = Allocate(width, height);
    m_pixels.resize(static_cast<size_t>(cell.width) * cell.height);
    if (cell.width > 0) {
        draw(m_pixels);
        m_texture->SetPixels(cell.x, cell.y, cell.width, cell.height, m_pixels);
    }
    const auto giveBack = [this, key, generation = m_generation](const AtlasCell* last) {
        const std::unique_ptr<const AtlasCell> left(last);
        if (generation != m_generation) return;
        if (left->width > 0) m_free.push_back(*left);
        // Erase the key only if no newer image uses it.
        const auto known = m_coloured.find(key);
        if (known != m_coloured.end() && known->second.expired()) m_coloured.erase(known);
    };
    const SharedCell shared(new AtlasCell(cell), giveBack);
    m_coloured[key] = shared;
    return shared;
}

}  // namespace engine::ui
