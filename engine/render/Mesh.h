#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/render/CoarseLevels.h"
#include "engine/render/Geometry.h"

namespace engine {

class GpuMesh;

enum class VertexAttribute : uint8_t { Position, Normal, Tangent, Colour, Uv0, Uv1, Bones, Weights, Count };
enum class VertexFormat : uint8_t { Float32, Float16, Byte, UInt16 };
enum class Topology : uint8_t { Triangles, Lines, LineStrip, Points };

/// One attribute in a custom vertex layout; see Mesh::SetLayout(). Attributes of the same stream are
/// interleaved in the order in which they are declared.
struct VertexElement {
    VertexAttribute attribute;
    VertexFormat format = VertexFormat::Float32;
    int components = 3;
    int stream = 0;
};

/// The bones that move a vertex; weights add up to 1.
struct BoneInfluence {
    uint16_t bones[4] = {};
    float weights[4] = {};
};

/// Vertices, and triangles in one or more sub-meshes. A renderer has one material for each sub-mesh.
///
/// Front faces are clockwise, and v = 1 is the top edge of a texture. Set the vertices first; every other
/// vertex list must have the same length or be empty. Setting a list again reuses its memory, also on the
/// graphics card, so a mesh can be rewritten every frame. Works without a graphics card.
///
///     Asset<Mesh> mesh = Asset<Mesh>::Make("Quad");
///     mesh->SetVertices(corners);
///     mesh->SetUv(coordinates);
///     mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 2, 1, 3});
///     mesh->RecalculateNormals();
class Mesh {
public:
    explicit Mesh(std::string name = {});
    ~Mesh();
    Mesh(const Mesh&) = delete;
    Mesh& operator=(const Mesh&) = delete;

    std::string name;

    // --- Vertices. A list of a different length than the vertices throws an InvalidArgumentError.

    void SetVertices(std::span<const Vector3> vertices);
    void SetNormals(std::span<const Vector3> normals);
    /// A tangent's w is 1 or -1, and gives the direction of the bitangent: Cross(normal, tangent) * w.
    void SetTangents(std::span<const Vector4> tangents);
    /// Colour components can be greater than 1.
    void SetColours(std::span<const Colour> colours);
    void SetUv(std::span<const Vector2> coordinates, int channel = 0);
    void SetBoneInfluences(std::span<const BoneInfluence> influences);

    size_t VertexCount() const { return m_vertexCount; }
    /// The next six functions return an empty list if the attribute was never set, or if a custom layout
    /// stores it in another format or in one stream with other attributes; see SetLayout().
    std::span<const Vector3> Vertices() const;
    std::span<const Vector3> Normals() const;
    std::span<const Vector4> Tangents() const;
    std::span<const Colour> Colours() const;
    std::span<const Vector2> Uv(int channel = 0) const;
    std::span<const BoneInfluence> BoneInfluences() const;

    // --- Triangles

    /// Sets the triangles of a sub-mesh and recalculates the bounds. Indices are uploaded with 16
    /// bits if possible.
    void SetTriangles(std::span<const uint32_t> indices, size_t subMesh = 0) {
        SetIndices(indices, Topology::Triangles, subMesh);
    }
    void SetIndices(std::span<const uint32_t> indices, Topology topology, size_t subMesh = 0);
    std::span<const uint32_t> Indices(size_t subMesh = 0) const;
    Topology TopologyOf(size_t subMesh = 0) const;
    size_t SubMeshCount() const { return m_subMeshes.size(); }
    /// Removes all vertices, triangles and blend shapes, but keeps the memory for reuse.
    void Clear();

    void RecalculateNormals();
    /// Needs normals and texture coordinates, and does nothing without them.
    void RecalculateTangents();
    void RecalculateBounds();
    /// Creates levels of detail, so that the mesh is drawn with fewer triangles at a distance. Use this only
    /// for meshes that don't change, because setting triangles removes the levels. Needs normals, and takes a
    /// few milliseconds for a thousand triangles.
    void MakeCoarserLevels();
    /// The next two functions get and set the levels of detail of a sub-mesh. Set them before the mesh is
    /// first drawn, or its indices are uploaded twice.
    std::span<const CoarseLevel> CoarserLevels(size_t subMesh = 0) const;
    void SetCoarserLevels(std::vector<CoarseLevel> levels, size_t subMesh = 0);
    const Bounds& GetBounds() const { return m_bounds; }
    void SetBounds(const Bounds& bounds);

