#include "engine/ui/text/FontFace.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include FT_STROKER_H
#include FT_TRUETYPE_TABLES_H

#include <hb-ot.h>
#include <hb.h>

#include <algorithm>
#include <atomic>
#include <cmath>

#include "engine/base/Log.h"

namespace engine::ui {

FontFace::FontFace() {
    static std::atomic<uint32_t> next{1};
    m_id = next++;
}

namespace {

/// Returns the FreeType library. Initialises it in the first call.
FT_Library Library() {
    static FT_Library library = [] {
        FT_Library made = nullptr;
        FT_Init_FreeType(&made);
        return made;
    }();
    return library;
}

/// A face from a font file. HarfBuzz shapes text in the font's own units, FreeType rasterises at the
/// requested size.
class OutlineFace final : public FontFace {
public:
    OutlineFace(FT_Face face, hb_font_t* font) : m_face(face), m_font(font), m_buffer(hb_buffer_create()) {
        const float units = face->units_per_EM;
        m_ascent = face->ascender / units;
        // FreeType counts lengths below the baseline as negative.
        m_descent = -face->descender / units;
        m_unit = 1 / units;
    }
    ~OutlineFace() override {
        hb_buffer_destroy(m_buffer);
        hb_font_destroy(m_font);
        FT_Done_Face(m_face);
    }

    bool Has(char32_t character) const override { return FT_Get_Char_Index(m_face, character) != 0; }

    void Shape(std::u32string_view text, bool isRightToLeft, std::vector<ShapedGlyph>& glyphs) override {
        hb_buffer_reset(m_buffer);
        hb_buffer_add_utf32(m_buffer, reinterpret_cast<const uint32_t*>(text.data()),
                            static_cast<int>(text.size()), /*item_offset=*/0, static_cast<int>(text.size()));
        hb_buffer_guess_segment_properties(m_buffer);  // sets the script and the language
        hb_buffer_set_direction(m_buffer, isRightToLeft ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);

        // Turn off ligatures, so that a caret can be placed between any two letters.
        static const hb_feature_t features[] = {{HB_TAG('l', 'i', 'g', 'a'), 0, 0, HB_FEATURE_GLOBAL_END},
                                                {HB_TAG('c', 'l', 'i', 'g'), 0, 0, HB_FEATURE_GLOBAL_END}};
        hb_shape(m_font, m_buffer, features, std::size(features));

        unsigned count = 0;
        const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(m_buffer, &count);
        const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(m_buffer, &count);
        for (unsigned i = 0; i < count; ++i) {
            // After shaping, `codepoint` is the number of a glyph in the font, and `cluster` the index of its
            // character.
            glyphs.push_back({.glyph = infos[i].codepoint,
                              .character = infos[i].cluster,
                              .advance = positions[i].x_advance * m_unit,
                              .x = positions[i].x_offset * m_unit,
                              .y = positions[i].y_offset * m_unit});
        }
    }

    GlyphPicture Draw(uint32_t glyph, const GlyphLook& look) override {
        // At 72 dots per inch, a size in points is the same in pixels.
        constexpr FT_UInt Resolution = 72;
        const FT_F26Dot6 size = std::max<FT_F26Dot6>(std::lround(look.pixels * UnitsPerPixel), UnitsPerPixel);
        FT_Set_Char_Size(m_face, /*char_width=*/0, size, Resolution, Resolution);

        // This hinting mode only fits heights to the pixel grid. The widths stay as the layout expects them.
        const bool isLoaded = FT_Load_Glyph(m_face, glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP) == 0;
        if (!isLoaded || m_face->glyph->format != FT_GLYPH_FORMAT_OUTLINE) return {};

        FT_Outline& outline = m_face->glyph->outline;
        if (look.slanted) {
            // Move each point to the right by 0.22 times its height. 0x10000 stands for 1.
            const FT_Matrix slant = {.xx = 0x10000, .xy = 0x3800, .yx = 0, .yy = 0x10000};
            FT_Outline_Transform(&outline, &slant);
        }
        // `phase` is in quarters of a pixel.
        FT_Outline_Translate(&outline, look.phase * (UnitsPerPixel / 4), 0);
        return look.outline > 0 ? Stroke(look.outline) : Render();
    }

private:
    /// FreeType's lengths are in units of 1/64 pixel.
    static constexpr int UnitsPerPixel = 64;

    /// Draws the glyph that was loaded last.
    GlyphPicture Render() {
        const bool isDrawn = FT_Render_Glyph(m_face->glyph, FT_RENDER_MODE_NORMAL) == 0;
        if (!isDrawn) return {};
        return CopyBitmap(m_face->glyph->bitmap, m_face->glyph->bitmap_left, m_face->glyph->bitmap_top);
    }

    /// Draws the glyph that was loaded last, larger by `width` on all sides.
    GlyphPicture Stroke(float width) {
        GlyphPicture picture;
        FT_Stroker stroker = nullptr;
        if (FT_Stroker_New(Library(), &stroker) != 0) return picture;
        FT_Stroker_Set(stroker, std::lround(width * UnitsPerPixel), FT_STROKER_LINECAP_ROUND,
                       FT_STROKER_LINEJOIN_ROUND, /*miter_limit=*/0);

        FT_Glyph glyph = nullptr;
        if (FT_Get_Glyph(m_face->glyph, &glyph) == 0) {
            // Both calls replace `glyph` by their result, and destroy the old one.
            const bool isDrawn =
                FT_Glyph_StrokeBorder(&glyph, stroker, /*inside=*/false, /*destroy=*/true) == 0 &&
                FT_Glyph_To_Bitmap(&glyph, FT_RENDER_MODE_NORMAL, /*origin=*/nullptr, /*destroy=*/true) == 0;
            if (isDrawn) {
                const auto* bitmap = reinterpret_cast<FT_BitmapGlyph>(glyph);
                picture = CopyBitmap(bitmap->bitmap, bitmap->left, bitmap->top);
            }
            FT_Done_Glyph(glyph);
        }
        FT_Stroker_Done(stroker);
        return picture;
    }

