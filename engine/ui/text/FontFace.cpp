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
        m_descent = -face->descender / units;
        m_unit = 1 / units;
    }
    ~OutlineFace() override {
        hb_buffer_destroy(m_buffer);
        hb_font_destroy(m_font);
        FT_Done_Face(m_face);
    }

    bool Has(char32_t character) const override { return FT_Get_Char_Index(m_face, character) != 0; }

    void Shape(std::u32string_view text, bool leftward, std::vector<ShapedGlyph>& glyphs) override {
        hb_buffer_reset(m_buffer);
        hb_buffer_add_utf32(m_buffer, reinterpret_cast<const uint32_t*>(text.data()),
                            static_cast<int>(text.size()), 0, static_cast<int>(text.size()));
        hb_buffer_guess_segment_properties(m_buffer);
        hb_buffer_set_direction(m_buffer, leftward ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
        // Turn off ligatures, so that a caret can be placed between any two letters.
        static const hb_feature_t features[] = {{HB_TAG('l', 'i', 'g', 'a'), 0, 0, HB_FEATURE_GLOBAL_END},
                                                {HB_TAG('c', 'l', 'i', 'g'), 0, 0, HB_FEATURE_GLOBAL_END}};
        hb_shape(m_font, m_buffer, features, 2);
        unsigned count = 0;
        const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(m_buffer, &count);
        const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(m_buffer, &count);
        for (unsigned i = 0; i < count; ++i) {
            glyphs.push_back({infos[i].codepoint, infos[i].cluster, places[i].x_advance * m_unit,
                              places[i].x_offset * m_unit, places[i].y_offset * m_unit});
        }
    }

    GlyphPicture Draw(uint32_t glyph, const GlyphLook& look) override {
        FT_Set_Char_Size(m_face, 0, std::max<FT_F26Dot6>(std::lround(look.pixels * 64), 64), 72, 72);
        // This hinting mode only fits heights to the pixel grid. The widths stay as the layout expects them.
        if (FT_Load_Glyph(m_face, glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP)) return {};
        if (m_face->glyph->format != FT_GLYPH_FORMAT_OUTLINE) return {};
        FT_Outline& outline = m_face->glyph->outline;
        if (look.slanted) {
            const FT_Matrix slant = {0x10000, 0x3800, 0, 0x10000};
            FT_Outline_Transform(&outline, &slant);
        }
        FT_Outline_Translate(&outline, look.phase * 16, 0);
        return look.outline > 0 ? Stroke(look.outline) : Render();
    }

private:
    GlyphPicture Render() {
        if (FT_Render_Glyph(m_face->glyph, FT_RENDER_MODE_NORMAL)) return {};
        return CopyBitmap(m_face->glyph->bitmap, m_face->glyph->bitmap_left, m_face->glyph->bitmap_top);
    }

    GlyphPicture Stroke(float width) {
        FT_Stroker stroker = nullptr;
        FT_Glyph glyph = nullptr;
        GlyphPicture picture;
        if (FT_Stroker_New(Library(), &stroker)) return picture;
        FT_Stroker_Set(stroker, std::lround(width * 64), FT_STROKER_LINECAP_ROUND, FT_STROKER_LINEJOIN_ROUND,
                       0);
        if (!FT_Get_Glyph(m_face->glyph, &glyph)) {
            if (!FT_Glyph_StrokeBorder(&glyph, stroker, false, true) &&
                !FT_Glyph_To_Bitmap(&glyph, FT_RENDER_MODE_NORMAL, nullptr, true)) {
                const auto* bitmap = reinterpret_cast<FT_BitmapGlyph>(glyph);
                picture = CopyBitmap(bitmap->bitmap, bitmap->left, bitmap->top);
            }
            FT_Done_Glyph(glyph);
        }
        FT_Stroker_Done(stroker);
        return picture;
    }

    static GlyphPicture CopyBitmap(const FT_Bitmap& bitmap, int left, int top) {
        GlyphPicture picture{left, top, static_cast<int>(bitmap.width), static_cast<int>(bitmap.rows), {}};
        picture.coverage.resize(size_t{bitmap.width} * bitmap.rows);
        for (unsigned row = 0; row < bitmap.rows; ++row) {
            std::copy_n(bitmap.buffer + static_cast<ptrdiff_t>(row) * bitmap.pitch, bitmap.width,
                        picture.coverage.begin() + size_t{row} * bitmap.width);
        }
        return picture;
    }

    FT_Face m_face;
    hb_font_t* m_font;
    hb_buffer_t* m_buffer;
    float m_unit;
};

class BoxFace final : public FontFace {
public:
    bool Has(char32_t) const override { return true; }
    void Shape(std::u32string_view text, bool, std::vector<ShapedGlyph>& glyphs) override {
        for (uint32_t i = 0; i < text.size(); ++i)
            glyphs.push_back({text[i] == U' ' ? 0u : 1u, i, 0.5f, 0, 0});
    }
    GlyphPicture Draw(uint32_t glyph, const GlyphLook& look) override {
        if (glyph == 0) return {};
        const int edge = static_cast<int>(std::lround(look.outline));
        const int gap = std::max(1, static_cast<int>(std::lround(look.pixels * 0.05f)));
        const int line = std::max(1, static_cast<int>(std::lround(look.pixels * 0.06f)));
        GlyphPicture picture;
        picture.width = std::max(2, static_cast<int>(look.pixels * 0.5f) - 2 * gap) + 2 * edge;
        picture.height = std::max(2, static_cast<int>(std::lround(look.pixels * 0.75f))) + 2 * edge;
        picture.left = gap - edge;
        picture.top = picture.height - edge;
        picture.coverage.assign(static_cast<size_t>(picture.width) * picture.height, 0);
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x) {
                const int inside = std::min({x, y, picture.width - 1 - x, picture.height - 1 - y});
                if (inside < line + 2 * edge)
                    picture.coverage[static_cast<size_t>(y) * picture.width + x] = 255;
            }
        }
        return picture;
    }
};

}  // namespace

std::unique_ptr<FontFace> OpenFontFace(const std::string& path, std::string_view name) {
    FT_Face face = nullptr;
    FT_Long index = 0, count = 1;
    for (; index < count; ++index) {
        if (FT_New_Face(Library(), path.c_str(), index, &face)) {
            LogError("Can't read the font {0}", path);
            return nullptr;
        }
        count = face->num_faces;
        if (name.empty() || (face->family_name && name == face->family_name)) break;
        FT_Done_Face(face);
        face = nullptr;
    }
    if (!face) {
        LogError("The font {0} has no face {1}", path, name);
        return nullptr;
    }
    hb_blob_t* blob = hb_blob_create_from_file(path.c_str());
    hb_face_t* shaper = hb_face_create(blob, static_cast<unsigned>(index));
    hb_font_t* font = hb_font_create(shaper);
    const int units = static_cast<int>(hb_face_get_upem(shaper));
    hb_font_set_scale(font, units, units);
    hb_face_destroy(shaper);
    hb_blob_destroy(blob);
    return std::make_unique<OutlineFace>(face, font);
}

std::unique_ptr<FontFace> MakeBoxFace() { return std::make_unique<BoxFace>(); }

}  // namespace engine::ui
