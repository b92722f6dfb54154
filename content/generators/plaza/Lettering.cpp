#include "content/generators/plaza/Lettering.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <hb-ft.h>

#include <cmath>
#include <stdexcept>

namespace content {

/// Blends a colour into a pixel. `strength` is the colour's opacity, from 0 to 1. Ignores pixels outside the
/// picture.
void Bitmap::Mix(int x, int y, Colour colour, float strength) {
    const bool isOutside = x < 0 || y < 0 || x >= width || y >= height;
    if (isOutside) return;
    Colour& pixel = pixels[size_t(y) * width + x];
    pixel = Lerp(pixel, colour, strength);
}

void Bitmap::Fill(int left, int top, int fillWidth, int fillHeight, Colour colour, float strength) {
    for (int y = top; y < top + fillHeight; ++y) {
        for (int x = left; x < left + fillWidth; ++x) Mix(x, y, colour, strength);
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

    /// Finds out which glyphs a text needs, and where. Calls `onGlyph` with the index and the horizontal
    /// position of each one. Returns the position at which the text ends. All lengths are in pixels.
    template <typename OnGlyph>
    float ShapeText(const std::string& text, float size, float letterSpacing, OnGlyph&& onGlyph) const {
        // The libraries measure in 1/64 points. With 72 dots per inch, a point is a pixel.
        FT_Set_Char_Size(face, /*char_width=*/0, std::lround(size * 64), /*horz_resolution=*/72,
                         /*vert_resolution=*/72);
        hb_ft_font_changed(shaper);  // makes HarfBuzz use the new size

        hb_buffer_t* buffer = hb_buffer_create();
        hb_buffer_add_utf8(buffer, text.c_str(), /*text_length=*/-1, /*item_offset=*/0, /*item_length=*/-1);
        hb_buffer_guess_segment_properties(buffer);
        hb_shape(shaper, buffer, /*features=*/nullptr, /*num_features=*/0);

        unsigned count = 0;
        const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(buffer, &count);
        const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, nullptr);
        float x = 0;
        for (unsigned i = 0; i < count; ++i) {
            // After hb_shape(), `codepoint` is the index of the glyph.
            onGlyph(glyphs[i].codepoint, x + positions[i].x_offset / 64.0f);
            const bool isLast = i + 1 == count;
            x += positions[i].x_advance / 64.0f + (isLast ? 0 : letterSpacing);
        }
        hb_buffer_destroy(buffer);
        return x;
    }
};

/// Opens a font family from a file in the folder of the installed fonts. If `family` is empty, opens the
/// first one in the file.
Typeface::Typeface(const std::string& file, const std::string& family) : m_font(std::make_unique<Font>()) {
    const std::string path = "/usr/share/fonts/" + file;
    FT_Init_FreeType(&m_font->library);

    // A file can contain several families, each as a face. FT_New_Face() fails after the last one.
    for (FT_Long i = 0; FT_New_Face(m_font->library, path.c_str(), i, &m_font->face) == 0; ++i) {
        const bool isWanted = family.empty() || family == m_font->face->family_name;
        if (isWanted) {
            m_font->shaper = hb_ft_font_create_referenced(m_font->face);
            return;
        }
        FT_Done_Face(m_font->face);
        m_font->face = nullptr;  // or Font's destructor would release the face again
    }
    throw std::runtime_error("the font " + path + " is missing: install fonts-noto-cjk and fonts-noto-core");
}

Typeface::~Typeface() = default;

float Typeface::Width(const std::string& text, float size, float letterSpacing) const {
    const auto ignoreGlyph = [](uint32_t, float) {};
    return m_font->ShapeText(text, size, letterSpacing, ignoreGlyph);
}

/// Draws the text. `left` and `baseline`: where the text begins, in pixels.
void Typeface::Write(Bitmap& target, const std::string& text, float left, float baseline, float size,
                     Colour ink, float letterSpacing) const {
    const auto drawGlyph = [&](uint32_t glyph, float glyphX) {
        FT_Load_Glyph(m_font->face, glyph, FT_LOAD_NO_HINTING);
        // Mix() below needs whole pixels. So move the glyph's outline by the fraction before drawing it.
        const float x = left + glyphX;
        FT_Outline_Translate(&m_font->face->glyph->outline, std::lround((x - std::floor(x)) * 64), 0);
        FT_Render_Glyph(m_font->face->glyph, FT_RENDER_MODE_NORMAL);

        const FT_GlyphSlot slot = m_font->face->glyph;  // contains the drawn glyph
        for (unsigned row = 0; row < slot->bitmap.rows; ++row) {
            for (unsigned column = 0; column < slot->bitmap.width; ++column) {
                // The share of the pixel that the glyph covers.
                const float coverage = slot->bitmap.buffer[row * slot->bitmap.pitch + column] / 255.0f;
                target.Mix(static_cast<int>(std::floor(x)) + slot->bitmap_left + static_cast<int>(column),
                           static_cast<int>(std::lround(baseline)) - slot->bitmap_top + static_cast<int>(row),
                           ink, coverage);
            }
        }
    };
    m_font->ShapeText(text, size, letterSpacing, drawGlyph);
}

}  // namespace content
