#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "engine/base/Matrix.h"
#include "engine/base/Vector.h"

namespace content {

using engine::Colour;
using engine::Cross;
using engine::Distance;
using engine::Dot;
using engine::Lerp;
using engine::Matrix;
using engine::Quaternion;
using engine::Vector2;
using engine::Vector3;

/// Returns `v` scaled to length 1, however short it is. Vector3::Normalised() returns zero for lengths up to
/// 1e-5.
inline Vector3 Unit(Vector3 v) {
    const float length = v.Length();
    return length > 0 ? v / length : Vector3{};
}

/// Up to four bones that move one vertex; the weights sum to 1.
struct BoneWeights {
    std::array<uint16_t, 4> bones{};
    std::array<float, 4> weights{1, 0, 0, 0};

    /// Returns the bones with the largest weights, at most `maxCount` of them. Scales their weights to sum to
    /// 1. `weights` maps bones to weights.
    static BoneWeights Strongest(const std::map<uint16_t, float>& weights, size_t maxCount = 4);
};

/// A triangle mesh under construction, in the engine's space: left-handed, in metres, with clockwise fronts.
///
/// `positions` has an entry for each vertex. Each of the other vertex lists is either empty or has the same
/// length. Colours are sRGB. Their alpha isn't opacity but ambient occlusion: 1 if the vertex sees the whole
/// sky, 0 if it sees nothing of it.
struct Surface {
    std::vector<Vector3> positions;
    std::vector<Vector3> normals;
    std::vector<Colour> colours;
    std::vector<Vector2> coordinates;
    std::vector<BoneWeights> weights;
    std::vector<uint32_t> triangles;

    size_t VertexCount() const { return positions.size(); }
    size_t TriangleCount() const { return triangles.size() / 3; }

    uint32_t Add(Vector3 position);
    void AddTriangle(uint32_t a, uint32_t b, uint32_t c) { triangles.insert(triangles.end(), {a, b, c}); }
    /// Adds two triangles. The corners must be in clockwise order, seen from the front.
    void AddQuad(uint32_t a, uint32_t b, uint32_t c, uint32_t d);

    /// Adds the vertices and triangles of `other`. The same vertex lists must be filled in both surfaces,
    /// unless this one is empty.
    Surface& Append(const Surface& other);
    Surface& Paint(Colour colour);
    Surface& Paint(const std::function<Colour(Vector3 position, Vector3 normal)>& colour);
    Surface& Move(Vector3 by);
    Surface& Transform(const Matrix& matrix);
    /// Turns the surface inside out: its back becomes its front.
    Surface& Flip();
    /// Returns the mirror image of the surface on the other side of x = 0. Doesn't swap left and right bones
    /// in the weights.
    Surface Mirrored() const;

    /// Returns a surface with the given triangles and only the vertices that they use. `corners`: three
    /// vertex indices for each triangle.
    Surface ExtractTriangles(const std::vector<uint32_t>& corners) const;

    /// Returns a smooth normal for each vertex, calculated from the triangles. Vertices at the same position
    /// get the same normal.
    std::vector<Vector3> SmoothNormals() const;
    /// Calculates smooth normals. Edges stay sharp where triangles meet at more than `creaseDegrees`: the
    /// vertices there are duplicated, so that each side has its own normal.
    Surface& ComputeNormals(float creaseDegrees = 180);
    /// Merges vertices at the same position (to 0.01 mm) and drops the triangles that collapse. Clears all
    /// vertex lists except `positions`.
    Surface& Weld();
};

}  // namespace content
