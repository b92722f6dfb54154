#include "engine/ui/ClipMesh.h"

namespace engine::ui {

namespace {

/// What is left of a triangle after clipping. Cuts by four edges leave at most seven corners.
struct Polygon {
    static constexpr int MostCorners = 8;
    CanvasVertex corners[MostCorners];
    int count = 0;

    void Add(const CanvasVertex& corner) {
        if (count < MostCorners) corners[count++] = corner;
    }
};

/// Returns the vertex at the share `t` of the way from `a` to `b`.
CanvasVertex Interpolate(const CanvasVertex& a, const CanvasVertex& b, float t) {
    const Colour colour = Lerp(UnpackColour(a.colour), UnpackColour(b.colour), t);
    return {.position = Lerp(a.position, b.position, t),
            .colour = a.colour == b.colour ? a.colour : PackColour(colour),
            .uv = a.uv + (b.uv - a.uv) * t};
}

/// Cuts off the part of the polygon beyond one edge of the clip. `distance` returns how far a position lies
/// inside that edge; beyond it, the distance is negative.
template <typename Distance>
void Cut(Polygon& polygon, Distance&& distance) {
    Polygon kept;
    for (int i = 0; i < polygon.count; ++i) {
        const CanvasVertex& a = polygon.corners[i];
        const CanvasVertex& b = polygon.corners[(i + 1) % polygon.count];
        const float distanceA = distance(a.position), distanceB = distance(b.position);
        const bool isAInside = distanceA >= 0, isBInside = distanceB >= 0;
        if (isAInside) kept.Add(a);
        // Where the side from `a` to `b` crosses the edge, there is a new corner.
        if (isAInside != isBInside) kept.Add(Interpolate(a, b, distanceA / (distanceA - distanceB)));
    }
    polygon = kept;
}

/// Returns a bit mask that tells beyond which edges of `clip` the point lies; 0 if it's inside.
int OutsideMask(Vector3 p, const Rectangle& clip) {
    return (p.x < clip.x) | (p.x > clip.Right()) << 1 | (p.y < clip.y) << 2 | (p.y > clip.Top()) << 3;
}

}  // namespace

void ClipTriangles(CanvasMesh& mesh, uint32_t first, std::span<const uint32_t> indices,
                   const Rectangle& clip) {
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
        const uint32_t triangle[3] = {first + indices[i], first + indices[i + 1], first + indices[i + 2]};
        int outsideMasks[3];
        for (int k = 0; k < 3; ++k) outsideMasks[k] = OutsideMask(mesh.vertices[triangle[k]].position, clip);

        // Leave out triangles that lie completely beyond one edge.
        const bool isBeyondOneEdge = (outsideMasks[0] & outsideMasks[1] & outsideMasks[2]) != 0;
        if (isBeyondOneEdge) continue;
        const bool isInside = (outsideMasks[0] | outsideMasks[1] | outsideMasks[2]) == 0;
        if (isInside) {
            mesh.indices.insert(mesh.indices.end(), triangle, triangle + 3);
            continue;
        }

        Polygon polygon;
        for (const uint32_t corner : triangle) polygon.Add(mesh.vertices[corner]);
        Cut(polygon, [&](Vector3 p) { return p.x - clip.x; });
        Cut(polygon, [&](Vector3 p) { return clip.Right() - p.x; });
        Cut(polygon, [&](Vector3 p) { return p.y - clip.y; });
        Cut(polygon, [&](Vector3 p) { return clip.Top() - p.y; });

        // Divide the polygon into triangles that all begin at its first corner.
        const auto start = static_cast<uint32_t>(mesh.vertices.size());
        mesh.vertices.insert(mesh.vertices.end(), polygon.corners, polygon.corners + polygon.count);
        for (uint32_t k = 2; k < static_cast<uint32_t>(polygon.count); ++k) {
            mesh.indices.insert(mesh.indices.end(), {start, start + k - 1, start + k});
        }
    }
}

}  // namespace engine::ui
