#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/base/Vector.h"

namespace engine {

class Mesh;

/// A sub-mesh's triangles once more: fewer, over the same vertices, for where nobody can tell.
struct CoarseLevel {
    /// How far the surface and what is painted on it have moved, in the mesh's own units.
    float error;
    std::vector<uint32_t> indices;
};

/// What there is to simplify. Colours and coordinates may be missing.
struct FineLevel {
    std::span<const Vector3> vertices, normals;
    std::span<const Colour> colours;
    std::span<const Vector2> coordinates;
    std::span<const uint32_t> indices;
};

/// From fine to coarse, each with about two thirds of the triangles of the one before; none where there is
/// little to leave out. Needs normals. Takes a few milliseconds for a thousand triangles, on any thread.
std::vector<CoarseLevel> MakeCoarseLevels(const FineLevel& fine);
std::vector<CoarseLevel> MakeCoarseLevels(const Mesh& mesh, size_t subMesh);

}  // namespace engine
