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
/// Height at which the wall ends and the stage begins, from 0 (top) to 1 (bottom).
constexpr float Floor = 0.78f;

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
    ConvertToPicture();
    return m_picture;
}

/// Replaces the last picture by the dark wall and the stage.
void LightShow::PaintBackground() {
    for (int row = 0; row < Rows; ++row) {
        const float y = (static_cast<float>(row) + 0.5f) / Rows;
        const float dusk = y < Floor ? 0.10f * y : 0.05f;
        for (Light& light : m_lights[row]) light = {0.5f * dusk + 0.02f, 0.4f * dusk + 0.02f, dusk + 0.05f};
    }
}

void LightShow::AddBeams(double seconds) {
    // Positions are fractions of the picture's height, so the right edge is at this x.
    constexpr float AspectRatio = static_cast<float>(Width) / Height;
    const float strength = 0.35f + 0.75f * m_flare;

    for (const Beam& beam : Beams) {
        const float angle = beam.reach * static_cast<float>(std::sin(seconds * beam.pace + beam.phase));
        const float cosine = std::cos(angle), sine = std::sin(angle);
        for (int row = 0; row < Rows; ++row) {
            const float y = (static_cast<float>(row) + 0.5f) / Rows;
            const bool isAboveStage = y < Floor;
            // Above the stage, the beam is a cone of haze. On the stage, it is a pool of light.
            const float depth = std::min(y, Floor + 0.1f) + 0.06f;
            // The beam's x in this row.
            const float middle = beam.place * AspectRatio + depth * sine / cosine;
            const float width = isAboveStage ? 0.02f + 0.10f * depth : 0.20f;
            const float fromPoolMiddle = (y - Floor - 0.1f) / 0.06f;
            const float brightness =
                strength * (isAboveStage ? 0.75f - 0.45f * y : 1.1f * Falloff(fromPoolMiddle));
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

/// Adds golden sparks that rise from the floor.
void LightShow::AddSparks(double seconds) {
    for (int i = 0; i < Sparks; ++i) {
        // The fractional parts of this number's multiples give each spark a speed, place and size of its own.
        const double seed = i * 0.618034;
        // How far the spark has risen, from 0 to 1. Then it starts again.
        const double speed = 0.05 + 0.04 * std::fmod(seed * 7, 1);
        const double rise = std::fmod(seconds * speed + seed, 1);
        const double sway = 0.02 * std::sin(seconds * 0.9 + i);
        const float x = static_cast<float>((std::fmod(seed * 3, 1) + sway) * Columns);
        const float y = static_cast<float>((Floor + 0.1 - rise * 0.9) * Rows);
        const float shine = 0.9f * static_cast<float>(std::sin(rise * 3.14159)) * (0.4f + m_flare);
        const float size = 0.7f + 0.5f * static_cast<float>(std::fmod(seed * 5, 1));

        // Only the three blocks on each side get visible light from the spark.
        const int left = std::max(static_cast<int>(x) - 3, 0);
        const int right = std::min(static_cast<int>(x) + 4, Columns);
        const int top = std::max(static_cast<int>(y) - 3, 0);
        const int bottom = std::min(static_cast<int>(y) + 4, Rows);
        for (int row = top; row < bottom; ++row) {
            for (int column = left; column < right; ++column) {
                const float distance =
                    std::hypot(static_cast<float>(column) - x, static_cast<float>(row) - y);
                const float glow = shine * std::max(Falloff(distance / size) - 0.01f, 0.0f);
                Light& light = m_lights[row][column];
                light.red += glow;
                light.green += 0.8f * glow;
                light.blue += 0.4f * glow;
            }
        }
    }
}

/// Converts `m_lights` to luma and chroma in `m_picture`.
void LightShow::ConvertToPicture() {
    constexpr size_t Pixels = static_cast<size_t>(Width) * Height;
    m_picture.resize(Pixels + Pixels / 2);

    // Write the chroma, which has one value of each kind for each block. It follows the luma in the picture.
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
            // The colours aren't needed any more. Keep the luma in `green` for the next loop.
            light.green = luma;
        }
    }

    // Luma needs the full resolution, so interpolate it between the blocks in `m_lights`.
    for (int y = 0; y < Height; ++y) {
        const int row = std::min(y / 2, Rows - 2);
        const float down = static_cast<float>(y) / 2 - static_cast<float>(row);
        for (int x = 0; x < Width; ++x) {
            const int column = std::min(x / 2, Columns - 2);
            const float right = static_cast<float>(x) / 2 - static_cast<float>(column);
            const Light* upper = &m_lights[row][column];
            const Light* lower = &m_lights[row + 1][column];
            const float top = upper[0].green + (upper[1].green - upper[0].green) * right;
            const float bottom = lower[0].green + (lower[1].green - lower[0].green) * right;
            m_picture[static_cast<size_t>(y) * Width + static_cast<size_t>(x)] =
                Byte(top + (bottom - top) * down);
        }
    }
}

}  // namespace outside::rooms
