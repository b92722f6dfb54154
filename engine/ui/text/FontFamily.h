#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/ui/text/FontFace.h"

namespace engine::ui {

/// The faces that serve one text together: each character comes from the first face that has it, and the last
/// one is a face of boxes.
///
/// All lines of a text are as high as the first face wants them, whatever scripts they mix.
class FontFamily {
public:
    /// The client's typeface for Latin and Chinese. Missing fonts are said once, in the log.
    static const FontFamily& Default();
    /// Every character is half as wide as the font is high, lines are as high as the font.
    static const FontFamily& Fixed();

    explicit FontFamily(std::vector<std::unique_ptr<FontFace>> regular,
                        std::vector<std::unique_ptr<FontFace>> bold);

    FontFace& FaceFor(char32_t character, bool bold) const;
    float Ascent() const { return m_regular.front()->Ascent(); }
    float Descent() const { return m_regular.front()->Descent(); }

private:
    std::vector<std::unique_ptr<FontFace>> m_regular, m_bold;
};

}  // namespace engine::ui
