#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/ui/text/FontFace.h"

namespace engine::ui {

/// A list of faces that are used together for a text. Each character uses the first face that has it. The
/// last face has all characters, but shows them as boxes.
///
/// The first face alone determines the height of lines, whatever scripts a text mixes.
class FontFamily {
public:
    /// Returns the client's default typeface, with faces for many scripts. Missing font files are logged
    /// once.
    static const FontFamily& Default();
    /// Returns a family of boxes for tests: all characters are half as wide as the font size, and lines as
    /// high as the font size.
    static const FontFamily& BoxGlyphs();

    explicit FontFamily(std::vector<std::unique_ptr<FontFace>> regular,
                        std::vector<std::unique_ptr<FontFace>> bold);

    /// Returns the first face that has this character. If `bold` is true, bold faces come first.
    FontFace& FaceFor(char32_t character, bool bold) const;
    float Ascent() const { return m_regular.front()->Ascent(); }
    float Descent() const { return m_regular.front()->Descent(); }

private:
    std::vector<std::unique_ptr<FontFace>> m_regular, m_bold;
};

}  // namespace engine::ui
