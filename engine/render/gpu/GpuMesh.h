#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/render/Mesh.h"

namespace engine {

// `InstanceLocation`: location of the first vertex attribute that comes from InstanceData. The attributes of
// the mesh have lower locations. InstanceData has five attributes: one for each of the three rows of the
// world matrix, one for two integers, and one for four floats; see content/shaders/Common.glsl.
// `InstanceBinding`: binding of the buffer with this data.
constexpr uint32_t InstanceLocation = 8, InstanceBinding = 15;

/// Adds the attributes of InstanceData to the bound vertex array.
void AddInstanceAttributes();

/// A mesh on the graphics card.
class GpuMesh {
public:
    ~GpuMesh();

    /// Returns the mesh's data on the graphics card, brought up to date. Cheap if nothing has changed.
    static const GpuMesh& Prepare(const Mesh& mesh) {
        const GpuMesh* gpu = mesh.m_gpu.get();
        return gpu && gpu->version == mesh.m_version ? *gpu : Upload(mesh);
    }

    /// A range of the index buffer: offset in bytes, and number of indices.
    struct Range {
        uint32_t first = 0, count = 0;
        bool operator==(const Range&) const = default;
    };
    /// A sub-mesh, or all sub-meshes combined.
    struct Part {
        /// The indices of the sub-mesh without loss of detail.
        Range all;
        /// What the indices form, such as GL_TRIANGLES.
        uint32_t mode = 0;
        /// The highest vertex index that the sub-mesh uses. If the mesh has no such vertex, the sub-mesh
        /// isn't drawn.
        uint32_t highest = 0;

        /// A level of detail of the sub-mesh; see CoarseLevel. `coarser` is sorted from fine to coarse.
        struct Coarser {
            float error;
            Range range;
        };
        std::vector<Coarser> coarser;

        /// Returns the indices of the coarsest level of detail whose error isn't larger than `error`.
        Range RangeFor(float error) const {
            Range range = all;
            for (const Coarser& level : coarser) {
                if (level.error > error) break;
                range = level.range;
            }
            return range;
        }
    };

    /// The version of the mesh that was last uploaded.
    uint32_t version = 0;
    uint32_t vertexArray = 0;
    /// True if an index has 32 bits, false if it has 16.
    bool wideIndices = false;
    std::vector<Part> parts;
    /// All sub-meshes combined into one, so that the mesh's shadow takes a single draw call. Only set if
    /// there are several sub-meshes and all consist of triangles.
    std::optional<Part> combined;
    /// True if any sub-mesh has levels of detail.
    bool hasCoarser = false;
    /// True if bones move the mesh's vertices.
    bool skinned = false;

    /// Sets up a vertex array for the mesh's attributes. Creates the vertex array if `array` is 0.
    /// `positions`, `normals`: buffers to use instead of the mesh's own ones, with no gaps between elements;
    /// 0 to use the mesh's.
    void SetUpVertexArray(const Mesh& mesh, uint32_t& array, uint32_t positions = 0,
                          uint32_t normals = 0) const;

private:
    struct Buffer {
        uint32_t name = 0;
        /// In bytes.
        size_t size = 0;
        /// The version of the mesh's data that was last uploaded.
        uint32_t version = 0;
    };
    static const GpuMesh& Upload(const Mesh& mesh);
    void UploadStreams(const Mesh& mesh);
    void UploadIndices(const Mesh& mesh);
    void CombineSubMeshes(const Mesh& mesh);
    Range AddIndices(const std::vector<uint32_t>& indices);

    std::vector<Buffer> m_buffers;
    Buffer m_indices;
    /// The content of the index buffer.
    std::vector<std::byte> m_indexBytes;
    uint32_t m_layoutVersion = 0;
};

/// Uploads `bytes` to a buffer, and binds it to `target`. The buffer is created at the first call, and only
/// gets new memory if the bytes don't fit. `capacity`: the buffer's size in bytes, 0 at first.
void FillBuffer(uint32_t target, uint32_t& buffer, size_t& capacity, const void* bytes, size_t byteCount);

}  // namespace engine