    // --- Bones and blend shapes

    /// For each bone, the matrix from the mesh's space to the bone's space in the bind pose.
    std::vector<Matrix> bindPoses;

    /// Adds a blend shape, such as a smile, which renderers apply with a weight from 0 to 100. `moves` has an
    /// offset for each vertex. `normalMoves` has one for each normal, or is empty. Throws an
    /// InvalidArgumentError if one of the two has another length. The name may be empty.
    void AddBlendShape(std::string shape, std::span<const Vector3> moves,
                       std::span<const Vector3> normalMoves = {});
    size_t BlendShapeCount() const { return m_shapes.size(); }
    const std::string& BlendShapeName(size_t slot) const { return m_shapes.at(slot).name; }
    /// Returns -1 if there is no blend shape of that name.
    int BlendShapeIndex(std::string_view shape) const;

    struct ShapeMove {
        uint32_t vertex;
        Vector3 move, normalMove;
    };
    /// Returns the offsets of only those vertices that the shape moves.
    std::span<const ShapeMove> BlendShapeMoves(size_t slot) const { return m_shapes.at(slot).moves; }

    // --- Vertex streams, for code that defines its own vertex layout

    /// Replaces all vertex lists with empty streams of this layout. Fill each of them with SetStream() next.
    void SetLayout(size_t vertexCount, std::span<const VertexElement> elements);
    /// Sets the content of a stream. The other streams aren't uploaded again. Throws an InvalidArgumentError
    /// if the number of bytes doesn't fit the layout.
    void SetStream(int stream, std::span<const std::byte> bytes);

private:
    friend class DrawWorld;
    friend class GpuMesh;

    struct Stream {
        std::vector<std::byte> bytes;
        uint32_t stride = 0;
        /// The mesh's `m_version` at the time when the bytes were set. It isn't a counter of its own, because
        /// SetLayout() replaces the streams and would reset it.
        uint32_t version = 0;
    };
    struct PlacedElement {
        VertexElement element;
        uint32_t offset;
    };
    struct SubMesh {
        std::vector<uint32_t> indices;
        Topology topology = Topology::Triangles;
        /// The highest of the indices.
        uint32_t highest = 0;
        std::vector<CoarseLevel> coarser;

        /// Returns true if the indices form triangles, and a mesh with `vertexCount` vertices has all of
        /// their corners. It doesn't if the vertices were replaced by fewer ones.
        bool HasTrianglesOf(size_t vertexCount) const {
            return topology == Topology::Triangles && highest < vertexCount;
        }
    };
    struct Shape {
        std::string name;
        std::vector<ShapeMove> moves;
    };

    void AddStream(std::initializer_list<VertexElement> elements, uint32_t stride);
    template <typename T>
    void SetVertexList(std::span<const T> values, std::initializer_list<VertexElement> elements);
    template <typename T>
    std::span<const T> VertexList(VertexAttribute attribute) const;
    const PlacedElement* FindElement(VertexAttribute attribute) const;
    Vector3 PositionAt(const PlacedElement& positions, size_t vertex) const;

    std::vector<Stream> m_streams;
    std::vector<PlacedElement> m_elements;
    std::vector<SubMesh> m_subMeshes;
    std::vector<Shape> m_shapes;
    Bounds m_bounds;
    size_t m_vertexCount = 0;
    /// `m_version` increases with every change that has to be uploaded to the graphics card.
    /// `m_layoutVersion` and `m_indexVersion` increase only if the vertex layout or the indices have changed.
    uint32_t m_version = 1, m_layoutVersion = 1, m_indexVersion = 1;
    mutable std::unique_ptr<GpuMesh> m_gpu;
    /// True if a renderer shows the mesh. DrawWorld must then be told when the bounds change.
    mutable bool m_watched = false;
};

}  // namespace engine
