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

/// One attribute of a mesh that declares its streams itself. Attributes of one stream lie side by side in
/// each vertex, in the order declared.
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

/// A shape: vertices, and triangles in one or more sub-meshes, one for each material of its renderer.
///
/// Front faces are clockwise, v = 1 is a picture's top edge. Set the vertices first; the other lists have as
/// many entries or none. Setting a list again reuses its memory, here and on the graphics card, so a mesh may
/// be rewritten every frame. Works without a graphics card.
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

    // --- Vertices. A list of another length than the vertices throws an InvalidArgumentError.

    void SetVertices(std::span<const Vector3> vertices);
    void SetNormals(std::span<const Vector3> normals);
    /// w is 1 or -1: the side on which the third axis, Cross(normal, tangent) * w, lies.
    void SetTangents(std::span<const Vector4> tangents);
    /// Each part may exceed 1.
    void SetColours(std::span<const Colour> colours);
    void SetUv(std::span<const Vector2> coordinates, int channel = 0);
    void SetBoneInfluences(std::span<const BoneInfluence> influences);

    size_t VertexCount() const { return m_vertexCount; }
    /// These are empty for what was never set, and for attributes that share a declared stream.
    std::span<const Vector3> Vertices() const;
    std::span<const Vector3> Normals() const;
    std::span<const Vector4> Tangents() const;
    std::span<const Colour> Colours() const;
    std::span<const Vector2> Uv(int channel = 0) const;
    std::span<const BoneInfluence> BoneInfluences() const;

    // --- Triangles

    /// Recomputes the bounds. Indices are uploaded with 16 bits when that is enough.
    void SetTriangles(std::span<const uint32_t> indices, size_t subMesh = 0) {
        SetIndices(indices, Topology::Triangles, subMesh);
    }
    void SetIndices(std::span<const uint32_t> indices, Topology topology, size_t subMesh = 0);
    std::span<const uint32_t> Indices(size_t subMesh = 0) const;
    Topology TopologyOf(size_t subMesh = 0) const;
    size_t SubMeshCount() const { return m_subMeshes.size(); }
    /// Drops vertices, triangles and shapes, and keeps the memory.
    void Clear();

    void RecalculateNormals();
    /// Needs normals and coordinates.
    void RecalculateTangents();
    void RecalculateBounds();
    /// Lets drawing leave out what is too small to be seen, until triangles are set again. For meshes that
    /// stay as they are; needs normals, and takes as long as MakeCoarseLevels().
    void PrepareForDistance();
    /// What that made, or what is known from elsewhere. Of a mesh that isn't drawn yet.
    std::span<const CoarseLevel> CoarserLevels(size_t subMesh = 0) const;
    void SetCoarserLevels(std::vector<CoarseLevel> levels, size_t subMesh = 0);
    const Bounds& GetBounds() const { return m_bounds; }
    void SetBounds(const Bounds& bounds);

    // --- Skin and shapes

    /// For each bone the matrix from the mesh to the bone in the pose in which the skin was made.
    std::vector<Matrix> bindPoses;

    /// A face or body shape that is mixed in by weight, 0 to 100: what it adds to each vertex and, when
    /// given, to each normal. Names may be empty.
    void AddBlendShape(std::string shape, std::span<const Vector3> moves,
                       std::span<const Vector3> normalMoves = {});
    size_t BlendShapeCount() const { return m_shapes.size(); }
    const std::string& BlendShapeName(size_t slot) const { return m_shapes.at(slot).name; }
    /// -1 when there is none of that name.
    int BlendShapeIndex(std::string_view shape) const;

    struct ShapeMove {
        uint32_t vertex;
        Vector3 move, normalMove;
    };
    /// Only the vertices that the shape moves.
    std::span<const ShapeMove> BlendShapeMoves(size_t slot) const { return m_shapes.at(slot).moves; }

    // --- Declared streams, for meshes whose vertices a program lays out itself

    /// Replaces all vertex lists by streams of the declared kind; each has to be set next.
    void SetLayout(size_t vertexCount, std::span<const VertexElement> elements);
    /// Uploads this stream alone. Throws an InvalidArgumentError for a wrong size.
    void SetStream(int stream, std::span<const std::byte> bytes);

private:
    friend class DrawWorld;
    friend class GpuMesh;

    struct Stream {
        std::vector<std::byte> bytes;
        uint32_t stride = 0;
        /// The mesh's own when the bytes were set: a new layout has new streams.
        uint32_t version = 0;
    };
    struct Placed {
        VertexElement element;
        uint32_t offset;
    };
    struct SubMesh {
        std::vector<uint32_t> indices;
        Topology topology = Topology::Triangles;
        uint32_t highest = 0;
        std::vector<CoarseLevel> coarser;
    };
    struct Shape {
        std::string name;
        std::vector<ShapeMove> moves;
    };

    template <typename T>
    void SetList(std::span<const T> values, std::initializer_list<VertexElement> elements);
    template <typename T>
    std::span<const T> List(VertexAttribute attribute) const;
    const Placed* FindElement(VertexAttribute attribute) const;
    Vector3 PositionAt(const Placed& placed, size_t vertex) const;

    std::vector<Stream> m_streams;
    std::vector<Placed> m_elements;
    std::vector<SubMesh> m_subMeshes;
    std::vector<Shape> m_shapes;
    Bounds m_bounds;
    size_t m_vertexCount = 0;
    /// The first counts up with every change that the graphics card has to hear of.
    uint32_t m_version = 1, m_layoutVersion = 1, m_indexVersion = 1;
    mutable std::unique_ptr<GpuMesh> m_gpu;
    /// A renderer shows it, and has to hear of new bounds.
    mutable bool m_watched = false;
};

}  // namespace engine
