#include "engine/render/gpu/GpuMesh.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "engine/render/frame/DrawWorld.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuState.h"

namespace engine {

void FillBuffer(uint32_t target, uint32_t& buffer, size_t& capacity, const void* bytes, size_t byteCount) {
    if (buffer == 0) gl.GenBuffers(1, &buffer);
    gl.BindBuffer(target, buffer);
    if (byteCount > capacity) {
        // Add a quarter, so that a growing mesh doesn't need new memory each time.
        capacity = byteCount + byteCount / 4;
        gl.BufferData(target, static_cast<GLsizeiptr>(capacity), nullptr, GL_DYNAMIC_DRAW);
    }
    if (byteCount > 0) gl.BufferSubData(target, 0, static_cast<GLsizeiptr>(byteCount), bytes);
}

GpuMesh::~GpuMesh() {
    for (const Buffer& buffer : m_buffers) DiscardGpuObject(GpuObject::Buffer, buffer.name);
    DiscardGpuObject(GpuObject::Buffer, m_indices.name);
    DiscardGpuObject(GpuObject::VertexArray, vertexArray);
}

void AddInstanceAttributes() {
    // Common.glsl declares these attributes with the same locations.

    // InstanceData::world: the upper three rows of a matrix
    for (uint32_t row = 0; row < 3; ++row) {
        constexpr uint32_t RowSize = 4 * sizeof(float);
        gl.EnableVertexAttribArray(InstanceLocation + row);
        gl.VertexAttribFormat(InstanceLocation + row, 4, GL_FLOAT, GL_FALSE, row * RowSize);
        gl.VertexAttribBinding(InstanceLocation + row, InstanceBinding);
    }
    // InstanceData::lamps and InstanceData::ignoresShadows, as one attribute
    constexpr uint32_t LampsLocation = InstanceLocation + 3;
    gl.EnableVertexAttribArray(LampsLocation);
    gl.VertexAttribIFormat(LampsLocation, 2, GL_UNSIGNED_INT, offsetof(InstanceData, lamps));
    gl.VertexAttribBinding(LampsLocation, InstanceBinding);
    // InstanceData::values
    constexpr uint32_t ValuesLocation = InstanceLocation + 4;
    gl.EnableVertexAttribArray(ValuesLocation);
    gl.VertexAttribFormat(ValuesLocation, 4, GL_FLOAT, GL_FALSE, offsetof(InstanceData, values));
    gl.VertexAttribBinding(ValuesLocation, InstanceBinding);
    // Take the next InstanceData for each object, not for each vertex.
    gl.VertexBindingDivisor(InstanceBinding, 1);
}

void GpuMesh::SetUpVertexArray(const Mesh& mesh, uint32_t& array, uint32_t positions,
                               uint32_t normals) const {
    if (array == 0) gl.GenVertexArrays(1, &array);
    gpuState.BindVertexArray(array);
    // Turn off the attributes of the mesh's previous layout, because the new one may lack some of them.
    for (GLuint location = 0; location < InstanceLocation; ++location) gl.DisableVertexAttribArray(location);
    if (m_indices.name != 0) gl.BindBuffer(GL_ELEMENT_ARRAY_BUFFER, m_indices.name);

    for (const auto& [element, offset] : mesh.m_elements) {
        const auto streamNumber = static_cast<size_t>(element.stream);
        const Mesh::Stream& stream = mesh.m_streams[streamNumber];
        // Leave out lists that don't have one entry for each vertex. Shaders read the attribute's default
        // value then.
        if (stream.bytes.empty() || stream.bytes.size() != stream.stride * mesh.VertexCount()) continue;

        // Describe the attribute's numbers. Shaders read the numbers of bones as integers, and other bytes
        // and shorts as fractions from 0 to 1.
        const auto location = static_cast<GLuint>(element.attribute);
        constexpr GLenum Types[] = {GL_FLOAT, GL_HALF_FLOAT, GL_UNSIGNED_BYTE, GL_UNSIGNED_SHORT};
        const GLenum type = Types[static_cast<size_t>(element.format)];
        gl.EnableVertexAttribArray(location);
        if (element.attribute == VertexAttribute::Bones) {
            gl.VertexAttribIFormat(location, element.components, type, offset);
        } else {
            const bool isFraction =
                element.format == VertexFormat::Byte || element.format == VertexFormat::UInt16;
            gl.VertexAttribFormat(location, element.components, type, /*normalized=*/isFraction, offset);
        }

        // Bind the buffer that contains them: the mesh's own, or the one that the caller passes for positions
        // or normals.
        uint32_t buffer = m_buffers[streamNumber].name;
        if (positions != 0 && element.attribute == VertexAttribute::Position) buffer = positions;
        if (normals != 0 && element.attribute == VertexAttribute::Normal) buffer = normals;
        const auto binding = static_cast<GLuint>(streamNumber);
        gl.VertexAttribBinding(location, binding);
        gl.BindVertexBuffer(binding, buffer, /*offset=*/0, static_cast<GLsizei>(stream.stride));
    }
    AddInstanceAttributes();
}

/// Uploads the mesh's vertex lists that have changed.
void GpuMesh::UploadStreams(const Mesh& mesh) {
    for (size_t i = 0; i < mesh.m_streams.size(); ++i) {
        const Mesh::Stream& stream = mesh.m_streams[i];
        Buffer& buffer = m_buffers[i];
        if (buffer.version == stream.version) continue;
        buffer.version = stream.version;
        FillBuffer(GL_ARRAY_BUFFER, buffer.name, buffer.size, stream.bytes.data(), stream.bytes.size());
    }
}

/// Adds indices to the content of the index buffer, which UploadIndices() uploads. Returns their range.
GpuMesh::Range GpuMesh::AddIndices(const std::vector<uint32_t>& indices) {
    const size_t offset = m_indexBytes.size();
    const size_t indexSize = wideIndices ? sizeof(uint32_t) : sizeof(uint16_t);
    m_indexBytes.resize(offset + indices.size() * indexSize);
    std::byte* const added = m_indexBytes.data() + offset;
    if (wideIndices) {
        std::ranges::copy(indices, reinterpret_cast<uint32_t*>(added));
    } else {
        std::ranges::transform(indices, reinterpret_cast<uint16_t*>(added),
                               [](uint32_t index) { return static_cast<uint16_t>(index); });
    }
    return {.first = static_cast<uint32_t>(offset), .count = static_cast<uint32_t>(indices.size())};
}

/// Uploads the triangles of all sub-meshes and of their levels of detail.
void GpuMesh::UploadIndices(const Mesh& mesh) {
    m_indices.version = mesh.m_indexVersion;
    wideIndices = mesh.VertexCount() > UINT16_MAX;
    parts.clear();
    combined.reset();
    hasCoarser = false;
    m_indexBytes.clear();

    // The buffer begins with the sub-meshes, side by side, so that CombineSubMeshes() can use them as one
    // range. Their levels of detail come after them.
    for (const Mesh::SubMesh& subMesh : mesh.m_subMeshes) {
        constexpr GLenum Modes[] = {GL_TRIANGLES, GL_LINES, GL_LINE_STRIP, GL_POINTS};
        parts.push_back({.all = AddIndices(subMesh.indices),
                         .mode = Modes[static_cast<size_t>(subMesh.topology)],
                         .highest = subMesh.highest,
                         .coarser = {}});
    }
    for (size_t i = 0; i < parts.size(); ++i) {
        for (const CoarseLevel& coarser : mesh.m_subMeshes[i].coarser)
            parts[i].coarser.push_back({coarser.error, AddIndices(coarser.indices)});
        hasCoarser |= !parts[i].coarser.empty();
    }
    CombineSubMeshes(mesh);

    // Bind the mesh's vertex array first: FillBuffer() binds the index buffer, and OpenGL stores this binding
    // in the vertex array that is bound.
    gpuState.BindVertexArray(vertexArray);
    FillBuffer(GL_ELEMENT_ARRAY_BUFFER, m_indices.name, m_indices.size, m_indexBytes.data(),
               m_indexBytes.size());
}

/// Combines all sub-meshes into one, with levels of detail of its own. If the materials allow it, the mesh's
/// shadow then takes a single draw call.
void GpuMesh::CombineSubMeshes(const Mesh& mesh) {
    // A draw call can't mix triangles with lines or points.
    const auto isTriangles = [](const Part& part) { return part.mode == GL_TRIANGLES; };
    if (parts.size() < 2 || !std::ranges::all_of(parts, isTriangles)) return;

    // The indices of all sub-meshes lie side by side in the buffer, so together they are a single range.
    combined = parts.front();
    combined->all.count = 0;
    combined->coarser.clear();
    std::vector<float> errors;  // of the sub-meshes' levels of detail; see CoarseLevel::error
    for (const Part& part : parts) {
        combined->all.count += part.all.count;
        combined->highest = std::max(combined->highest, part.highest);
        for (const Part::Coarser& coarser : part.coarser) errors.push_back(coarser.error);
    }

    // Add levels of detail for the whole mesh. In each level, every sub-mesh has its coarsest version within
    // the allowed error. Errors that differ by at most half share a level.
    std::ranges::sort(errors);
    auto nextError = errors.begin();
    while (nextError != errors.end()) {
        nextError = std::ranges::upper_bound(nextError, errors.end(), *nextError * 1.5f);
        const float allowedError = *std::prev(nextError);
        std::vector<uint32_t> indices;
        for (const Mesh::SubMesh& subMesh : mesh.m_subMeshes) {
            const std::vector<uint32_t>* chosen = &subMesh.indices;
            for (const CoarseLevel& coarser : subMesh.coarser) {
                if (coarser.error <= allowedError) chosen = &coarser.indices;
            }
            indices.insert(indices.end(), chosen->begin(), chosen->end());
        }
        combined->coarser.push_back({allowedError, AddIndices(indices)});
    }
}

/// Uploads what has changed in the mesh since the last call. Creates its data on the graphics card at the
/// first call.
const GpuMesh& GpuMesh::Upload(const Mesh& mesh) {
    if (!mesh.m_gpu) mesh.m_gpu = std::make_unique<GpuMesh>();
    GpuMesh& gpu = *mesh.m_gpu;
    gpu.version = mesh.m_version;

    if (gpu.m_buffers.size() < mesh.m_streams.size()) gpu.m_buffers.resize(mesh.m_streams.size());
    gpu.UploadStreams(mesh);

    const bool hasNewLayout = gpu.m_layoutVersion != mesh.m_layoutVersion;
    if (hasNewLayout) gpu.SetUpVertexArray(mesh, gpu.vertexArray);
    gpu.m_layoutVersion = mesh.m_layoutVersion;
    // Without bones, the list of influences is empty.
    gpu.skinned = mesh.BoneInfluences().size() == mesh.VertexCount();

    const bool hasNewIndices = gpu.m_indices.version != mesh.m_indexVersion;
    if (hasNewIndices) gpu.UploadIndices(mesh);
    return gpu;
}

}  // namespace engine
