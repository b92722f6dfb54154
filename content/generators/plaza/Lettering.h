#pragma once

#include <memory>
#include <string>
#include <vector>

#include "content/generators/shape/Surface.h"

namespace content {

/// A picture to draw on. Its rows are stored from top to bottom.
struct Bitmap {
    int width, height;
    std::vector<Colour> pixels;

    Bitmap(int widthInPixels, int heightInPixels, Colour colour)
        : width(widthInPixels),
          height(heightInPixels),
          pixels(size_t(widthInPixels) * heightInPixels, colour) {}
    /// Blends a colour into a pixel. `strength` is the colour's opacity, from 0 to 1. Ignores pixels outside
    /// the picture.
    void Mix(int x, int y, Colour colour, float strength);
    void Fill(int left, int top, int fillWidth, int fillHeight, Colour colour, float strength = 1);
};

/// A font that is installed on the machine that builds the content. Draws the text on signs and posters.
class Typeface {
public:
    /// `file` is a path below "/usr/share/fonts/". `family` is the name of a font family, for files that
    /// contain several. Throws a std::runtime_error if the font isn't found.
    explicit Typeface(const std::string& file, const std::string& family = {});
    ~Typeface();

    /// Returns the width of the text in pixels. `letterSpacing` is the extra space between letters.
    float Width(const std::string& text, float size, float letterSpacing = 0) const;
    /// Draws the text, with its baseline at `baseline`. Latin capitals are about 0.7 times as high as `size`.
    void Write(Bitmap& target, const std::string& text, float left, float baseline, float size, Colour ink,
               float letterSpacing = 0) const;

private:
    struct Font;
    std::unique_ptr<Font> m_font;
};

}  // namespace content
