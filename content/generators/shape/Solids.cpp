#include "content/generators/shape/Solids.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "content/generators/shape/Sweep.h"

namespace content {

namespace {

/// Flips those triangles of a convex solid whose front faces inwards.
void FaceOutwards(Surface& surface) {
    Vector3 middle;
    for (const Vector3& position : surface.positions)
        middle += position / static_cast<float>(surface.VertexCount());
    for (size_t t = 0; t < surface.triangles.size(); t += 3) {
        uint32_t* corner = &surface.triangles[t];
        const Vector3 a = surface.positions[corner[0]];
        const Vector3 front = Cross(surface.positions[corner[1]] - a, surface.positions[corner[2]] - a);
        if (Dot(front, a - middle) < 0) std::swap(corner[1], corner[2]);
    }
}

/// Returns a vertex of Slab(). `corner`: number of the box's corner; its bits 0, 1 and 2 are set if the
/// corner is at the upper end in x, y and z. `axis`: index of the axis that is perpendicular to the vertex's
/// side of the box. A bevel moves the vertex inwards on this side.
Vector3 SlabVertex(Vector3 low, Vector3 high, float bevel, int corner, int axis) {
    Vector3 position, inset;
    // Access the coordinates by the index of their axis.
    float* positions = &position.x;
    float* insets = &inset.x;
    const float* lowest = &low.x;
    const float* highest = &high.x;
    for (int i = 0; i < 3; ++i) {
        const bool isUpper = corner >> i & 1;
        positions[i] = isUpper ? highest[i] : lowest[i];
        if (i != axis) insets[i] = isUpper ? -bevel : bevel;
    }
    return position + inset;
}

}  // namespace

Surface Slab(Vector3 low, Vector3 high, float bevel) {
    // Each corner of the box has three vertices, one for each side that meets there.
    Surface slab;
    for (int corner = 0; corner < 8; ++corner) {
        for (int axis = 0; axis < 3; ++axis) slab.Add(SlabVertex(low, high, bevel, corner, axis));
    }

    const auto at = [](int corner, int axis) { return static_cast<uint32_t>(corner * 3 + axis); };
    for (int axis = 0; axis < 3; ++axis) {
        // The two sides that are perpendicular to this axis. `w`: bit of this axis in the corners' numbers.
        // `u`, `v`: bits of the other two.
        const int u = 1 << (axis + 1) % 3, v = 1 << (axis + 2) % 3, w = 1 << axis;
        slab.AddQuad(at(w, axis), at(w | u, axis), at(w | u | v, axis), at(w | v, axis));
        slab.AddQuad(at(0, axis), at(v, axis), at(u | v, axis), at(u, axis));
        if (bevel <= 0) continue;
        // Bevels along this axis: each of the four edges gets a strip that connects the two sides next to it.
        const int a = (axis + 1) % 3, b = (axis + 2) % 3;
        for (const int from : {0, u, v, u | v})
            slab.AddQuad(at(from, a), at(from, b), at(from | w, b), at(from | w, a));
    }
    if (bevel > 0) {
        // Each corner of the box becomes a triangle between its three sides.
        for (int corner = 0; corner < 8; ++corner)
            slab.AddTriangle(at(corner, 0), at(corner, 1), at(corner, 2));
    }

    FaceOutwards(slab);
    if (bevel <= 0) slab.Weld();
    return slab.ComputeNormals(30).Paint(Colour::White());
}

Surface Bar(Vector3 low, Vector3 high) {
    const Vector3 size = high - low, x{size.x, 0, 0}, y{0, size.y, 0}, z{0, 0, size.z};
    Surface bar = Panel(low, y, x);  // the front
    // Add the two long sides. Nobody sees the back, which is on a wall, or the short ends.
    const bool isHorizontal = size.x > size.y;
    if (isHorizontal) {
        bar.Append(Panel(low, x, z)).Append(Panel(low + y, z, x));
    } else {
        bar.Append(Panel(low, z, y)).Append(Panel(low + x, y, z));
    }
    return bar;
}

Surface Plank(Vector3 low, Vector3 high, float bevel) {
    const bool isUpright = high.y - low.y > high.x - low.x;
    const float left = isUpright ? low.x : low.y, right = isUpright ? high.x : high.y;
    Surface board;
    // The cross-section of the plank, at both of its ends.
    for (const float end : isUpright ? std::array{low.y, high.y} : std::array{low.x, high.x}) {
        for (const Vector2 point : {Vector2{left, high.z},
                                    {left, low.z + bevel},
                                    {left + bevel, low.z},
                                    {right - bevel, low.z},
                                    {right, low.z + bevel},
                                    {right, high.z}})
            board.Add(isUpright ? Vector3{point.x, end, point.y} : Vector3{end, point.x, point.y});
    }
    constexpr uint32_t Edges = 6;
    for (uint32_t i = 0; i < Edges; ++i) {
        const uint32_t next = (i + 1) % Edges;
        board.AddQuad(i, i + Edges, next + Edges, next);
        // Close both ends with triangles around their first vertex.
        if (i < 2) continue;
        board.AddTriangle(0, i - 1, i);
        board.AddTriangle(Edges, Edges + i - 1, Edges + i);
    }
    FaceOutwards(board);
    return board.ComputeNormals(30).Paint(Colour::White());
}

Surface Lathe(const std::vector<Vector2>& outline, int sides, float creaseDegrees) {
    Surface surface;
    for (const Vector2& point : outline) {
        for (int k = 0; k < sides; ++k) {
            const float turn = 6.2831853f * k / sides;
            surface.Add({point.x * std::sin(turn), point.y, point.x * std::cos(turn)});
        }
    }
    for (size_t ring = 1; ring < outline.size(); ++ring) {
        const auto low = static_cast<uint32_t>((ring - 1) * sides), high = low + sides;
        for (int k = 0; k < sides; ++k) {
            const int next = (k + 1) % sides;
            surface.AddQuad(low + k, low + next, high + next, high + k);
        }
    }
    return surface.Weld().ComputeNormals(creaseDegrees).Paint(Colour::White());
}

Surface Extrude(const std::vector<Vector2>& outline, float back, float front) {
    Surface surface;
    const auto count = static_cast<uint32_t>(outline.size());
    for (const float z : {front, back}) {
        for (const Vector2& point : outline) surface.Add({point.x, point.y, z});
    }

    // The flat sides at `front` and at `back`.
    for (uint32_t i = 2; i < count; ++i) {
        surface.AddTriangle(0, i, i - 1);
        surface.AddTriangle(count, count + i - 1, count + i);
    }

    // The edge between them.
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t next = (i + 1) % count;
        surface.AddQuad(i, next, count + next, count + i);
    }
    return surface.ComputeNormals(30).Paint(Colour::White());
}

