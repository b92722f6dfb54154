#include "content/generators/plaza/Lettering.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <hb-ft.h>

#include <cmath>
#include <stdexcept>

namespace content {

void Bitmap::Mix(int x, int y, Colour colour, float strength) {
    if (x < 0 || y < 0 || x >= width || y >= height) return;
    Colour& pixel = pixels[size_t(y) * width + x];
    pixel = Lerp(pixel, colour, strength);
}

void Bitmap::Fill(int left, int top, int wide, int high, Colour colour, float strength) {
    for (int y = top; y < top + high; ++y) {
        for (int x = left; x < left + wide; ++x) Mix(x, y, colour, strength);
    }
}

struct Typeface::Font {
    FT_Library library = nullptr;
    FT_Face face = nullptr;
    hb_font_t* shaper = nullptr;

    ~Font() {
        hb_font_destroy(shaper);
        FT_Done_Face(face);
        FT_Done_FreeType(library);
    }

    /// Calls `onGlyph` with the index and the horizontal position of each glyph. Returns the position at
    /// which the text ends. All lengths are in pixels.
    template <typename OnGlyph>
    float ShapeText(const std::string& text, float size, float apart, OnGlyph&& onGlyph) const {
        // The libraries measure in 1/64 points. With 72 dots per inch, a point is a pixel.
        FT_Set_Char_Size(face, /*char_width=*/0, std::lround(size * 64), 72, 72);
        hb_ft_font_changed(shaper);

        hb_buffer_t* line = hb_buffer_create();
        hb_buffer_add_utf8(line, text.c_str(), /*text_length=*/-1, /*item_offset=*/0, /*item_length=*/-1);
        hb_buffer_guess_segment_properties(line);
        hb_shape(shaper, line, /*features=*/nullptr, 0);

        unsigned count = 0;
        const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(line, &count);
        const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(line, nullptr);
        float pen = 0;
        for (unsigned i = 0; i < count; ++i) {
            onGlyph(glyphs[i].codepoint, pen + places[i].x_offset / 64.0f);
            const bool isLast = i + 1 == count;
            pen += places[i].x_advance / 64.0f + (isLast ? 0 : apart);
        }
        hb_buffer_destroy(line);
        return pen;
    }
};

Typeface::Typeface(const std::string& file, const std::string& face) : m_font(std::make_unique<Font>()) {
    const std::string path = "/usr/share/fonts/" + file;
    FT_Init_FreeType(&m_font->library);

    // A file can contain several faces. FT_New_Face() fails after the last one.
    for (FT_Long i = 0; FT_New_Face(m_font->library, path.c_str(), i, &m_font->face) == 0; ++i) {
        const bool isWanted = face.empty() || face == m_font->face->family_name;
        if (isWanted) {
            m_font->shaper = hb_ft_font_create_referenced(m_font->face);
            return;
        }
        // Font's destructor must not release this face again.
        FT_Done_Face(m_font->face);
        m_font->face = nullptr;
    }
    throw std::runtime_error("the font " + path + " is missing: install fonts-noto-cjk and fonts-noto-core");
}

Typeface::~Typeface() = default;

float Typeface::Width(const std::string& text, float size, float apart) const {
    const auto ignoreGlyph = [](uint32_t, float) {};
    return m_font->ShapeText(text, size, apart, ignoreGlyph);
}

void Typeface::Write(Bitmap& target, const std::string& text, float left, float foot, float size, Colour ink,
                     float apart) const {
    const auto drawGlyph = [&](uint32_t glyph, float pen) {
        FT_Load_Glyph(m_font->face, glyph, FT_LOAD_NO_HINTING);
        // The picture of the glyph can only be put at a whole pixel. Move the outline by the fraction.
        const float x = left + pen;
        FT_Outline_Translate(&m_font->face->glyph->outline, std::lround((x - std::floor(x)) * 64), 0);
        FT_Render_Glyph(m_font->face->glyph, FT_RENDER_MODE_NORMAL);

        const FT_GlyphSlot slot = m_font->face->glyph;
        for (unsigned row = 0; row < slot->bitmap.rows; ++row) {
            for (unsigned column = 0; column < slot->bitmap.width; ++column) {
                const float covered = slot->bitmap.buffer[row * slot->bitmap.pitch + column] / 255.0f;
                target.Mix(static_cast<int>(std::floor(x)) + slot->bitmap_left + static_cast<int>(column),
                           static_cast<int>(std::lround(foot)) - slot->bitmap_top + static_cast<int>(row),
                           ink, covered);
            }
        }
    };
    m_font->ShapeText(text, size, apart, drawGlyph);
}

}  // namespace content
