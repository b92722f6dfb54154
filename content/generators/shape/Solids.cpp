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

// Returns a box whose edges are cut off by `bevel` metres.
Surface Slab(Vector3 low, Vector3 high, float bevel) {
    // Each corner of the box has three vertices, one for each side that meets there.
    Surface slab;
    for (int corner = 0; corner < 8; ++corner) {
        for (int axis = 0; axis < 3; ++axis) slab.Add(SlabVertex(low, high, bevel, corner, axis));
    }

    const auto at = [](int corner, int axis) { return static_cast<uint32_t>(corner * 3 + axis); };
    for (int axis = 0; axis < 3; ++axis) {
        // The two sides that are perpendicular to this axis: the upper one and the lower one. Each axis has a
        // bit in a corner's number, which is set at the axis's upper end.
        const int axisU = (axis + 1) % 3, axisV = (axis + 2) % 3;
        const int upper = 1 << axis, u = 1 << axisU, v = 1 << axisV;
        slab.AddQuad(at(upper, axis), at(upper | u, axis), at(upper | u | v, axis), at(upper | v, axis));
        slab.AddQuad(at(0, axis), at(v, axis), at(u | v, axis), at(u, axis));
        if (bevel <= 0) continue;
        // Bevels along this axis: each of the four edges gets a strip that connects the two sides next to it.
        for (const int lower : {0, u, v, u | v}) {
            slab.AddQuad(at(lower, axisU), at(lower, axisV), at(lower | upper, axisV),
                         at(lower | upper, axisU));
        }
    }
    if (bevel > 0) {
        // Each corner of the box becomes a triangle between its three sides.
        for (int corner = 0; corner < 8; ++corner)
            slab.AddTriangle(at(corner, 0), at(corner, 1), at(corner, 2));
    }

    FaceOutwards(slab);
    if (bevel <= 0) slab.Weld();  // the three vertices of each corner are at the same position
    return slab.ComputeNormals(/*creaseDegrees=*/30).Paint(Colour::White());
}

// Returns the visible sides of a bar on a wall that faces z < 0.
Surface Bar(Vector3 low, Vector3 high) {
    // The bar's edges. Panel() gets two of them, and faces the direction of their cross product.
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

// Returns a plank. The two long edges of its front, which is at `low.z`, are bevelled.
Surface Plank(Vector3 low, Vector3 high, float bevel) {
    // The plank's long edges run along y if it's upright, and along x if it lies. `left` and `right` are its
    // limits on the other one of these axes.
    const bool isUpright = high.y - low.y > high.x - low.x;
    const float left = isUpright ? low.x : low.y, right = isUpright ? high.x : high.y;
    Surface board;
    // The corners of the plank's cross-section, at both of its ends.
    for (const float end : isUpright ? std::array{low.y, high.y} : std::array{low.x, high.x}) {
        for (const Vector2 point : {Vector2{left, high.z},
                                    {left, low.z + bevel},
                                    {left + bevel, low.z},
                                    {right - bevel, low.z},
                                    {right, low.z + bevel},
                                    {right, high.z}})
            board.Add(isUpright ? Vector3{point.x, end, point.y} : Vector3{end, point.x, point.y});
    }
    constexpr uint32_t Corners = 6;
    for (uint32_t i = 0; i < Corners; ++i) {
        const uint32_t next = (i + 1) % Corners;
        board.AddQuad(i, i + Corners, next + Corners, next);
        // Close both ends with triangles around their first vertex.
        if (i < 2) continue;
        board.AddTriangle(0, i - 1, i);
        board.AddTriangle(Corners, Corners + i - 1, Corners + i);
    }
    FaceOutwards(board);
    return board.ComputeNormals(/*creaseDegrees=*/30).Paint(Colour::White());
}

// Returns the solid that `outline` forms when it rotates around the vertical axis. Its points are (radius,
// height), from the bottom to the top.
Surface Lathe(const std::vector<Vector2>& outline, int sides, float creaseDegrees) {
    // Each point becomes a ring of vertices.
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
    // Where the outline reaches the axis, all vertices of a ring are at the same position. Merge them.
    return surface.Weld().ComputeNormals(creaseDegrees).Paint(Colour::White());
}

// Returns a flat body with this outline, between the planes z = `back` and z = `front`.
Surface Extrude(const std::vector<Vector2>& outline, float back, float front) {
    // The first `count` vertices are in front, the others behind them.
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
    return surface.ComputeNormals(/*creaseDegrees=*/30).Paint(Colour::White());
}

Surface Rod(const std::vector<Vector3>& path, float radius, int sides) {
    const auto halfSize = [&](float) { return Vector2{radius, radius}; };
    // The rod is round, so its cross-sections may have any upward direction that isn't parallel to the rod.
    const auto up = [&](Vector3) {
        const Vector3 direction = (path.back() - path.front()).Normalised();
        const bool isVertical = std::fabs(direction.y) > 0.9f;
        return isVertical ? Vector3{0, 0, 1} : Vector3{0, 1, 0};
    };
    Surface rod = Sweep(SectionsAlong(path, halfSize, up), sides);
    rod.coordinates.clear();  // the other solids have none, and Append() needs the same lists
    return rod.ComputeNormals(/*creaseDegrees=*/50).Paint(Colour::White());
}

// Returns a flat rectangle, divided into `pieces` times `rows` parts.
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

// Sets texture coordinates from the positions. The texture repeats every `textureWidth` metres.
void ProjectTexture(Surface& surface, float textureWidth) {
    surface.coordinates.resize(surface.VertexCount());
    for (size_t i = 0; i < surface.VertexCount(); ++i) {
        const Vector3 p = surface.positions[i] / textureWidth, n = surface.normals[i];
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
