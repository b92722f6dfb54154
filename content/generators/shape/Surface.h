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

/// The direction of a vector however short; Normalised() takes what is below a hundredth of a millimetre for
/// zero.
inline Vector3 Unit(Vector3 v) {
    const float length = v.Length();
    return length > 0 ? v / length : Vector3{};
}

/// Up to four bones that move one vertex; the weights sum to 1.
struct BoneWeights {
    std::array<uint16_t, 4> bones{};
    std::array<float, 4> weights{1, 0, 0, 0};

    /// The heaviest of many, by bone, which then share the whole.
    static BoneWeights Strongest(const std::map<uint16_t, float>& weights, size_t most = 4);
};

/// Triangles under construction, in the engine's space: left-handed, metres, fronts clockwise.
///
/// `positions` always has an entry for each vertex; the other lists are empty or as long. Colours are meant
/// as they appear on screen; their alpha says how open a place is to the sky.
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
    /// Corners in clockwise order seen from the front.
    void AddQuad(uint32_t a, uint32_t b, uint32_t c, uint32_t d);

    /// Adds another surface's triangles. Both must carry the same lists, or this one must be empty.
    Surface& Append(const Surface& other);
    Surface& Paint(Colour colour);
    Surface& Paint(const std::function<Colour(Vector3 position, Vector3 normal)>& colour);
    Surface& Move(Vector3 by);
    Surface& Transform(const Matrix& matrix);
    /// Turns the fronts to the other side.
    Surface& Flip();
    /// The same shape on the other side of x = 0. Bone weights keep their bones.
    Surface Mirrored() const;

    /// Only these triangles, three corners each, with their vertices.
    Surface Part(const std::vector<uint32_t>& corners) const;

    /// One smooth normal for each vertex as the triangles lie now; vertices at the same place count as one.
    std::vector<Vector3> SmoothNormals() const;
    /// Smooth normals; edges whose sides meet at more than `creaseDegrees` become sharp, which splits
    /// vertices.
    Surface& Smooth(float creaseDegrees = 180);
    /// One vertex for all that share a place (within 0.01 mm), triangles without area dropped. Only places
    /// remain.
    Surface& Weld();
};

}  // namespace content