    /// `left` and `top`: offset from the pen position to the upper left corner, in pixels.
    static GlyphPicture CopyBitmap(const FT_Bitmap& bitmap, int left, int top) {
        GlyphPicture picture{left, top, static_cast<int>(bitmap.width), static_cast<int>(bitmap.rows), {}};
        picture.coverage.resize(size_t{bitmap.width} * bitmap.rows);
        // `pitch` is the distance from one row to the next, which can be more than the width.
        for (unsigned row = 0; row < bitmap.rows; ++row) {
            std::copy_n(bitmap.buffer + static_cast<ptrdiff_t>(row) * bitmap.pitch, bitmap.width,
                        picture.coverage.begin() + size_t{row} * bitmap.width);
        }
        return picture;
    }

    FT_Face m_face;
    hb_font_t* m_font;
    hb_buffer_t* m_buffer;
    /// Length of the font's own unit, in multiples of the font size.
    float m_unit;
};

/// Shows an empty box for each character; see MakeBoxFace().
class BoxFace final : public FontFace {
public:
    bool Has(char32_t) const override { return true; }
    void Shape(std::u32string_view text, bool, std::vector<ShapedGlyph>& glyphs) override {
        for (uint32_t i = 0; i < text.size(); ++i) {
            const uint32_t glyph = text[i] == U' ' ? SpaceGlyph : BoxGlyph;
            glyphs.push_back({.glyph = glyph, .character = i, .advance = 0.5f, .x = 0, .y = 0});
        }
    }
    GlyphPicture Draw(uint32_t glyph, const GlyphLook& look) override {
        if (glyph == SpaceGlyph) return {};

        // In pixels. `gap`: free space at the left and right of the box. `line`: width of its lines.
        // `outline`: how much larger the box is drawn on all sides.
        const int gap = std::max(1, static_cast<int>(std::lround(look.pixels * 0.05f)));
        const int line = std::max(1, static_cast<int>(std::lround(look.pixels * 0.06f)));
        const int outline = static_cast<int>(std::lround(look.outline));
        GlyphPicture picture;
        picture.width = std::max(2, static_cast<int>(look.pixels * 0.5f) - 2 * gap) + 2 * outline;
        picture.height = std::max(2, static_cast<int>(std::lround(look.pixels * 0.75f))) + 2 * outline;
        picture.left = gap - outline;
        picture.top = picture.height - outline;

        picture.coverage.assign(static_cast<size_t>(picture.width) * picture.height, 0);
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x) {
                const int distanceToEdge = std::min({x, y, picture.width - 1 - x, picture.height - 1 - y});
                // With an outline, the lines are wider on both of their sides.
                const bool isOnLine = distanceToEdge < line + 2 * outline;
                if (isOnLine) picture.coverage[static_cast<size_t>(y) * picture.width + x] = 255;
            }
        }
        return picture;
    }

private:
    static constexpr uint32_t SpaceGlyph = 0, BoxGlyph = 1;
};

/// Opens the face with this name; if the name is empty, the first one. Sets `index` to the face's position in
/// the file. If there's no such face, logs an error and returns null.
FT_Face OpenFaceByName(const std::string& path, std::string_view name, FT_Long& index) {
    // The number of faces is known once the first one is open.
    FT_Long count = 1;
    for (index = 0; index < count; ++index) {
        FT_Face face = nullptr;
        if (FT_New_Face(Library(), path.c_str(), index, &face) != 0) {
            LogError("Can't read the font {0}", path);
            return nullptr;
        }
        count = face->num_faces;

        const bool isWanted = name.empty() || (face->family_name && name == face->family_name);
        if (isWanted) return face;
        FT_Done_Face(face);
    }
    LogError("The font {0} has no face {1}", path, name);
    return nullptr;
}

/// Opens a face for HarfBuzz. Its lengths will be in the font's own units.
hb_font_t* OpenShapingFont(const std::string& path, FT_Long index) {
    hb_blob_t* file = hb_blob_create_from_file(path.c_str());
    hb_face_t* face = hb_face_create(file, static_cast<unsigned>(index));
    hb_font_t* font = hb_font_create(face);
    const int unitsPerEm = static_cast<int>(hb_face_get_upem(face));
    hb_font_set_scale(font, unitsPerEm, unitsPerEm);

    // The font keeps its own references to both.
    hb_face_destroy(face);
    hb_blob_destroy(file);
    return font;
}

}  // namespace

std::unique_ptr<FontFace> OpenFontFace(const std::string& path, std::string_view name) {
    // FreeType draws the glyphs, and HarfBuzz shapes texts. Each of them opens the face for itself.
    FT_Long index = 0;
    FT_Face face = OpenFaceByName(path, name, index);
    if (!face) return nullptr;
    return std::make_unique<OutlineFace>(face, OpenShapingFont(path, index));
}

std::unique_ptr<FontFace> MakeBoxFace() { return std::make_unique<BoxFace>(); }

}  // namespace engine::ui
