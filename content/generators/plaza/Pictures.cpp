#include "content/generators/plaza/Pictures.h"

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
    Parallel(height, [&](int y) {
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

/// Which window a place of the picture belongs to, and where in it.
struct InWindow {
    int window;
    float x, y;  // 0 to 1
};

InWindow Locate(float u, float v) {
    const float row = v * 3;
    if (row < 1) return {ShopWindow + (u >= 0.5f), std::fmod(u * 2, 1.0f), row};
    const int line = row >= 2 ? 0 : 1;
    return {line * 4 + std::min(static_cast<int>(u * 4), 3), std::fmod(u * 4, 1.0f), row - std::floor(row)};
}

float Inside(float x, float y, float left, float right, float bottom, float top) {
    const float soft = 0.015f;
    return Step(left - soft, left + soft, x) * Step(right + soft, right - soft, x) *
           Step(bottom - soft, bottom + soft, y) * Step(top + soft, top - soft, y);
}

float Round(float x, float y, float middleX, float middleY, float radius) {
    return Step(radius * 1.15f, radius * 0.85f, std::hypot(x - middleX, y - middleY));
}

/// A lit room: a lamp, curtains in folds, things that stand before the light.
Colour Room(const InWindow& at) {
    const auto dice = [&](uint32_t n) { return Random(static_cast<uint32_t>(at.window) * 71 + n); };
    const float lampX = 0.3f + 0.4f * dice(1), lampY = 0.62f + 0.2f * dice(2);
    const float glow =
        std::exp(-5 * ((at.x - lampX) * (at.x - lampX) + (at.y - lampY) * (at.y - lampY) * 0.7f));
    Colour light = Lerp(Colour{0.62f, 0.34f, 0.16f, 1}, Colour{1.0f, 0.84f, 0.56f, 1}, glow);
    light = Lerp(light, {1, 0.97f, 0.85f, 1}, Round(at.x, at.y, lampX, lampY, 0.07f));
    // A shelf or a chair back, a plant on the sill.
    const float shelf =
        Inside(at.x, at.y, 0.12f + 0.5f * dice(3), 0.38f + 0.5f * dice(3), -0.1f, 0.34f + 0.2f * dice(4));
    const float pot =
        std::max(Inside(at.x, at.y, 0.58f, 0.70f, -0.1f, 0.13f), Round(at.x, at.y, 0.64f, 0.24f, 0.13f));
    light = Lerp(light, light * 0.35f, std::max(shelf, dice(5) > 0.5f ? pot : 0));
    const float open = 0.16f + 0.18f * dice(6) + 0.05f * std::sin(at.y * 5);
    const float folds = 0.78f + 0.22f * std::sin(at.x * 95);
    const float curtain = 1 - Step(open - 0.02f, open + 0.02f, std::min(at.x, 1 - at.x));
    return Lerp(light, Colour{0.86f, 0.52f, 0.30f, 1} * folds, curtain * 0.85f);
}

/// Shelves full of small things under a row of lamps.
Colour Shop(const InWindow& at) {
    const float lamps =
        std::exp(-30 * std::pow(std::fmod(at.x * 3, 1.0f) - 0.5f, 2.0f)) * Step(0.35f, 0.95f, at.y);
    Colour light = Lerp(Colour{0.78f, 0.48f, 0.24f, 1}, Colour{1.0f, 0.88f, 0.64f, 1}, 0.35f + 0.65f * lamps);
    const int shelf = static_cast<int>(at.y * 4), slot = static_cast<int>(at.x * 14);
    const float inShelf = std::fmod(at.y * 4, 1.0f), inSlot = std::fmod(at.x * 14, 1.0f);
    const uint32_t seed = static_cast<uint32_t>(at.window * 997 + shelf * 61 + slot);
    if (shelf < 3) {
        const float tall = 0.30f + 0.45f * Random(seed), wide = 0.28f + 0.16f * Random(seed + 1);
        const Colour things[] = {{0.80f, 0.30f, 0.24f, 1},
                                 {0.32f, 0.50f, 0.52f, 1},
                                 {0.95f, 0.80f, 0.52f, 1},
                                 {0.46f, 0.52f, 0.30f, 1},
                                 {0.56f, 0.34f, 0.24f, 1}};
        const float thing = Step(0.09f, 0.12f, inShelf) * Step(tall + 0.05f, tall, inShelf) *
                            Step(wide + 0.05f, wide, std::fabs(inSlot - 0.5f));
        if (Random(seed + 2) > 0.18f) light = Lerp(light, things[seed % 5] * 0.85f, thing);
        light = Lerp(light, {0.36f, 0.20f, 0.11f, 1}, Step(0.10f, 0.07f, inShelf));
    }
    return light;
}

/// Slabs in rows, each row shifted; gives the distance to the next joint in metres and a number for the slab.
struct InSlab {
    float edge;
    uint32_t slab;
};

InSlab LocateSlab(float x, float y, float wide, float high, int columns, int rows) {
    const int row = static_cast<int>(std::floor(y / high));
    const float shifted = x + wide * (0.5f * (row % 2) + 0.25f * (row % 3 == 1));
    const int column = static_cast<int>(std::floor(shifted / wide));
    const float inX = shifted - column * wide, inY = y - row * high;
    const float edge = std::min({inX, wide - inX, inY, high - inY});
    return {edge, static_cast<uint32_t>((column % columns) * 131 + (row % rows) * 17 + 5)};
}

Colour Stone(const InSlab& at, float joint, float u, float v, float spread) {
    const float shade = 1 - spread * 0.5f + spread * Random(at.slab),
                warm = (Random(at.slab + 3) - 0.5f) * spread * 0.22f;
    // Neither pattern shows a seam where the picture repeats.
    const float grain =
        0.015f * std::sin(6.2831853f * (7 * u + 3 * std::sin(6.2831853f * 2 * v))) *
            std::sin(6.2831853f * (5 * v + 2 * std::sin(6.2831853f * 3 * u))) +
        0.035f * (Random(static_cast<uint32_t>(u * 1024) * 7919 + static_cast<uint32_t>(v * 1024) * 104729) -
                  0.5f);
    const float worn = 0.55f + 0.45f * Step(joint * 0.5f, joint * 2.2f, at.edge);
    const float light = (0.86f * shade + grain) * worn;
    return {light * (1 + warm), light, light * (1 - warm), 1};
}

}  // namespace

Colour WindowPane(float u, float v) {
    const InWindow at = Locate(u, v);
    if (at.window < DarkWindow || at.window >= ShopWindow) return {0.16f, 0.12f, 0.10f, 1};
    return Lerp(Colour{0.10f, 0.12f, 0.17f, 1}, Colour{0.24f, 0.27f, 0.36f, 1},
                Step(0.2f, 0.9f, at.y - 0.3f * at.x));
}

Colour WindowLight(float u, float v) {
    const InWindow at = Locate(u, v);
    if (at.window >= ShopWindow) return Shop(at);
    if (at.window >= DarkWindow) return {0.03f, 0.03f, 0.04f, 1};
    return Room(at);
}

Colour Paving(float u, float v) {
    return Stone(LocateSlab(u * 4.8f, v * 4.8f, 0.8f, 0.4f, 6, 12), 0.010f, u, v, 0.15f);
}

Colour Cobbles(float u, float v) {
    return Stone(LocateSlab(u * 2.4f, v * 2.4f, 0.16f, 0.12f, 15, 20), 0.010f, u, v, 0.26f);
}

}  // namespace content
