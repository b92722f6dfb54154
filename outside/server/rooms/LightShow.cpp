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
    m_flare = std::max(m_flare * 0.88f, std::min(loudness * 5, 1.0f));
    const float strength = 0.35f + 0.75f * m_flare;
    constexpr float Shape = static_cast<float>(Width) / Height;

    for (int row = 0; row < Rows; ++row) {
        const float y = (static_cast<float>(row) + 0.5f) / Rows;
        const float dusk = y < Floor ? 0.10f * y : 0.05f;
        for (Light& light : m_lights[row]) light = {0.5f * dusk + 0.02f, 0.4f * dusk + 0.02f, dusk + 0.05f};
    }
    for (const Beam& beam : Beams) {
        const float swing = beam.reach * static_cast<float>(std::sin(seconds * beam.pace + beam.phase));
        const float across = std::cos(swing), along = std::sin(swing);
        for (int row = 0; row < Rows; ++row) {
            const float y = (static_cast<float>(row) + 0.5f) / Rows;
            // Above the stage, the beam is a cone of haze. On the stage, it is a pool of light.
            const float depth = std::min(y, Floor + 0.1f) + 0.06f;
            const float middle = beam.place * Shape + depth * along / across;
            const float width = y < Floor ? 0.02f + 0.10f * depth : 0.20f;
            const float pool = (y - Floor - 0.1f) / 0.06f;
            const float bright = strength * (y < Floor ? 0.75f - 0.45f * y : 1.1f * Falloff(pool));
            for (int column = 0; column < Columns; ++column) {
                const float x = (static_cast<float>(column) + 0.5f) / Rows;
                const float glow = bright * Falloff((x - middle) / width);
                Light& light = m_lights[row][column];
                light.red += beam.red * glow;
                light.green += beam.green * glow;
                light.blue += beam.blue * glow;
            }
        }
    }
    // Golden sparks rise from the floor.
    for (int i = 0; i < Sparks; ++i) {
        const double own = i * 0.618034,
                     rise = std::fmod(seconds * (0.05 + 0.04 * std::fmod(own * 7, 1)) + own, 1);
        const double sway = 0.02 * std::sin(seconds * 0.9 + i);
        const float x = static_cast<float>((std::fmod(own * 3, 1) + sway) * Columns);
        const float y = static_cast<float>((Floor + 0.1 - rise * 0.9) * Rows);
        const float shine = 0.9f * static_cast<float>(std::sin(rise * 3.14159)) * (0.4f + m_flare);
        const float size = 0.7f + 0.5f * static_cast<float>(std::fmod(own * 5, 1));
        for (int row = std::max(static_cast<int>(y) - 3, 0); row < std::min(static_cast<int>(y) + 4, Rows);
             ++row) {
            for (int column = std::max(static_cast<int>(x) - 3, 0);
                 column < std::min(static_cast<int>(x) + 4, Columns); ++column) {
                const float aside = std::hypot(static_cast<float>(column) - x, static_cast<float>(row) - y);
                const float part = shine * std::max(Falloff(aside / size) - 0.01f, 0.0f);
                Light& light = m_lights[row][column];
                light.red += part;
                light.green += 0.8f * part;
                light.blue += 0.4f * part;
            }
        }
    }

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
            light.green = luma;
        }
    }
    // Luma needs the full resolution, so interpolate it between the blocks in `m_lights`. Their `green`
    // contains their luma now.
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
    return m_picture;
}

}  // namespace outside::rooms
