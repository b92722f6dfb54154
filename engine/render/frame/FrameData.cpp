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
        const float x = a.m[row], y = a.m[4 + row], z = a.m[8 + row];
        for (int column = 0; column < 4; ++column) {
            const float* c = b.m + column * 4;
            rows[row * 4 + column] = x * c[0] + y * c[1] + z * c[2];
        }
        rows[row * 4 + 3] += a.m[12 + row];
    }
}

/// Uploads `count` bytes to a buffer and leaves room for `behind` more. The buffer gets new memory each time,
/// so that the graphics card can still read the old one.
void StreamToBuffer(GLenum target, uint32_t& buffer, size_t& room, const void* bytes, size_t count,
                    size_t behind) {
    if (buffer == 0) gl.GenBuffers(1, &buffer);
    gl.BindBuffer(target, buffer);
    if (count + behind > room) room = (count + behind) * 2;
    gl.BufferData(target, static_cast<GLsizeiptr>(room), nullptr, GL_STREAM_DRAW);
    gl.BufferSubData(target, 0, static_cast<GLsizeiptr>(count), bytes);
}

}  // namespace

void FrameData::Clear() {
    m_instanceCount = m_rowCount = 0;
    m_bones.clear();
}

uint32_t FrameData::AddBones(const SkinnedMeshRenderer& renderer) {
    const std::vector<Matrix>& poses = renderer.Mesh()->bindPoses;
    const size_t step = static_cast<size_t>(Limits().uniformAlignment) / sizeof(Vector4);
    const size_t first = (m_bones.size() + step - 1) / step * step;
    const size_t count = std::min(poses.size(), MostBones);
    m_bones.resize(first + 3 * count);
    float* rows = &m_bones[first].x;
    const size_t given = std::min(count, renderer.bones.size());
    for (size_t i = 0; i < given; ++i, rows += 12) {
        if (const Transform* bone = renderer.bones[i].Get())
            WriteProduct(bone->WorldMatrix(), poses[i], rows);
        else
            WriteRows(renderer.Transform().WorldMatrix(), rows);
    }
    for (size_t i = given; i < count; ++i, rows += 12) WriteRows(renderer.Transform().WorldMatrix(), rows);
    return static_cast<uint32_t>(first * sizeof(Vector4));
}

void FrameData::Upload() {
    StreamToBuffer(GL_ARRAY_BUFFER, m_instanceBuffer, m_instanceRoom, m_instances.data(),
                   m_instanceCount * sizeof(InstanceData), 0);
    // Leave room for `MostBones` bones behind those of the last renderer: each draw call binds a range of
    // that size, however few bones the renderer has.
    if (!m_bones.empty())
        StreamToBuffer(GL_UNIFORM_BUFFER, m_boneBuffer, m_boneRoom, m_bones.data(),
                       m_bones.size() * sizeof(Vector4), MostBones * 3 * sizeof(Vector4));
}

}  // namespace engine
