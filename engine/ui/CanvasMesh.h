#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/Vector.h"

namespace engine::ui {

/// Four bytes, red first in memory. Each part is held within 0 and 1 and rounded, halves to even.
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

/// Collects shapes and then fills a mesh with them.
class VertexBuilder {
public:
    void AddVertex(Vector3 position, uint32_t colour, Vector2 uv = {}) {
        m_mesh.vertices.push_back({position, colour, uv});
    }
    void AddVertex(Vector3 position, Colour colour, Vector2 uv = {}) {
        AddVertex(position, PackColour(colour), uv);
    }
    /// By the number of each vertex, in the order added.
    void AddTriangle(uint32_t a, uint32_t b, uint32_t c) {
        m_mesh.indices.insert(m_mesh.indices.end(), {a, b, c});
    }
    void AddQuad(const Rectangle& place, uint32_t colour, const Rectangle& uv = {});

    size_t VertexCount() const { return m_mesh.vertices.size(); }
    CanvasMesh& Mesh() { return m_mesh; }
    /// Replaces the mesh's content and keeps its memory.
    void FillMesh(CanvasMesh& mesh) const;
    void Clear() { m_mesh.Clear(); }

private:
    CanvasMesh m_mesh;
};

}  // namespace engine::ui
