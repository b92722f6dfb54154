#include "content/generators/theatre/Playbill.h"

#include <cmath>

#include "content/generators/plaza/Lettering.h"
#include "content/generators/plaza/Textures.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/theatre/Palette.h"

namespace content {

namespace {

constexpr int Width = 1024, Height = 576;

/// Returns the colour of the background at a point: dusk over the lake, with the moon and its reflection on
/// the water. `x` and `y` run from the upper left corner (0) to the lower right one (1).
Colour BackgroundColour(float x, float y) {
    const Colour highSky{0.10f, 0.13f, 0.30f, 1}, middleSky{0.42f, 0.25f, 0.42f, 1},
        lowSky{0.96f, 0.56f, 0.36f, 1};
    // These values and `squareX` are in the unit of y, the picture's height, so that the moon is round.
    constexpr float ShoreY = 0.66f, MoonX = 1.33f, MoonY = 0.36f;
    const float squareX = x * Width / Height;
    const auto skyAt = [&](float skyY) {
        const float t = skyY / ShoreY;
        return t < 0.6f ? Lerp(highSky, middleSky, t / 0.6f) : Lerp(middleSky, lowSky, (t - 0.6f) / 0.4f);
    };

    const float ridgeY =
        ShoreY - 0.05f - 0.05f * Noise({squareX * 2.3f, 3, 0}) - 0.015f * Noise({squareX * 9, 8, 0});
    const bool isSky = y < ridgeY;
    if (isSky) {
        const float fromMoon = std::hypot(squareX - MoonX, y - MoonY);
        const Colour moonlitSky = Lerp(skyAt(y), Gilt, 0.45f * std::exp(-fromMoon * 6));
        return Lerp(moonlitSky, Ivory, 1 - SmoothStep(0.165f, 0.172f, fromMoon));
    }
    const bool isHill = y < ShoreY;
    if (isHill) return {0.16f, 0.12f, 0.25f, 1};

    // The water shows the sky upside down, a little compressed and darker. Its waves break the moon's
    // reflection into lines, by shifting it sideways.
    const float mirroredY = ShoreY - (y - ShoreY) * 1.3f;
    const Colour water = skyAt(std::max(0.0f, mirroredY)) * 0.62f;
    const float waveShift = 0.02f * Noise({squareX * 3, y * 90, 1}) * 6;
    const float moonReflection = Falloff(squareX - MoonX + waveShift, 0.05f + 0.28f * (y - ShoreY));
    return Lerp(water, Gilt, moonReflection * (0.55f + 0.4f * Noise({squareX * 5, y * 70, 4})));
}

}  // namespace

/// Returns the playbill as a PNG picture: the moon over the lake, and the theatre's name.
std::string PaintPlaybill() {
    Bitmap bitmap(Width, Height, Colour::White());
    for (int y = 0; y < Height; ++y) {
        for (int x = 0; x < Width; ++x)
            bitmap.pixels[static_cast<size_t>(y) * Width + static_cast<size_t>(x)] = BackgroundColour(
                (static_cast<float>(x) + 0.5f) / Width, (static_cast<float>(y) + 0.5f) / Height);
    }
    const Typeface brush("opentype/noto/NotoSerifCJK-Bold.ttc", "Noto Serif CJK SC"),
        capitals("truetype/noto/NotoSerifDisplay-Bold.ttf");
    constexpr float Left = 64;
    // The numbers in each call, in pixels: the left end of the text, its baseline, the size of the font and,
    // after the colour, the extra space between letters.
    brush.Write(bitmap, "湖畔剧场", Left, 220, 112, Ivory, 10);
    capitals.Write(bitmap, "LAKESIDE THEATRE", Left + 4, 274, 35, Gilt, 5);
    bitmap.Fill(static_cast<int>(Left) + 4, 304, 96, 3, Gilt);
    // In English: tonight's concert; a show every three minutes; strike the gong, and the show begins.
    brush.Write(bitmap, "今晚 · 晚风音乐会", Left + 2, 366, 40, Ivory, 3);
    brush.Write(bitmap, "每三分钟开演一场", Left + 2, 446, 32, Ivory, 3);
    brush.Write(bitmap, "敲响铜锣，马上开演", Left + 2, 494, 32, Ivory, 3);
    // Encode the bitmap. Its rows begin at the top, but v runs upwards.
    return PaintPng(Width, Height, [&](float u, float v) {
        const int x = static_cast<int>(u * Width), y = static_cast<int>((1 - v) * Height);
        return bitmap.pixels[static_cast<size_t>(y) * Width + static_cast<size_t>(x)];
    });
}

}  // namespace content
