#include "outside/server/rooms/LightShow.h"

#include <algorithm>
#include <cmath>

namespace outside::rooms {

namespace {

struct Beam {
    /// `place`: where the lamp hangs, from 0 (left) to 1 (right). `reach`: widest angle to which the beam
    /// swings, in radians. `pace` and `phase`: speed of the swing in radians per second, and where it begins.
    float place, reach, pace, phase;
    float red, green, blue;
};
constexpr Beam Beams[] = {{0.10f, 0.50f, 0.61f, 0.0f, 1.00f, 0.55f, 0.20f},
                          {0.30f, 0.42f, 0.83f, 1.9f, 0.95f, 0.25f, 0.45f},
                          {0.50f, 0.55f, 0.47f, 3.1f, 0.35f, 0.60f, 1.00f},
                          {0.70f, 0.42f, 0.71f, 4.4f, 0.55f, 0.30f, 0.95f},
                          {0.90f, 0.50f, 0.56f, 5.2f, 0.20f, 0.85f, 0.65f}};
constexpr int Sparks = 28;
/// The picture's height at which the wall ends and the stage begins, from 0 (top) to 1 (bottom).
constexpr float StageTop = 0.78f;

/// Returns the height of a bell curve: 1 at distance 0, 0.25 at distance 1, and nearly 0 from distance 3 on.
float Falloff(float distance) {
    const float fall = 1 + distance * distance;
    return 1 / (fall * fall);
}

char Byte(float value) { return static_cast<char>(static_cast<int>(std::clamp(value, 0.0f, 255.0f))); }

}  // namespace

const std::string& LightShow::Paint(double seconds, float loudness) {
    // With the music, the light flares up at once. Then it fades slowly.
    m_flare = std::max(m_flare * 0.88f, std::min(loudness * 5, 1.0f));
    PaintBackground();
    AddBeams(seconds);
    AddSparks(seconds);
    ConvertLights();
    WriteLuma();
    return m_picture;
}

/// Replaces the last picture's lights by a dark bluish wall, which gets brighter downwards, and the stage.
void LightShow::PaintBackground() {
    for (int row = 0; row < Rows; ++row) {
        const float y = (static_cast<float>(row) + 0.5f) / Rows;
        const bool isWall = y < StageTop;
        const float glow = isWall ? 0.10f * y : 0.05f;
        for (Light& light : m_lights[row]) light = {0.5f * glow + 0.02f, 0.4f * glow + 0.02f, glow + 0.05f};
    }
}

/// Adds the light of all lamps: cones in the air, and pools of light on the stage.
void LightShow::AddBeams(double seconds) {
    // All lengths here are fractions of the picture's height. So x goes from 0 to the aspect ratio.
    constexpr float AspectRatio = static_cast<float>(Width) / Height;
    // The lamps hang above the picture. `PoolOffset`: how far the middle of a pool of light is below the
    // stage's top.
    constexpr float LampHeight = 0.06f, PoolOffset = 0.1f, PoolRadius = 0.06f;
    const float strength = 0.35f + 0.75f * m_flare;

    for (const Beam& beam : Beams) {
        const float angle = beam.reach * static_cast<float>(std::sin(seconds * beam.pace + beam.phase));
        const float cosine = std::cos(angle), sine = std::sin(angle);
        for (int row = 0; row < Rows; ++row) {
            const float y = (static_cast<float>(row) + 0.5f) / Rows;
            const float belowLamp = std::min(y, StageTop + PoolOffset) + LampHeight;
            // The beam's x in this row.
            const float middle = beam.place * AspectRatio + belowLamp * sine / cosine;
            // Above the stage, the beam is a cone, which gets wider and darker on its way down.
            float width = 0.02f + 0.10f * belowLamp;
            float brightness = strength * (0.75f - 0.45f * y);
            const bool isOnStage = y >= StageTop;
            if (isOnStage) {
                const float fromPoolMiddle = (y - StageTop - PoolOffset) / PoolRadius;
                width = 0.20f;
                brightness = strength * (1.1f * Falloff(fromPoolMiddle));
            }
            for (int column = 0; column < Columns; ++column) {
                const float x = (static_cast<float>(column) + 0.5f) / Rows;
                const float glow = brightness * Falloff((x - middle) / width);
                Light& light = m_lights[row][column];
                light.red += beam.red * glow;
                light.green += beam.green * glow;
                light.blue += beam.blue * glow;
            }
        }
    }
}

/// Adds sparks that rise from the stage.
void LightShow::AddSparks(double seconds) {
    for (int i = 0; i < Sparks; ++i) {
        // Multiples of the golden ratio have well-mixed fractional parts, so each spark gets a speed, place
        // and size of its own.
        constexpr double GoldenRatio = 0.618034;
        const double seed = i * GoldenRatio;
        const double speed = 0.05 + 0.04 * std::fmod(seed * 7, 1);
        // How far the spark has risen, from 0 to 1. Then it starts again.
        const double rise = std::fmod(seconds * speed + seed, 1);
        const double sway = 0.02 * std::sin(seconds * 0.9 + i);
        const float x = static_cast<float>((std::fmod(seed * 3, 1) + sway) * Columns);
        const float y = static_cast<float>((StageTop + 0.1 - rise * 0.9) * Rows);
        // Sparks appear and disappear softly.
        const float brightness = 0.9f * static_cast<float>(std::sin(rise * 3.14159)) * (0.4f + m_flare);
        const float size = 0.7f + 0.5f * static_cast<float>(std::fmod(seed * 5, 1));
        AddSpark(x, y, size, brightness);
    }
}

/// Adds the light of one spark. `x`, `y` and `size` are in blocks of `m_lights`.
void LightShow::AddSpark(float x, float y, float size, float brightness) {
    // The light reaches this many blocks to each side. At that distance, Falloff() still returns about
    // `EdgeGlow`. Subtract it, or the light would have a visible edge.
    constexpr int Reach = 3;
    constexpr float EdgeGlow = 0.01f;
    const int left = std::max(static_cast<int>(x) - Reach, 0);
    const int right = std::min(static_cast<int>(x) + Reach + 1, Columns);
    const int top = std::max(static_cast<int>(y) - Reach, 0);
    const int bottom = std::min(static_cast<int>(y) + Reach + 1, Rows);
    for (int row = top; row < bottom; ++row) {
        for (int column = left; column < right; ++column) {
            const float distance = std::hypot(static_cast<float>(column) - x, static_cast<float>(row) - y);
            const float glow = brightness * std::max(Falloff(distance / size) - EdgeGlow, 0.0f);
            // Sparks are golden.
            Light& light = m_lights[row][column];
            light.red += glow;
            light.green += 0.8f * glow;
            light.blue += 0.4f * glow;
        }
    }
}

/// Converts `m_lights` to luma and chroma. Writes the chroma to the picture, but the luma only to `m_lumas`,
/// from which WriteLuma() calculates each pixel.
void LightShow::ConvertLights() {
    // In the picture, the luma of all pixels comes first. Then each block has a blue and a red chroma value.
    constexpr size_t Pixels = static_cast<size_t>(Width) * Height;
    m_picture.resize(Pixels + Pixels / 2);
    for (int row = 0; row < Rows; ++row) {
        for (int column = 0; column < Columns; ++column) {
            Light& light = m_lights[row][column];
            // Compress strong light, so that it turns white instead of being clipped.
            for (float* part : {&light.red, &light.green, &light.blue})
                *part = 255 * *part / (0.35f + *part) * 1.2f;
            const float luma = 0.299f * light.red + 0.587f * light.green + 0.114f * light.blue;
            const size_t chroma = Pixels + static_cast<size_t>(row) * Width + 2 * static_cast<size_t>(column);
            m_picture[chroma] = Byte(128 + 0.564f * (light.blue - luma));
            m_picture[chroma + 1] = Byte(128 + 0.713f * (light.red - luma));
            m_lumas[row][column] = luma;
        }
    }
}

/// Writes the luma of each pixel to the picture. `m_lumas` has only one value for each block of two by two
/// pixels, so this function interpolates between the blocks.
void LightShow::WriteLuma() {
    for (int y = 0; y < Height; ++y) {
        // Below the last row there is none to interpolate with. Go on with the change from the row before.
        const int row = std::min(y / 2, Rows - 2);
        const float lowerShare = static_cast<float>(y) / 2 - static_cast<float>(row);
        for (int x = 0; x < Width; ++x) {
            const int column = std::min(x / 2, Columns - 2);
            const float rightShare = static_cast<float>(x) / 2 - static_cast<float>(column);
            const float* upper = &m_lumas[row][column];
            const float* lower = &m_lumas[row + 1][column];
            const float top = upper[0] + (upper[1] - upper[0]) * rightShare;
            const float bottom = lower[0] + (lower[1] - lower[0]) * rightShare;
            m_picture[static_cast<size_t>(y) * Width + static_cast<size_t>(x)] =
                Byte(top + (bottom - top) * lowerShare);
        }
    }
}

}  // namespace outside::rooms
