#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace engine {

class Mesh;

/// A sub-mesh's triangles once more: fewer, over the same vertices, for where nobody can tell.
struct CoarseLevel {
    /// How far the surface and what is painted on it have moved, in the mesh's own units.
    float error;
    std::vector<uint32_t> indices;
};

/// From fine to coarse, each with about half the triangles of the one before; none where there is little to
/// leave out. Needs normals. Takes about a millisecond for a thousand triangles, on any thread.
std::vector<CoarseLevel> MakeCoarseLevels(const Mesh& mesh, size_t subMesh);

}  // namespace engine
