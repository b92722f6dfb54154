#include "tests/engine/ui/Painter.h"

#include <algorithm>
#include <cmath>
#include <fstream>

#include "engine/render/Texture.h"
#include "engine/ui/Atlas.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasDrawing.h"

using namespace engine;
using namespace engine::ui;

Painter::Painter(int width, int height, Colour background)
    : m_width(width), m_height(height), m_pixels(static_cast<size_t>(width) * height, background) {}

Colour Painter::At(int x, int y) const { return m_pixels.at(static_cast<size_t>(y) * m_width + x); }

void Painter::PaintCanvases() {
    for (const Canvas* canvas : Canvas::Roots()) {
        if (canvas->Mode() == CanvasMode::ScreenOverlay) Paint(*canvas);
    }
}

void Painter::Paint(const Canvas& canvas) {
    const Matrix& place = canvas.Rectangle().WorldMatrix();
    for (const auto& chunk : canvas.Drawing().Chunks()) {
        if (chunk->nestedCanvas) Paint(*chunk->nestedCanvas);
        const Texture& texture = chunk->texture ? *chunk->texture : *Atlas::Shared().Texture();
        for (size_t i = 0; i + 2 < chunk->mesh.indices.size(); i += 3) {
            CanvasVertex corners[3];
            for (size_t k = 0; k < 3; ++k) {
                corners[k] = chunk->mesh.vertices[chunk->mesh.indices[i + k]];
                corners[k].position = place.TransformPoint(corners[k].position);
            }
            Triangle(corners, texture);
        }
    }
}

namespace {

float Edge(Vector3 a, Vector3 b, float x, float y) {
    return (b.x - a.x) * (y - a.y) - (b.y - a.y) * (x - a.x);
}

/// Returns whether a triangle draws the pixels that lie exactly on its edge from `a` to `b`. If two triangles
/// share an edge, only one of them does.
bool Owns(Vector3 a, Vector3 b) { return b.y > a.y || (b.y == a.y && b.x < a.x); }

Colour Sample(const Texture& texture, Vector2 uv) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(texture.Bytes().data());
    const int width = texture.Width(), height = texture.Height();
    const float x = uv.x * static_cast<float>(width) - 0.5f, y = uv.y * static_cast<float>(height) - 0.5f;
    const int left = static_cast<int>(std::floor(x)), low = static_cast<int>(std::floor(y));
    const float fx = x - static_cast<float>(left), fy = y - static_cast<float>(low);
    const auto texel = [&](int column, int row) {
        column = std::clamp(column, 0, width - 1);
        row = std::clamp(row, 0, height - 1);
        const uint8_t* at = bytes + (static_cast<ptrdiff_t>(row) * width + column) * 4;
        return Colour{at[0] / 255.0f, at[1] / 255.0f, at[2] / 255.0f, at[3] / 255.0f};
    };
    return Lerp(Lerp(texel(left, low), texel(left + 1, low), fx),
                Lerp(texel(left, low + 1), texel(left + 1, low + 1), fx), fy);
}

}  // namespace

void Painter::Triangle(const CanvasVertex (&given)[3], const Texture& texture) {
    CanvasVertex c[3] = {given[0], given[1], given[2]};
    float area = Edge(c[0].position, c[1].position, c[2].position.x, c[2].position.y);
    if (area < 0) {
        std::swap(c[1], c[2]);
        area = -area;
    }
    if (area <= 0) return;
    const auto [lowX, highX] = std::minmax({c[0].position.x, c[1].position.x, c[2].position.x});
    const auto [lowY, highY] = std::minmax({c[0].position.y, c[1].position.y, c[2].position.y});
    const int endX = std::min(m_width, static_cast<int>(std::ceil(highX))),
              endY = std::min(m_height, static_cast<int>(std::ceil(highY)));
    for (int y = std::max(0, static_cast<int>(lowY)); y < endY; ++y) {
        for (int x = std::max(0, static_cast<int>(lowX)); x < endX; ++x) {
            float weight[3];
            bool inside = true;
            for (int i = 0; i < 3; ++i) {
                const Vector3 a = c[(i + 1) % 3].position, b = c[(i + 2) % 3].position;
                weight[i] = Edge(a, b, static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f) / area;
                inside &= weight[i] > 0 || (weight[i] == 0 && Owns(a, b));
            }
            if (!inside) continue;
            Vector2 uv;
            Colour colour{0, 0, 0, 0};
            for (int i = 0; i < 3; ++i) {
                uv += c[i].uv * weight[i];
                const Colour part = UnpackColour(c[i].colour) * weight[i];
                colour = {colour.r + part.r, colour.g + part.g, colour.b + part.b, colour.a + part.a};
            }
            const Colour source = colour * Sample(texture, uv);
            Colour& target = m_pixels[static_cast<size_t>(y) * m_width + x];
            target = {Lerp(target.r, source.r, source.a), Lerp(target.g, source.g, source.a),
                      Lerp(target.b, source.b, source.a), 1};
        }
    }
}

void Painter::Save(const std::string& path) const {
    Texture picture(m_width, m_height);
    picture.SetPixels(0, 0, m_width, m_height, m_pixels);
    std::ofstream(path, std::ios::binary) << picture.EncodePng();
}
