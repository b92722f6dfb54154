#include "engine/ui/ClipMesh.h"

namespace engine::ui {

namespace {

/// What is left of a triangle after clipping. Cuts by four edges leave at most seven corners.
struct Polygon {
    CanvasVertex corners[8];
    int count = 0;

    void Add(const CanvasVertex& corner) {
        if (count < 8) corners[count++] = corner;
    }
};

CanvasVertex Interpolate(const CanvasVertex& a, const CanvasVertex& b, float t) {
    const Colour colour = Lerp(UnpackColour(a.colour), UnpackColour(b.colour), t);
    return {Lerp(a.position, b.position, t), a.colour == b.colour ? a.colour : PackColour(colour),
            a.uv + (b.uv - a.uv) * t};
}

/// Cuts off the part of the polygon where `distance` is negative.
template <typename Distance>
void Cut(Polygon& polygon, Distance&& distance) {
    Polygon kept;
    for (int i = 0; i < polygon.count; ++i) {
        const CanvasVertex& a = polygon.corners[i];
        const CanvasVertex& b = polygon.corners[(i + 1) % polygon.count];
        const float da = distance(a.position), db = distance(b.position);
        if (da >= 0) kept.Add(a);
        if ((da >= 0) != (db >= 0)) kept.Add(Interpolate(a, b, da / (da - db)));
    }
    polygon = kept;
}

/// Returns a bit mask that tells beyond which edges of `clip` the point lies.
int OutsideMask(Vector3 p, const Rectangle& clip) {
    return (p.x < clip.x) | (p.x > clip.Right()) << 1 | (p.y < clip.y) << 2 | (p.y > clip.Top()) << 3;
}

}  // namespace

void ClipTriangles(CanvasMesh& mesh, uint32_t first, std::span<const uint32_t> indices,
                   const Rectangle& clip) {
    for (size_t i = 0; i + 2 < indices.size(); i += 3) {
        const uint32_t at[3] = {first + indices[i], first + indices[i + 1], first + indices[i + 2]};
        int sides[3];
        for (int k = 0; k < 3; ++k) sides[k] = OutsideMask(mesh.vertices[at[k]].position, clip);
        if (sides[0] & sides[1] & sides[2]) continue;
        if (!(sides[0] | sides[1] | sides[2])) {
            mesh.indices.insert(mesh.indices.end(), at, at + 3);
            continue;
        }
        Polygon polygon;
        for (const uint32_t corner : at) polygon.Add(mesh.vertices[corner]);
        Cut(polygon, [&](Vector3 p) { return p.x - clip.x; });
        Cut(polygon, [&](Vector3 p) { return clip.Right() - p.x; });
        Cut(polygon, [&](Vector3 p) { return p.y - clip.y; });
        Cut(polygon, [&](Vector3 p) { return clip.Top() - p.y; });
        const auto start = static_cast<uint32_t>(mesh.vertices.size());
        mesh.vertices.insert(mesh.vertices.end(), polygon.corners, polygon.corners + polygon.count);
        for (uint32_t k = 2; k < static_cast<uint32_t>(polygon.count); ++k) {
            mesh.indices.insert(mesh.indices.end(), {start, start + k - 1, start + k});
        }
    }
}

}  // namespace engine::ui
