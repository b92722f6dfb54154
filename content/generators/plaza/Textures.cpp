#include "content/generators/plaza/Textures.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Parallel.h"
#include "engine/render/Pixels.h"

namespace content {

std::string PaintPng(int width, int height, const std::function<Colour(float, float)>& paint) {
    std::vector<std::byte> pixels(size_t(width) * height * 4);
    ParallelFor(height, [&](int y) {
        std::byte* pixel = &pixels[size_t(y) * width * 4];
        for (int x = 0; x < width; ++x) {
            const Colour colour = paint((x + 0.5f) / width, (y + 0.5f) / height);
            for (const float part : {colour.r, colour.g, colour.b, colour.a}) {
                *pixel++ = static_cast<std::byte>(std::lround(engine::Clamp01(part) * 255));
            }
        }
    });
    return engine::EncodePngPicture(width, height, pixels.data());
}

namespace {

/// A point of the windows' texture: the index of its window, and the position within this window.
struct InWindow {
    int window;
    float x, y;  // 0 to 1
};

InWindow LocateWindow(float u, float v) {
    const int row = std::clamp(static_cast<int>((1 - v) * 3), 0, 2);
    return {row * 4 + std::min(static_cast<int>(u * 4), 3), std::fmod(u * 4, 1.0f), std::fmod(v * 3, 1.0f)};
}

float RectangleMask(float x, float y, float left, float right, float bottom, float top) {
    const float soft = 0.015f;
    return SmoothStep(left - soft, left + soft, x) * SmoothStep(right + soft, right - soft, x) *
           SmoothStep(bottom - soft, bottom + soft, y) * SmoothStep(top + soft, top - soft, y);
}

float DiscMask(float x, float y, float middleX, float middleY, float radius) {
    return SmoothStep(radius * 1.15f, radius * 0.85f, std::hypot(x - middleX, y - middleY));
}

/// Returns the colour at a point of a lit window: a lamp, curtains in folds, and dark shapes in front of the
/// light.
Colour LitRoom(const InWindow& at) {
    // Returns the random number `n` of this window, from 0 to 1.
    const auto random = [&](uint32_t n) { return Random(static_cast<uint32_t>(at.window) * 71 + n); };

    // Some lamps are yellow, some nearly white, and behind one window somebody watches a film.
    const bool hasFilm = at.window == 5;
    const Colour lamp = hasFilm
                            ? Colour{0.62f, 0.78f, 1.0f, 1}
                            : Lerp(Colour{1.0f, 0.78f, 0.46f, 1}, Colour{1.0f, 0.92f, 0.74f, 1}, random(9));
    const Colour wall =
        hasFilm ? Colour{0.20f, 0.26f, 0.42f, 1}
                : Lerp(Colour{0.62f, 0.34f, 0.16f, 1}, Colour{0.66f, 0.46f, 0.28f, 1}, random(10));

    // The light on the wall gets weaker with the distance from the lamp.
    const float lampX = 0.3f + 0.4f * random(1), lampY = 0.58f + 0.2f * random(2);
    const float away = (at.x - lampX) * (at.x - lampX) + (at.y - lampY) * (at.y - lampY) * 0.7f;
    Colour light = Lerp(wall, lamp, std::exp(-5 * away));
    if (!hasFilm) light = Lerp(light, {1, 0.97f, 0.85f, 1}, DiscMask(at.x, at.y, lampX, lampY, 0.07f));

    // Some rooms have a picture on the wall.
    const bool hasPicture = random(4) > 0.4f;
    const float left = 0.12f + 0.5f * random(3),
                picture = RectangleMask(at.x, at.y, 0.62f - left * 0.4f, 0.80f - left * 0.4f, 0.60f, 0.78f);
    light = Lerp(light, light * 0.62f, picture * hasPicture);

    // The dark shapes: a shelf or the back of a chair, and on the sill a plant or a cat.
    const bool hasShelf = random(7) > 0.3f, hasPlant = random(5) > 0.5f, hasCat = at.window == 2;
    const float shelf = RectangleMask(at.x, at.y, left, left + 0.26f, -0.1f, 0.30f + 0.2f * random(4));
    const float pot = std::max(RectangleMask(at.x, at.y, 0.58f, 0.70f, -0.1f, 0.13f),
                               DiscMask(at.x, at.y, 0.64f, 0.24f, 0.13f));
    const float ear =
        std::max(DiscMask(at.x, at.y, 0.315f, 0.275f, 0.03f), DiscMask(at.x, at.y, 0.385f, 0.275f, 0.03f));
    const float cat = std::max(
        {DiscMask(at.x, at.y, 0.35f, 0.06f, 0.11f), DiscMask(at.x, at.y, 0.35f, 0.21f, 0.065f), ear});
    const float before = std::max({shelf * hasShelf, pot * hasPlant, cat * hasCat});
    light = Lerp(light, light * 0.3f, before);

    // Curtains, which are open more or less wide.
    const Colour cloths[] = {{0.86f, 0.52f, 0.30f, 1},
                             {0.94f, 0.80f, 0.58f, 1},
                             {0.72f, 0.34f, 0.26f, 1},
                             {0.66f, 0.62f, 0.42f, 1}};
    const float open = 0.14f + 0.20f * random(6) + 0.05f * std::sin(at.y * 5);
    const float folds = 0.78f + 0.22f * std::sin(at.x * 95);
    const float curtain = 1 - SmoothStep(open - 0.02f, open + 0.02f, std::min(at.x, 1 - at.x));
    return Lerp(light, cloths[static_cast<size_t>(random(8) * 3.99f)] * folds * (hasFilm ? 0.5f : 1),
                curtain * 0.85f);
}

/// The stone at a point of a texture. `edge`: distance from the point to the nearest joint, in metres.
/// `stone`: number that identifies the stone.
struct InStone {
    float edge;
    uint32_t stone;
};

/// Returns the stone at the point (`x`, `y`), in metres. The stones are about `wide` metres wide and `high`
/// metres high, in rows with shifted joints. The larger `spread` is, the more their widths differ. The
/// pattern repeats every `size` metres, like its texture.
InStone LocateStone(float x, float y, float size, float high, float wide, float spread) {
    const int row = static_cast<int>(std::floor(y / high));
    const auto seed = static_cast<uint32_t>(row * 61 + static_cast<int>(size * 10));
    const int count = std::max(1, static_cast<int>(std::lround(size / wide)));
    // The texture repeats, so the joint `number` is the same as the joint `number + count`.
    const auto wrap = [&](int number) { return (number % count + count) % count; };
    // The joints are shifted at random from their regular positions.
    const auto joint = [&](int number) {
        const int own = wrap(number);
        return wide * (static_cast<float>(number) +
                       spread * (Random(seed * 131 + static_cast<uint32_t>(own)) - 0.5f));
    };

    // Each row begins at another position. Find the stone at its regular position first. If the joint beside
    // it is shifted past the point, the point is in the next stone.
    const float shifted = x + wide * (0.5f * (row % 2) + 0.3f * Random(seed));
    int column = static_cast<int>(std::floor(shifted / wide));
    if (shifted < joint(column)) --column;
    if (shifted >= joint(column + 1)) ++column;

    const float inY = y - row * high;
    const float edge = std::min({shifted - joint(column), joint(column + 1) - shifted, inY, high - inY});
    return {edge, seed * 977 + static_cast<uint32_t>(wrap(column))};
}

/// Returns the colour of worn stones with fine joints. It is light grey, so that vertex colours can tint it.
/// `joint`: half the width of a joint, in metres. The larger `spread` is, the more the stones' shades differ.
Colour StoneColour(const InStone& at, float joint, float u, float v, float spread) {
    // Each stone has its own shade.
    const float shade = 1 - spread * 0.5f + spread * Random(at.stone),
                warm = (Random(at.stone + 3) - 0.5f) * spread * 0.3f;

    // Add a fine grain of waves and noise, which continues without a seam where the texture repeats.
    const float grain =
        0.018f * std::sin(6.2831853f * (7 * u + 3 * std::sin(6.2831853f * 2 * v))) *
            std::sin(6.2831853f * (5 * v + 2 * std::sin(6.2831853f * 3 * u))) +
        0.030f * (Random(static_cast<uint32_t>(u * 1024) * 7919 + static_cast<uint32_t>(v * 1024) * 104729) -
                  0.5f);

    // Make the edges of the stones look rounded. Towards the joint, they first get a little brighter, then
    // dark.
    const float worn = 0.70f + 0.30f * SmoothStep(joint * 0.4f, joint * 1.6f, at.edge) +
                       0.03f * Falloff(at.edge - joint * 2.4f, joint * 1.6f);

    const float light = (0.86f * shade + grain) * worn;
    return {light * (1 + warm), light, light * (1 - warm), 1};
}

}  // namespace

Colour WindowPane(float u, float v) {
    const InWindow at = LocateWindow(u, v);
    if (at.window < FirstDarkWindow) return {0.16f, 0.12f, 0.10f, 1};
    return Lerp(Colour{0.16f, 0.18f, 0.26f, 1}, Colour{0.36f, 0.38f, 0.52f, 1},
                SmoothStep(0.2f, 0.9f, at.y - 0.3f * at.x));
}

Colour WindowLight(float u, float v) {
    const InWindow at = LocateWindow(u, v);
    if (at.window >= FirstDarkWindow) return {0.03f, 0.03f, 0.04f, 1};
    return LitRoom(at);
}

Colour Paving(float u, float v) {
    constexpr float Size = 4.8f;
    const InStone at =
        LocateStone(u * Size, v * Size, Size, /*high=*/0.40f, /*wide=*/0.60f, /*spread=*/0.45f);
    return StoneColour(at, /*joint=*/0.008f, u, v, /*spread=*/0.14f);
}

Colour Cobbles(float u, float v) {
    constexpr float Size = 2.4f;
    const InStone at =
        LocateStone(u * Size, v * Size, Size, /*high=*/0.12f, /*wide=*/0.15f, /*spread=*/0.25f);
    return StoneColour(at, /*joint=*/0.009f, u, v, /*spread=*/0.24f);
}

Colour Terrace(float u, float v) {
    // From the bottom of the texture upwards, there are the riser in the shade of the step's edge, the bright
    // edge, and the boards on which people sit.
    const float riser = 1 - SmoothStep(0.24f, 0.30f, v), edge = Falloff(v - 0.34f, 0.07f),
                joint = Falloff(std::fmod(u * 3, 1.0f) - 0.5f, 0.05f);
    const float light = Lerp(0.86f, 0.46f, riser) + 0.14f * edge - 0.10f * joint * (1 - riser);
    return {light, light * 0.98f, light * 0.95f, 1};
}

}  // namespace content
