#include "content/generators/plaza/Textures.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Ground.h"
#include "content/generators/shape/Field.h"
#include "content/generators/shape/Noise.h"
#include "content/generators/shape/Parallel.h"
#include "engine/render/Pixels.h"

namespace content {

/// Returns a PNG picture. `paint` returns the colour at a point: `u` runs to the right and `v` upwards, both
/// from 0 to 1. It's called on several threads at once.
std::string PaintPng(int width, int height, const std::function<Colour(float, float)>& paint) {
    std::vector<std::byte> pixels(size_t(width) * height * 4);
    // Paint the rows from bottom to top, as EncodePngPicture() expects them.
    const auto paintRow = [&](int y) {
        std::byte* nextByte = &pixels[size_t(y) * width * 4];
        for (int x = 0; x < width; ++x) {
            const Colour colour = paint((x + 0.5f) / width, (y + 0.5f) / height);
            for (const float channel : {colour.r, colour.g, colour.b, colour.a}) {
                *nextByte++ = static_cast<std::byte>(std::lround(engine::Clamp01(channel) * 255));
            }
        }
    };
    ParallelFor(height, paintRow);
    return engine::EncodePngPicture(width, height, pixels.data());
}

namespace {

/// A point of the windows' texture: the index of its window, and the position within this window.
struct WindowPoint {
    int window;
    float x, y;  // 0 to 1
};

/// Finds the window at a point of the texture, which has three rows with four windows each.
WindowPoint LocateWindow(float u, float v) {
    const int row = std::clamp(static_cast<int>((1 - v) * 3), 0, 2);
    return {row * 4 + std::min(static_cast<int>(u * 4), 3), std::fmod(u * 4, 1.0f), std::fmod(v * 3, 1.0f)};
}

/// Returns 1 for points in the rectangle, 0 outside, and a value in between near its edges.
float RectangleMask(float x, float y, float left, float right, float bottom, float top) {
    const float softness = 0.015f;
    return SmoothStep(left - softness, left + softness, x) *
           SmoothStep(right + softness, right - softness, x) *
           SmoothStep(bottom - softness, bottom + softness, y) *
           SmoothStep(top + softness, top - softness, y);
}

/// Returns 1 for points in the disc, 0 outside, and a value in between near its edge.
float DiscMask(float x, float y, float middleX, float middleY, float radius) {
    return SmoothStep(radius * 1.15f, radius * 0.85f, std::hypot(x - middleX, y - middleY));
}

/// The things that differ at random between the lit rooms. Picture and ShelfHeight share a random number.
enum class RoomTrait : uint32_t {
    LampX = 1,
    LampY = 2,
    ShelfX = 3,
    Picture = 4,
    ShelfHeight = 4,
    Plant = 5,
    CurtainWidth = 6,
    Shelf = 7,
    CurtainColour = 8,
    LampColour = 9,
    WallColour = 10
};

/// Returns a random number from 0 to 1, which is always the same for this window and this trait.
float WindowRandom(const WindowPoint& point, RoomTrait trait) {
    return Random(static_cast<uint32_t>(point.window) * 71 + static_cast<uint32_t>(trait));
}

/// Indices of the window behind which somebody watches a film, and of the one with a cat on its sill.
constexpr int FilmWindow = 5, CatWindow = 2;

/// Returns the colour of a room's wall at a point, or of the lamp in front of it. The wall gets darker with
/// the distance from the lamp.
Colour WallInLamplight(const WindowPoint& point) {
    // In one room, somebody watches a film in the dark. Its only light is the blue one from the screen.
    const bool isLitByFilm = point.window == FilmWindow;
    // Some lamps are yellow, some nearly white.
    const Colour lamp = isLitByFilm ? Colour{0.62f, 0.78f, 1.0f, 1}
                                    : Lerp(Colour{1.0f, 0.78f, 0.46f, 1}, Colour{1.0f, 0.92f, 0.74f, 1},
                                           WindowRandom(point, RoomTrait::LampColour));
    const Colour wall = isLitByFilm ? Colour{0.20f, 0.26f, 0.42f, 1}
                                    : Lerp(Colour{0.62f, 0.34f, 0.16f, 1}, Colour{0.66f, 0.46f, 0.28f, 1},
                                           WindowRandom(point, RoomTrait::WallColour));

    const float lampX = 0.3f + 0.4f * WindowRandom(point, RoomTrait::LampX),
                lampY = 0.58f + 0.2f * WindowRandom(point, RoomTrait::LampY);
    const float squaredDistance =
        (point.x - lampX) * (point.x - lampX) + (point.y - lampY) * (point.y - lampY) * 0.7f;
    const Colour litWall = Lerp(wall, lamp, std::exp(-5 * squaredDistance));
    if (isLitByFilm) return litWall;  // there is no lamp
    return Lerp(litWall, {1, 0.97f, 0.85f, 1}, DiscMask(point.x, point.y, lampX, lampY, 0.07f));
}

/// Returns how much of a point is covered by dark things in front of the light, from 0 (nothing) to 1. They
/// are a shelf, and on the sill a plant or a cat. `shelfLeft`: x at which the shelf begins.
float DarkShapes(const WindowPoint& point, float shelfLeft) {
    const bool hasShelf = WindowRandom(point, RoomTrait::Shelf) > 0.3f,
               hasPlant = WindowRandom(point, RoomTrait::Plant) > 0.5f, hasCat = point.window == CatWindow;
    const float shelf = RectangleMask(point.x, point.y, shelfLeft, shelfLeft + 0.26f, -0.1f,
                                      0.30f + 0.2f * WindowRandom(point, RoomTrait::ShelfHeight));
    const float plant = std::max(RectangleMask(point.x, point.y, 0.58f, 0.70f, -0.1f, 0.13f),
                                 DiscMask(point.x, point.y, 0.64f, 0.24f, 0.13f));
    const float ears = std::max(DiscMask(point.x, point.y, 0.315f, 0.275f, 0.03f),
                                DiscMask(point.x, point.y, 0.385f, 0.275f, 0.03f));
    const float cat = std::max({DiscMask(point.x, point.y, 0.35f, 0.06f, 0.11f),
                                DiscMask(point.x, point.y, 0.35f, 0.21f, 0.065f), ears});
    return std::max({shelf * hasShelf, plant * hasPlant, cat * hasCat});
}

/// Returns the colour at a point of a lit window: the wall in the light of a lamp, dark things in front of
/// it, and curtains.
Colour LitRoom(const WindowPoint& point) {
    Colour colour = WallInLamplight(point);

    // Some rooms have a picture on the wall. The farther left the shelf is, the farther right is the picture.
    const float shelfLeft = 0.12f + 0.5f * WindowRandom(point, RoomTrait::ShelfX);
    const bool hasPicture = WindowRandom(point, RoomTrait::Picture) > 0.4f;
    const float picture =
        RectangleMask(point.x, point.y, 0.62f - shelfLeft * 0.4f, 0.80f - shelfLeft * 0.4f, 0.60f, 0.78f);
    colour = Lerp(colour, colour * 0.62f, picture * hasPicture);

    colour = Lerp(colour, colour * 0.3f, DarkShapes(point, shelfLeft));

    // Curtains in folds, which are open more or less wide.
    const Colour cloths[] = {{0.86f, 0.52f, 0.30f, 1},
                             {0.94f, 0.80f, 0.58f, 1},
                             {0.72f, 0.34f, 0.26f, 1},
                             {0.66f, 0.62f, 0.42f, 1}};
    const Colour cloth = cloths[static_cast<size_t>(WindowRandom(point, RoomTrait::CurtainColour) * 3.99f)];
    const float curtainWidth =
        0.14f + 0.20f * WindowRandom(point, RoomTrait::CurtainWidth) + 0.05f * std::sin(point.y * 5);
    const float folds = 0.78f + 0.22f * std::sin(point.x * 95);
    const float edgeDistance = std::min(point.x, 1 - point.x);
    const float curtain = 1 - SmoothStep(curtainWidth - 0.02f, curtainWidth + 0.02f, edgeDistance);
    // In the room where somebody watches a film, there is little light on the curtains.
    const float brightness = point.window == FilmWindow ? 0.5f : 1;
    return Lerp(colour, cloth * folds * brightness, curtain * 0.85f);
}

/// The stone at a point of a texture. `jointDistance`: distance from the point to the nearest joint, in
/// metres. `stone`: number that identifies the stone.
struct StonePoint {
    float jointDistance;
    uint32_t stone;
};

/// Returns the stone at the point (`x`, `y`), in metres. The stones are about `stoneWidth` metres wide and
/// `stoneHeight` metres high, in rows with shifted joints. The larger `widthSpread` is, the more their widths
/// differ. The pattern repeats every `textureWidth` metres, like the texture.
StonePoint LocateStone(float x, float y, float textureWidth, float stoneHeight, float stoneWidth,
                       float widthSpread) {
    const int row = static_cast<int>(std::floor(y / stoneHeight));
    // Each row of each texture has other random numbers.
    const auto seed = static_cast<uint32_t>(row * 61 + static_cast<int>(textureWidth * 10));
    const int stonesInRow = std::max(1, static_cast<int>(std::lround(textureWidth / stoneWidth)));
    // The texture repeats, so stone `number` looks the same as stone `number + stonesInRow`.
    const auto wrap = [&](int number) { return (number % stonesInRow + stonesInRow) % stonesInRow; };
    // Returns the x at which a stone begins: its regular position, shifted at random.
    const auto stoneLeft = [&](int number) {
        const int wrapped = wrap(number);
        return stoneWidth * (static_cast<float>(number) +
                             widthSpread * (Random(seed * 131 + static_cast<uint32_t>(wrapped)) - 0.5f));
    };

    // Each row begins at another x. Start with the stone that would be here if no joint were shifted. If its
    // joint is shifted past the point, the point is in the stone next to it.
    const float xInRow = x + stoneWidth * (0.5f * (row % 2) + 0.3f * Random(seed));
    int number = static_cast<int>(std::floor(xInRow / stoneWidth));
    if (xInRow < stoneLeft(number)) --number;
    if (xInRow >= stoneLeft(number + 1)) ++number;

    const float yInRow = y - row * stoneHeight;
    const float jointDistance =
        std::min({xInRow - stoneLeft(number), stoneLeft(number + 1) - xInRow, yInRow, stoneHeight - yInRow});
    return {jointDistance, seed * 977 + static_cast<uint32_t>(wrap(number))};
}

/// Returns the colour of worn stones with fine joints. It is light grey, so that vertex colours can tint it.
/// `halfJoint`: half the width of a joint, in metres. The larger `shadeSpread` is, the more the stones'
/// shades differ.
Colour StoneColour(const StonePoint& point, float halfJoint, float u, float v, float shadeSpread) {
    // Each stone has its own shade.
    const float shade = 1 - shadeSpread * 0.5f + shadeSpread * Random(point.stone),
                warmth = (Random(point.stone + 3) - 0.5f) * shadeSpread * 0.3f;

    // Add a fine grain of waves and noise, which continues without a seam where the texture repeats.
    const float grain =
        0.018f * std::sin(FullCircle * (7 * u + 3 * std::sin(FullCircle * 2 * v))) *
            std::sin(FullCircle * (5 * v + 2 * std::sin(FullCircle * 3 * u))) +
        0.030f * (Random(static_cast<uint32_t>(u * 1024) * 7919 + static_cast<uint32_t>(v * 1024) * 104729) -
                  0.5f);

    // Make the edges of the stones look rounded. Towards the joint, they first get a little brighter, then
    // dark.
    const float edgeShade = 0.70f +
                            0.30f * SmoothStep(halfJoint * 0.4f, halfJoint * 1.6f, point.jointDistance) +
                            0.03f * Falloff(point.jointDistance - halfJoint * 2.4f, halfJoint * 1.6f);

    const float brightness = (0.86f * shade + grain) * edgeShade;
    return {brightness * (1 + warmth), brightness, brightness * (1 - warmth), 1};
}

}  // namespace

/// Returns the colour at a point of the windows' texture for the panes. Dark windows reflect the sky. Lit
/// ones are nearly black here: their colours come from WindowLight(), which is added.
Colour WindowPane(float u, float v) {
    const WindowPoint point = LocateWindow(u, v);
    if (point.window < FirstDarkWindow) return {0.16f, 0.12f, 0.10f, 1};
    return Lerp(Colour{0.16f, 0.18f, 0.26f, 1}, Colour{0.36f, 0.38f, 0.52f, 1},
                SmoothStep(0.2f, 0.9f, point.y - 0.3f * point.x));
}

/// Returns the colour at a point of the windows' texture for the light from the rooms, which is added to
/// WindowPane().
Colour WindowLight(float u, float v) {
    const WindowPoint point = LocateWindow(u, v);
    if (point.window >= FirstDarkWindow) return {0.03f, 0.03f, 0.04f, 1};
    return LitRoom(point);
}

/// Returns the colour at a point of a texture with rows of stone slabs.
Colour Paving(float u, float v) {
    constexpr float Width = PavingTextureWidth;
    const StonePoint point = LocateStone(u * Width, v * Width, Width, /*stoneHeight=*/0.40f,
                                         /*stoneWidth=*/0.60f, /*widthSpread=*/0.45f);
    return StoneColour(point, /*halfJoint=*/0.008f, u, v, /*shadeSpread=*/0.14f);
}

/// Returns the colour at a point of a texture with rows of small paving stones.
Colour Cobbles(float u, float v) {
    constexpr float Width = CobblesTextureWidth;
    const StonePoint point = LocateStone(u * Width, v * Width, Width, /*stoneHeight=*/0.12f,
                                         /*stoneWidth=*/0.15f, /*widthSpread=*/0.25f);
    return StoneColour(point, /*halfJoint=*/0.009f, u, v, /*shadeSpread=*/0.24f);
}

/// Returns the colour at a point of the texture for the theatre's stands. The texture shows one step, on
/// which three people sit side by side.
Colour Terrace(float u, float v) {
    // The lowest part of the texture is the step's dark front. Above it are the bright edge, and the boards
    // on which people sit. The boards have a joint in the middle of each person's place.
    const float front = 1 - SmoothStep(0.24f, 0.30f, v), edge = Falloff(v - 0.34f, 0.07f),
                joint = Falloff(std::fmod(u * 3, 1.0f) - 0.5f, 0.05f);
    const float brightness = Lerp(0.86f, 0.46f, front) + 0.14f * edge - 0.10f * joint * (1 - front);
    return {brightness, brightness * 0.98f, brightness * 0.95f, 1};
}

}  // namespace content
