#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/base/Vector.h"

namespace engine {

class Mesh;

/// A level of detail of a sub-mesh: fewer triangles over the same vertices, for drawing at a distance.
struct CoarseLevel {
    /// Largest distance by which this level moves the surface, its colours or its texture, in the mesh's
    /// units.
    float error;
    std::vector<uint32_t> indices;
};

/// Input of MakeCoarseLevels(). Colours and texture coordinates may be empty.
struct FineLevel {
    std::span<const Vector3> vertices, normals;
    std::span<const Colour> colours;
    std::span<const Vector2> coordinates;
    std::span<const uint32_t> indices;
};

/// Returns levels of detail from fine to coarse, each with about two thirds of the previous one's triangles.
/// The result is empty if little can be left out, or if there are no normals. Takes a few milliseconds for a
/// thousand triangles, and can run on any thread.
std::vector<CoarseLevel> MakeCoarseLevels(const FineLevel& fine);
std::vector<CoarseLevel> MakeCoarseLevels(const Mesh& mesh, size_t subMesh);

}  // namespace engine
