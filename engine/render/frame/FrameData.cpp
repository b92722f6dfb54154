#include "engine/render/frame/FrameData.h"

#include <algorithm>

#include "engine/render/Renderer.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"

namespace engine {

namespace {

/// Writes the upper three rows of `a * b` to `rows`. Neither matrix may have a perspective.
void WriteProduct(const Matrix& a, const Matrix& b, float* rows) {
    for (int row = 0; row < 3; ++row) {
        // The matrices are stored column by column. The fourth row of `b` is 0, 0, 0, 1, so only the last
        // column of the product contains the last one of `a`.
        const float x = a.m[row], y = a.m[4 + row], z = a.m[8 + row];
        for (int column = 0; column < 4; ++column) {
            const float* c = b.m + column * 4;
            rows[row * 4 + column] = x * c[0] + y * c[1] + z * c[2];
        }
        rows[row * 4 + 3] += a.m[12 + row];
    }
}

/// Uploads `count` bytes to a buffer. The buffer gets new memory each time, so that the graphics card can
/// still read the old one. `size`: the buffer's size, which only grows. `spare`: number of bytes behind the
/// uploaded ones that must exist too, whatever they contain.
void StreamToBuffer(GLenum target, uint32_t& buffer, size_t& size, const void* bytes, size_t count,
                    size_t spare) {
    if (buffer == 0) gl.GenBuffers(1, &buffer);
    gl.BindBuffer(target, buffer);
    if (count + spare > size) size = (count + spare) * 2;
    gl.BufferData(target, static_cast<GLsizeiptr>(size), nullptr, GL_STREAM_DRAW);
    gl.BufferSubData(target, 0, static_cast<GLsizeiptr>(count), bytes);
}

}  // namespace

void FrameData::Clear() {
    m_instanceCount = m_chainEntryCount = 0;
    m_bones.clear();
}

uint32_t FrameData::AddBones(const SkinnedMeshRenderer& renderer) {
    const std::vector<Matrix>& poses = renderer.Mesh()->bindPoses;
    const size_t count = std::min(poses.size(), MostBones);

    // Begin at a multiple of the alignment that the driver requires for a range of the bone buffer.
    const size_t alignment = static_cast<size_t>(Limits().uniformAlignment) / sizeof(Vector4);
    const size_t first = (m_bones.size() + alignment - 1) / alignment * alignment;
    m_bones.resize(first + count * RowsPerBone);

    // Vertices whose bone is missing follow the renderer's own object. Each matrix has 12 numbers.
    float* rows = &m_bones[first].x;
    const size_t boneCount = std::min(count, renderer.bones.size());
    for (size_t i = 0; i < boneCount; ++i, rows += 12) {
        if (const Transform* bone = renderer.bones[i].Get())
            WriteProduct(bone->WorldMatrix(), poses[i], rows);
        else
            WriteRows(renderer.Transform().WorldMatrix(), rows);
    }
    for (size_t i = boneCount; i < count; ++i, rows += 12)
        WriteRows(renderer.Transform().WorldMatrix(), rows);

    return static_cast<uint32_t>(first * sizeof(Vector4));
}

/// Uploads the instances, and the bones if there are any.
void FrameData::Upload() {
    StreamToBuffer(GL_ARRAY_BUFFER, m_instanceBuffer, m_instanceBufferSize, m_instances.data(),
                   m_instanceCount * sizeof(InstanceData), /*spare=*/0);
    if (m_bones.empty()) return;
    // Leave room for `MostBones` bones behind those of the last renderer: each draw call binds a range of
    // that size, however few bones the renderer has.
    StreamToBuffer(GL_UNIFORM_BUFFER, m_boneBuffer, m_boneBufferSize, m_bones.data(),
                   m_bones.size() * sizeof(Vector4), /*spare=*/MostBones * RowsPerBone * sizeof(Vector4));
}

}  // namespace engine
