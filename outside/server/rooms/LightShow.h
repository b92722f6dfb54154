#pragma once

#include <string>

namespace outside::rooms {

/// Draws the pictures of a small light show: beams that swing over a stage, and flare up with the music.
class LightShow {
public:
    static constexpr int Width = 320, Height = 180;

    /// Returns the picture at this time: luma, then blue and red chroma in turn for every two by two pixels.
    /// `loudness` is that of the music, from 0 to 1. The result is valid until the next call.
    const std::string& Paint(double seconds, float loudness);

private:
    static constexpr int Columns = Width / 2, Rows = Height / 2;

    void PaintBackground();
    void AddBeams(double seconds);
    void AddSparks(double seconds);
    void AddSpark(float x, float y, float size, float brightness);
    void ConvertLights();
    void WriteLuma();

    struct Light {
        float red = 0, green = 0, blue = 0;
    };
    /// Light of each block of two by two pixels.
    Light m_lights[Rows][Columns];
    /// Brightness of each block in the picture: 0 is black, and from 255 on, it is white.
    float m_lumas[Rows][Columns];
    std::string m_picture;
    /// Additional brightness that follows the music, from 0 to 1. It fades more slowly than the sound.
    float m_flare = 0;
};

}  // namespace outside::rooms
