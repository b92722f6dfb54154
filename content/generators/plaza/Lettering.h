#pragma once

#include <memory>
#include <string>
#include <vector>

#include "content/generators/shape/Surface.h"

namespace content {

/// A picture under construction: its rows run from the top, as one reads.
struct Canvas {
    int width, height;
    std::vector<Colour> pixels;

    Canvas(int wide, int high, Colour colour)
        : width(wide), height(high), pixels(size_t(wide) * high, colour) {}
    /// Mixes a colour over what is there. Places outside are passed over.
    void Mix(int x, int y, Colour colour, float strength);
    void Fill(int left, int top, int wide, int high, Colour colour, float strength = 1);
};

/// One typeface of the machine that builds the content, for what is written on the square.
class Typeface {
public:
    /// `file` lies below the system's fonts; `face` picks one of several that share it. Throws a
    /// runtime_error when it is missing.
    explicit Typeface(const std::string& file, const std::string& face = {});
    ~Typeface();

    /// How wide the text becomes, with `apart` more pixels between letters.
    float Width(const std::string& text, float size, float apart = 0) const;
    /// Writes with the line's foot at `foot`; capitals of Latin letters are about 0.7 sizes high.
    void Write(Canvas& canvas, const std::string& text, float left, float foot, float size, Colour ink,
               float apart = 0) const;

private:
    struct Font;
    std::unique_ptr<Font> m_font;
};

}  // namespace content
