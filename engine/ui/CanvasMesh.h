#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"

namespace engine::ui {

/// Packs a colour into four bytes, red first in memory. Each channel is limited to the range from 0 to 1 and
/// rounded to the nearest byte, halves to even.
uint32_t PackColour(Colour colour);
Colour UnpackColour(uint32_t packed);

struct CanvasVertex {
    Vector3 position;
    uint32_t colour = 0xFFFFFFFF;
    Vector2 uv;
};

/// Triangles that a CanvasRenderer draws, in the space of its rectangle.
struct CanvasMesh {
    std::vector<CanvasVertex> vertices;
    std::vector<uint32_t> indices;

    bool Empty() const { return indices.empty(); }
    void Clear() {
        vertices.clear();
        indices.clear();
    }
};

/// Collects vertices and triangles, and copies them to a mesh.
class VertexBuilder {
public:
    void AddVertex(Vector3 position, uint32_t colour, Vector2 uv = {}) {
        m_mesh.vertices.push_back({position, colour, uv});
    }
    void AddVertex(Vector3 position, Colour colour, Vector2 uv = {}) {
        AddVertex(position, PackColour(colour), uv);
    }
    /// Adds a triangle. `a`, `b` and `c` are the indices of its vertices; the vertex that was added first has
    /// index 0.
    void AddTriangle(uint32_t a, uint32_t b, uint32_t c) {
        m_mesh.indices.insert(m_mesh.indices.end(), {a, b, c});
    }
    void AddQuad(const Rectangle& place, uint32_t colour, const Rectangle& uv = {});

    size_t VertexCount() const { return m_mesh.vertices.size(); }
    CanvasMesh& Mesh() { return m_mesh; }
    /// Copies the collected vertices and triangles to `mesh`. Replaces its content, but reuses its memory.
    void FillMesh(CanvasMesh& mesh) const;
    void Clear() { m_mesh.Clear(); }

private:
    CanvasMesh m_mesh;
};

}  // namespace engine::ui
