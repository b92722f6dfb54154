#include "engine/ui/text/FontFamily.h"

#include <filesystem>

#include "engine/base/Log.h"

namespace engine::ui {

namespace {

struct FontFile {
    const char* path;
    /// Selects one of several faces in the file; empty for the first.
    const char* faceName;
    /// The Debian package with this file, for the log message that says what to install.
    const char* package;
};

constexpr const char* Folder = "/usr/share/fonts/";

constexpr FontFile RegularFiles[] = {
    {"truetype/noto/NotoSans-Regular.ttf", "", "fonts-noto-core"},
    {"opentype/noto/NotoSansCJK-Regular.ttc", "Noto Sans CJK SC", "fonts-noto-cjk"},
    {"truetype/noto/NotoSansSymbols2-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/noto/NotoSansSymbols-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/noto/NotoSansArabic-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/noto/NotoSansHebrew-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/noto/NotoSansDevanagari-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/noto/NotoSansThai-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/noto/NotoSansTamil-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/noto/NotoSansBengali-Regular.ttf", "", "fonts-noto-core"},
    {"truetype/ancient-scripts/Symbola_hint.ttf", "", "fonts-symbola"},
};
constexpr FontFile BoldFiles[] = {
    {"truetype/noto/NotoSans-Bold.ttf", "", "fonts-noto-core"},
    {"opentype/noto/NotoSansCJK-Bold.ttc", "Noto Sans CJK SC", "fonts-noto-cjk"},
};

/// Opens the font files that are installed. Logs an error for each missing file, and leaves it out.
template <size_t Count>
std::vector<std::unique_ptr<FontFace>> OpenFaces(const FontFile (&files)[Count]) {
    std::vector<std::unique_ptr<FontFace>> faces;
    for (const FontFile& file : files) {
        const std::string path = std::string(Folder) + file.path;
        if (!std::filesystem::exists(path)) {
            LogError("The font {0} is missing, so its characters are shown as boxes; install the package {1}",
                     path, file.package);
            continue;
        }
        if (auto face = OpenFontFace(path, file.faceName)) faces.push_back(std::move(face));
    }
    return faces;
}

}  // namespace

FontFamily::FontFamily(std::vector<std::unique_ptr<FontFace>> regular,
                       std::vector<std::unique_ptr<FontFace>> bold)
    : m_regular(std::move(regular)), m_bold(std::move(bold)) {
    // The box face has all characters, so FaceFor() always finds a face.
    m_regular.push_back(MakeBoxFace());
}

const FontFamily& FontFamily::Default() {
    // This is never destroyed, because texts keep pointers to its faces.
    static const FontFamily& family = *new FontFamily(OpenFaces(RegularFiles), OpenFaces(BoldFiles));
    return family;
}

const FontFamily& FontFamily::BoxGlyphs() {
    static const FontFamily& family = *new FontFamily({}, {});
    return family;
}

FontFace& FontFamily::FaceFor(char32_t character, bool bold) const {
    if (bold) {
        for (const auto& face : m_bold) {
            if (face->Has(character)) return *face;
        }
    }
    for (const auto& face : m_regular) {
        if (face->Has(character)) return *face;
    }
    return *m_regular.back();  // never reached, because this face has all characters
}

}  // namespace engine::ui
