#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/render/Mesh.h"

namespace engine {

// Shaders find the vertex attributes at these places (see content/shaders/Common.glsl), and after them what
// each drawn object brings: three rows of its world matrix, two whole numbers and four others.
constexpr uint32_t InstancePlace = 8, InstanceBinding = 15;

/// Tells the graphics card that an array's vertices come with InstanceData.
void DeclareInstances();

/// A mesh on the graphics card.
class GpuMesh {
public:
    ~GpuMesh();

    /// The mesh, brought up to date. Cheap when nothing changed.
    static const GpuMesh& Use(const Mesh& mesh) {
        const GpuMesh* gpu = mesh.m_gpu.get();
        return gpu && gpu->version == mesh.m_version ? *gpu : Upload(mesh);
    }

    /// Of indices: the first in bytes, and how many.
    struct Range {
        uint32_t first = 0, count = 0;
        bool operator==(const Range&) const = default;
    };
    struct Part {
        Range all;
        uint32_t mode = 0;
        /// Vertex that must be there for the part to be drawn.
        uint32_t highest = 0;

        /// The same with fewer triangles, from fine to coarse; see CoarseLevel.
        struct Coarser {
            float error;
            Range range;
        };
        std::vector<Coarser> coarser;

        /// What to draw where nobody sees an error of this size.
        Range For(float error) const {
            Range range = all;
            for (const Coarser& level : coarser) {
                if (level.error > error) break;
                range = level.range;
            }
            return range;
        }
    };

    /// Of the mesh when it was last brought up to date.
    uint32_t version = 0;
    uint32_t vertexArray = 0;
    /// 32 bits for each index, not 16.
    bool wideIndices = false;
    std::vector<Part> parts;
    /// All of several parts at once, for shadows; none unless all are triangles.
    std::optional<Part> whole;
    /// Some part can do with fewer triangles.
    bool hasCoarser = false;
    /// Its vertices name bones.
    bool skinned = false;

    /// Tells a vertex array where the mesh's attributes stand; positions and normals may stand in buffers of
    /// their own, side by side.
    void Describe(const Mesh& mesh, uint32_t& array, uint32_t positions = 0, uint32_t normals = 0) const;

private:
    struct Buffer {
        uint32_t name = 0;
        size_t size = 0;
        uint32_t version = 0;
    };
    static const GpuMesh& Upload(const Mesh& mesh);
    void UploadStreams(const Mesh& mesh);
    void UploadIndices(const Mesh& mesh);
    void AddWhole(const Mesh& mesh);
    Range AddIndices(const std::vector<uint32_t>& indices);

    std::vector<Buffer> m_buffers;
    Buffer m_indices;
    std::vector<std::byte> m_indexBytes;
    uint32_t m_layoutVersion = 0;
};

/// Fills a buffer and keeps its memory while the content fits. Binds it to `target`.
void FillBuffer(uint32_t target, uint32_t& buffer, size_t& size, const void* bytes, size_t count);

}  // namespace engine
