#pragma once

#include <string>

namespace outside::rooms {

/// The pictures of a little show: beams that swing over a stage, and flare up with the music.
class Show {
public:
    static constexpr int Width = 320, Height = 180;

    /// Luma, then blue and red in turn for every two by two pixels. `loudness` is that of the music, 0 to 1.
    const std::string& Paint(double seconds, float loudness);

private:
    static constexpr int Columns = Width / 2, Rows = Height / 2;

    struct Light {
        float red = 0, green = 0, blue = 0;
    };
    /// One for two by two pixels.
    Light m_lights[Rows][Columns];
    std::string m_picture;
    /// The flare dies away more slowly than the sound.
    float m_flare = 0;
};

}  // namespace outside::rooms