Surface Rod(const std::vector<Vector3>& path, float radius, int sides) {
    const auto halfSize = [&](float) { return Vector2{radius, radius}; };
    // The normal must not be parallel to the rod.
    const auto normal = [&](Vector3) {
        const Vector3 way = (path.back() - path.front()).Normalised();
        const bool isVertical = std::fabs(way.y) > 0.9f;
        return isVertical ? Vector3{0, 0, 1} : Vector3{0, 1, 0};
    };
    Surface rod = Sweep(SectionsAlong(path, halfSize, normal), sides);
    rod.coordinates.clear();
    return rod.ComputeNormals(50).Paint(Colour::White());
}

Surface Panel(Vector3 corner, Vector3 along, Vector3 up, int pieces, int rows) {
    Surface panel;
    for (int row = 0; row <= rows; ++row) {
        for (int piece = 0; piece <= pieces; ++piece) {
            panel.Add(corner + along * (static_cast<float>(piece) / pieces) +
                      up * (static_cast<float>(row) / rows));
        }
    }
    const auto at = [&](int piece, int row) { return static_cast<uint32_t>(row * (pieces + 1) + piece); };
    for (int row = 0; row < rows; ++row) {
        for (int piece = 0; piece < pieces; ++piece) {
            panel.AddQuad(at(piece, row), at(piece + 1, row), at(piece + 1, row + 1), at(piece, row + 1));
        }
    }
    panel.normals.assign(panel.VertexCount(), Unit(Cross(along, up)));
    return panel.Paint(Colour::White());
}

void ProjectTexture(Surface& surface, float metres) {
    surface.coordinates.resize(surface.VertexCount());
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const Vector3 p = surface.positions[i] / metres, n = surface.normals[i];
        // Project the vertex along the axis that its normal is closest to: leave out that coordinate.
        const float x = std::fabs(n.x), y = std::fabs(n.y), z = std::fabs(n.z);
        if (y >= x && y >= z)
            surface.coordinates[i] = {p.x, p.z};
        else if (x > z)
            surface.coordinates[i] = {p.z, p.y};
        else
            surface.coordinates[i] = {p.x, p.y};
    }
}

}  // namespace content
