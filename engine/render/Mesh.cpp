#include "engine/render/Mesh.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/render/Pixels.h"
#include "engine/render/frame/DrawWorld.h"
#include "engine/render/gpu/GpuMesh.h"

namespace engine {

namespace {

using Attribute = VertexAttribute;

uint32_t SizeOf(const VertexElement& element) {
    constexpr uint32_t Sizes[] = {4, 2, 1, 2};  // in the order of VertexFormat
    return Sizes[static_cast<size_t>(element.format)] * static_cast<uint32_t>(element.components);
}

}  // namespace

Mesh::Mesh(std::string name) : name(std::move(name)) {}
Mesh::~Mesh() {
    if (m_watched) DrawWorld::Get().OnMeshDestroyed(*this);
}

const Mesh::PlacedElement* Mesh::FindElement(Attribute attribute) const {
    const auto found =
        std::ranges::find(m_elements, attribute, [](const PlacedElement& p) { return p.element.attribute; });
    return found == m_elements.end() ? nullptr : &*found;
}

// --- Vertex lists: each has a stream of its own

/// Adds a stream for a vertex list; see SetVertexList(). If a custom layout already stores the list's first
/// attribute in another stream, the new stream replaces it.
void Mesh::AddStream(std::initializer_list<VertexElement> elements, uint32_t stride) {
    const Attribute first = elements.begin()->attribute;
    std::erase_if(m_elements, [&](const PlacedElement& p) { return p.element.attribute == first; });
    uint32_t offset = 0;
    for (VertexElement element : elements) {
        element.stream = static_cast<int>(m_streams.size());
        m_elements.push_back({.element = element, .offset = offset});
        offset += SizeOf(element);
    }
    m_streams.emplace_back().stride = stride;
    ++m_layoutVersion;
}

/// Sets a vertex list, such as the normals. `elements`: the attributes that each T contains. That's a single
/// one, except for bone influences. The first attribute is used to find the list again.
template <typename T>
void Mesh::SetVertexList(std::span<const T> values, std::initializer_list<VertexElement> elements) {
    // The positions decide how many vertices there are.
    const Attribute first = elements.begin()->attribute;
    const bool fits = first == Attribute::Position || values.empty() || values.size() == m_vertexCount;
    if (!fits)
        throw InvalidArgumentError(Format("Mesh {0}: got values for {1} vertices, but it has {2}", name,
                                          values.size(), m_vertexCount));

    // A custom layout may store the attribute in another format, or together with others. Then add a stream
    // for this list.
    const PlacedElement* placed = FindElement(first);
    const bool hasStream =
        placed && m_streams[static_cast<size_t>(placed->element.stream)].stride == sizeof(T);
    if (!hasStream) {
        if (values.empty()) return;
        AddStream(elements, sizeof(T));
        placed = FindElement(first);
    }

    Stream& stream = m_streams[static_cast<size_t>(placed->element.stream)];
    const std::span<const std::byte> bytes = std::as_bytes(values);
    // Adding or removing a list changes the vertex layout on the graphics card.
    if (stream.bytes.empty() != bytes.empty()) ++m_layoutVersion;
    stream.bytes.assign(bytes.begin(), bytes.end());
    stream.version = ++m_version;
}

/// Returns a vertex list, such as the normals. Returns an empty one if the mesh has no such list.
template <typename T>
std::span<const T> Mesh::VertexList(Attribute attribute) const {
    const PlacedElement* placed = FindElement(attribute);
    if (!placed) return {};
    const Stream& stream = m_streams[static_cast<size_t>(placed->element.stream)];
    // A custom layout may store the attribute in another format, or together with others. That can't be
    // returned as a list of Ts.
    const bool isPlainList = stream.stride == sizeof(T) && placed->offset == 0;
    if (!isPlainList) return {};
    return {reinterpret_cast<const T*>(stream.bytes.data()), stream.bytes.size() / sizeof(T)};
}

void Mesh::SetVertices(std::span<const Vector3> vertices) {
    m_vertexCount = vertices.size();
    SetVertexList(vertices, {{Attribute::Position}});
}
void Mesh::SetNormals(std::span<const Vector3> normals) { SetVertexList(normals, {{Attribute::Normal}}); }
void Mesh::SetTangents(std::span<const Vector4> tangents) {
    SetVertexList(tangents, {{Attribute::Tangent, VertexFormat::Float32, 4}});
}
void Mesh::SetColours(std::span<const Colour> colours) {
    SetVertexList(colours, {{Attribute::Colour, VertexFormat::Float32, 4}});
}
void Mesh::SetUv(std::span<const Vector2> coordinates, int channel) {
    SetVertexList(coordinates, {{channel == 0 ? Attribute::Uv0 : Attribute::Uv1, VertexFormat::Float32, 2}});
}
void Mesh::SetBoneInfluences(std::span<const BoneInfluence> influences) {
    SetVertexList(influences, {{Attribute::Bones, VertexFormat::UInt16, 4},
                               {Attribute::Weights, VertexFormat::Float32, 4}});
}

std::span<const Vector3> Mesh::Vertices() const { return VertexList<Vector3>(Attribute::Position); }
std::span<const Vector3> Mesh::Normals() const { return VertexList<Vector3>(Attribute::Normal); }
std::span<const Vector4> Mesh::Tangents() const { return VertexList<Vector4>(Attribute::Tangent); }
std::span<const Colour> Mesh::Colours() const { return VertexList<Colour>(Attribute::Colour); }
std::span<const Vector2> Mesh::Uv(int channel) const {
    return VertexList<Vector2>(channel == 0 ? Attribute::Uv0 : Attribute::Uv1);
}
std::span<const BoneInfluence> Mesh::BoneInfluences() const {
    return VertexList<BoneInfluence>(Attribute::Bones);
}

// --- Streams with a custom layout

void Mesh::SetLayout(size_t vertexCount, std::span<const VertexElement> elements) {
    m_vertexCount = vertexCount;
    m_elements.clear();
    m_streams.clear();
    for (const VertexElement& element : elements) {
        if (element.stream < 0 || element.stream > 7 || element.components < 1 || element.components > 4)
            throw InvalidArgumentError(
                Format("Mesh {0}: a vertex element needs a stream from 0 to 7 and 1 to 4 components", name));
        if (m_streams.size() <= static_cast<size_t>(element.stream))
            m_streams.resize(static_cast<size_t>(element.stream) + 1);
        Stream& stream = m_streams[static_cast<size_t>(element.stream)];
        // The element comes after those that the stream has so far.
        m_elements.push_back({.element = element, .offset = stream.stride});
        stream.stride += SizeOf(element);
    }
    ++m_layoutVersion;
    ++m_version;
}

void Mesh::SetStream(int stream, std::span<const std::byte> bytes) {
    if (stream < 0 || static_cast<size_t>(stream) >= m_streams.size())
        throw InvalidArgumentError(Format("Mesh {0} has no stream {1}", name, stream));
    Stream& target = m_streams[static_cast<size_t>(stream)];
    if (bytes.size() != target.stride * m_vertexCount)
        throw InvalidArgumentError(Format("Mesh {0}: stream {1} needs {2} bytes, but got {3}", name, stream,
                                          target.stride * m_vertexCount, bytes.size()));
    // The first content of a stream changes the vertex layout on the graphics card.
    if (target.bytes.empty()) ++m_layoutVersion;
    target.bytes.assign(bytes.begin(), bytes.end());
    target.version = ++m_version;
}

// --- Triangles

void Mesh::SetIndices(std::span<const uint32_t> indices, Topology topology, size_t subMesh) {
    if (m_subMeshes.size() <= subMesh) m_subMeshes.resize(subMesh + 1);
    SubMesh& target = m_subMeshes[subMesh];
    const uint32_t highest = indices.empty() ? 0 : *std::ranges::max_element(indices);
    if (!indices.empty() && highest >= m_vertexCount)
        throw InvalidArgumentError(Format("Mesh {0}: the index {1} is out of range, there are {2} vertices",
                                          name, highest, m_vertexCount));

    target.indices.assign(indices.begin(), indices.end());
    target.highest = highest;
    target.topology = topology;
    // The levels of detail were made from the old triangles.
    target.coarser.clear();
    ++m_indexVersion;
    ++m_version;
    // The vertices were set before the triangles, but without calculating their bounds.
    RecalculateBounds();
}

std::span<const uint32_t> Mesh::Indices(size_t subMesh) const {
    if (subMesh >= m_subMeshes.size()) return {};
    return m_subMeshes[subMesh].indices;
}

Topology Mesh::TopologyOf(size_t subMesh) const {
    return subMesh < m_subMeshes.size() ? m_subMeshes[subMesh].topology : Topology::Triangles;
}

void Mesh::Clear() {
    for (Stream& stream : m_streams) {
        stream.bytes.clear();
        stream.version = ++m_version;
    }
    for (SubMesh& subMesh : m_subMeshes) {
        subMesh.indices.clear();
        subMesh.coarser.clear();
        subMesh.highest = 0;
    }
    m_vertexCount = 0;
    m_shapes.clear();
    ++m_layoutVersion;
    ++m_indexVersion;
    ++m_version;
    SetBounds({});
}

void Mesh::SetBounds(const Bounds& bounds) {
    m_bounds = bounds;
    if (m_watched) DrawWorld::Get().OnBoundsChanged(*this);
}

// --- Bounds, normals, tangents and levels of detail

/// Returns a vertex's position, whatever the vertex layout is. `positions`: where and how the positions are
/// stored. Supports floats of 32 and 16 bits; returns zero for other formats.
Vector3 Mesh::PositionAt(const PlacedElement& positions, size_t vertex) const {
    const Stream& stream = m_streams[static_cast<size_t>(positions.element.stream)];
    const std::byte* source = stream.bytes.data() + vertex * stream.stride + positions.offset;
    const auto count = static_cast<size_t>(positions.element.components);
    float numbers[4] = {};
    if (positions.element.format == VertexFormat::Float32) {
        std::memcpy(numbers, source, count * sizeof(float));
    } else if (positions.element.format == VertexFormat::Float16) {
        uint16_t halves[4] = {};
        std::memcpy(halves, source, count * sizeof(uint16_t));
        for (size_t i = 0; i < count; ++i) numbers[i] = FromHalf(halves[i]);
    }
    return {numbers[0], numbers[1], numbers[2]};
}

void Mesh::RecalculateBounds() {
    const PlacedElement* positions = FindElement(Attribute::Position);
    const bool hasPositions = positions && m_vertexCount > 0 &&
                              !m_streams[static_cast<size_t>(positions->element.stream)].bytes.empty();
    if (!hasPositions) {
        SetBounds({});
        return;
    }

    Vector3 low = PositionAt(*positions, 0), high = low;
    for (size_t i = 1; i < m_vertexCount; ++i) {
        const Vector3 p = PositionAt(*positions, i);
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    SetBounds(Bounds::FromCorners(low, high));
}

void Mesh::RecalculateNormals() {
    // A vertex's normal is the mean of its triangles' normals, weighted by their areas.
    const std::span<const Vector3> vertices = Vertices();
    std::vector<Vector3> normals(vertices.size());
    for (const SubMesh& subMesh : m_subMeshes) {
        if (!subMesh.HasTrianglesOf(vertices.size())) continue;
        for (size_t i = 0; i + 2 < subMesh.indices.size(); i += 3) {
            const uint32_t* corner = subMesh.indices.data() + i;
            const Vector3 a = vertices[corner[0]], b = vertices[corner[1]], c = vertices[corner[2]];
            const Vector3 areaNormal = Cross(b - a, c - a);  // its length is twice the triangle's area
            for (int k = 0; k < 3; ++k) normals[corner[k]] += areaNormal;
        }
    }

    for (Vector3& normal : normals) {
        const float length = normal.Length();
        // Vertices without a triangle get some valid normal.
        normal = length > 0 ? normal / length : Vector3::Up();
    }
    SetNormals(normals);
}

void Mesh::RecalculateTangents() {
    const std::span<const Vector3> vertices = Vertices(), normals = Normals();
    const std::span<const Vector2> uv = Uv();
    if (normals.size() != vertices.size() || uv.size() != vertices.size()) return;

    // For each vertex, the directions in which u and v increase: the sums of those of its triangles.
    std::vector<Vector3> uDirections(vertices.size()), vDirections(vertices.size());
    for (const SubMesh& subMesh : m_subMeshes) {
        if (!subMesh.HasTrianglesOf(vertices.size())) continue;
        for (size_t i = 0; i + 2 < subMesh.indices.size(); i += 3) {
            // Two edges of the triangle, in space (p, q) and in the texture (s, t). Find the directions u and
            // v for which p = s.x * u + s.y * v and q = t.x * u + t.y * v.
            const uint32_t* corner = subMesh.indices.data() + i;
            const Vector3 p = vertices[corner[1]] - vertices[corner[0]],
                          q = vertices[corner[2]] - vertices[corner[0]];
            const Vector2 s = uv[corner[1]] - uv[corner[0]], t = uv[corner[2]] - uv[corner[0]];
            // A triangle without area in the texture has no such directions.
            const float area = s.x * t.y - t.x * s.y;
            if (std::abs(area) < 1e-12f) continue;
            for (int k = 0; k < 3; ++k) {
                uDirections[corner[k]] += (p * t.y - q * s.y) / area;
                vDirections[corner[k]] += (q * s.x - p * t.x) / area;
            }
        }
    }

    std::vector<Vector4> tangents(vertices.size());
    for (size_t i = 0; i < tangents.size(); ++i) {
        // Make the tangent perpendicular to the normal. Vertices without a direction get any such tangent.
        Vector3 tangent = ProjectOnPlane(uDirections[i], normals[i]).Normalised();
        if (tangent == Vector3::Zero()) tangent = ProjectOnPlane(Vector3::Right(), normals[i]).Normalised();
        // In mirrored parts of the texture, v increases in the opposite direction.
        const bool isMirrored = Dot(Cross(normals[i], tangent), vDirections[i]) < 0;
        tangents[i] = {tangent.x, tangent.y, tangent.z, isMirrored ? -1.0f : 1.0f};
    }
    SetTangents(tangents);
}

std::vector<CoarseLevel> MakeCoarseLevels(const Mesh& mesh, size_t subMesh) {
    if (mesh.TopologyOf(subMesh) != Topology::Triangles) return {};
    return MakeCoarseLevels({.vertices = mesh.Vertices(),
                             .normals = mesh.Normals(),
                             .colours = mesh.Colours(),
                             .coordinates = mesh.Uv(),
                             .indices = mesh.Indices(subMesh)});
}

void Mesh::MakeCoarserLevels() {
    for (size_t i = 0; i < m_subMeshes.size(); ++i) m_subMeshes[i].coarser = MakeCoarseLevels(*this, i);
    ++m_indexVersion;
    ++m_version;
}

std::span<const CoarseLevel> Mesh::CoarserLevels(size_t subMesh) const {
    return m_subMeshes.at(subMesh).coarser;
}
void Mesh::SetCoarserLevels(std::vector<CoarseLevel> levels, size_t subMesh) {
    m_subMeshes.at(subMesh).coarser = std::move(levels);
    ++m_indexVersion;
    ++m_version;
}

// --- Blend shapes

void Mesh::AddBlendShape(std::string shape, std::span<const Vector3> moves,
                         std::span<const Vector3> normalMoves) {
    const bool fits =
        moves.size() == m_vertexCount && (normalMoves.empty() || normalMoves.size() == m_vertexCount);
    if (!fits)
        throw InvalidArgumentError(
            Format("Mesh {0}: the blend shape {1} has a different number of vertices", name, shape));

    Shape& added = m_shapes.emplace_back();
    added.name = std::move(shape);
    for (uint32_t i = 0; i < moves.size(); ++i) {
        const Vector3 normalMove = normalMoves.empty() ? Vector3::Zero() : normalMoves[i];
        const bool isMoved = moves[i].SquaredLength() + normalMove.SquaredLength() > 0;
        if (isMoved) added.moves.push_back({i, moves[i], normalMove});
    }
}

int Mesh::BlendShapeIndex(std::string_view shape) const {
    const auto found = std::ranges::find(m_shapes, shape, &Shape::name);
    return found == m_shapes.end() ? -1 : static_cast<int>(found - m_shapes.begin());
}

}  // namespace engine
