#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/Vector.h"
#include "engine/ui/CanvasMesh.h"

namespace engine {
class Texture;
}
namespace engine::ui {
class Canvas;
}

/// Draws overlay canvases into memory, pixel by pixel as a graphics card would, so that tests can check them.
class Painter {
public:
    Painter(int width, int height, engine::Colour background);

    /// Draws all canvases as they are after the last frame.
    void PaintCanvases();
    /// Returns the colour of a pixel, counted from the lower left corner.
    engine::Colour At(int x, int y) const;
    void Save(const std::string& path) const;

private:
    void Paint(const engine::ui::Canvas& canvas);
    void Triangle(const engine::ui::CanvasVertex (&corners)[3], const engine::Texture& texture);

    int m_width, m_height;
    std::vector<engine::Colour> m_pixels;
};
