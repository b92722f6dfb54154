#include "engine/render/Compute.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/base/Log.h"
#include "engine/render/frame/PreparedMaterial.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

/// Creates a buffer on the graphics card that is filled with zeros. Returns 0 without a graphics card.
uint32_t MakeBuffer(size_t size) {
    if (!gl.GenBuffers) return 0;
    uint32_t name = 0;
    gl.GenBuffers(1, &name);
    gl.BindBuffer(GL_SHADER_STORAGE_BUFFER, name);
    const std::vector<std::byte> zeros(size);
    gl.BufferData(GL_SHADER_STORAGE_BUFFER, static_cast<GLsizeiptr>(size), zeros.data(), GL_DYNAMIC_COPY);
    return name;
}

void WriteBuffer(uint32_t name, std::span<const std::byte> bytes) {
    if (name == 0 || bytes.empty()) return;
    gl.BindBuffer(GL_SHADER_STORAGE_BUFFER, name);
    gl.BufferSubData(GL_SHADER_STORAGE_BUFFER, 0, static_cast<GLsizeiptr>(bytes.size()), bytes.data());
}

}  // namespace

ComputeBuffer::ComputeBuffer(size_t count, size_t stride, bool appends)
    : m_count(count), m_stride(stride), m_glBuffer(MakeBuffer(std::max<size_t>(count * stride, 4))) {
    if (appends) m_glCounter = MakeBuffer(sizeof(uint32_t));
}

ComputeBuffer::~ComputeBuffer() {
    DiscardGpuObject(GpuObject::Buffer, m_glBuffer);
    DiscardGpuObject(GpuObject::Buffer, m_glCounter);
}

void ComputeBuffer::Write(std::span<const std::byte> bytes) {
    WriteBuffer(m_glBuffer, bytes.first(std::min(bytes.size(), m_count * m_stride)));
}

/// Copies the buffer's content to `bytes`. Leaves `bytes` unchanged if the driver can't give access to the
/// buffer.
void ComputeBuffer::Read(std::span<std::byte> bytes) const {
    const size_t size = std::min(bytes.size(), m_count * m_stride);
    if (m_glBuffer == 0 || size == 0) return;
    gl.BindBuffer(GL_SHADER_STORAGE_BUFFER, m_glBuffer);
    const void* mapped =
        gl.MapBufferRange(GL_SHADER_STORAGE_BUFFER, 0, static_cast<GLsizeiptr>(size), GL_MAP_READ_BIT);
    if (!mapped) return;
    std::memcpy(bytes.data(), mapped, size);
    gl.UnmapBuffer(GL_SHADER_STORAGE_BUFFER);
}

void ComputeBuffer::SetCounter(uint32_t count) {
    WriteBuffer(m_glCounter, std::as_bytes(std::span(&count, 1)));
}

void ComputeBuffer::CopyCounterTo(const ComputeBuffer& target, size_t offset) const {
    const bool fits = offset + sizeof(uint32_t) <= target.m_count * target.m_stride;
    if (m_glCounter == 0 || !fits) return;
    gl.BindBuffer(GL_COPY_READ_BUFFER, m_glCounter);
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, target.m_glBuffer);
    gl.CopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, /*readOffset=*/0,
                         static_cast<GLintptr>(offset), sizeof(uint32_t));
}

/// Sets the buffer of this name, or replaces it.
void ComputeShader::SetBuffer(PropertyName name, Asset<ComputeBuffer> buffer) {
    const auto found =
        std::ranges::find(m_buffers, name, &std::pair<PropertyName, Asset<ComputeBuffer>>::first);
    if (found != m_buffers.end())
        found->second = std::move(buffer);
    else
        m_buffers.emplace_back(name, std::move(buffer));
}

void ComputeShader::SetValues(const ShaderValues& values) {
    for (const Entry& entry : values.Entries()) {
        const float* numbers = values.Numbers(entry);
        switch (entry.kind) {
            case Kind::Float:
                SetFloats(entry.name, {numbers, entry.count});
                break;
            case Kind::Integer:
                // Integers are stored as the bits of a float.
                SetInteger(entry.name, std::bit_cast<int32_t>(*numbers));
                break;
            case Kind::Vector:
                SetVectors(entry.name, values.GetVectors(entry.name));
                break;
            case Kind::Matrix:
                SetMatrices(entry.name, values.GetMatrices(entry.name));
                break;
            case Kind::Texture:
                SetTexture(entry.name, values.TextureOf(entry));
                break;
        }
    }
}

void ComputeShader::Dispatch(int kernel, int x, int y, int z) {
    const bool hasGpuContext = gl.DispatchCompute != nullptr;
    if (!hasGpuContext || kernel < 0 || kernel >= m_shader->PassCount()) return;
    constexpr uint32_t NoKeywords = 0;
    PreparedMaterial::Pass pass;
    pass.program = m_shader->Source().ProgramFor(static_cast<size_t>(kernel), NoKeywords);
    if (!pass.program) return;

    // Bring the textures up to date: upload changes, resolve samples and update mip levels.
    for (const Entry& entry : Entries()) {
        if (entry.kind == Kind::Texture) GpuTexture::Prepare(TextureOf(entry).Get());
    }

    gpuState.UseProgram(pass.program->name);
    // Upload the defaults first, so that this shader's own values replace them.
    UploadBlock(pass, m_shader->Defaults());
    UploadBlock(pass, *this);
    if (!BindImages(*pass.program) || !BindBuffers(*pass.program)) return;

    gl.DispatchCompute(static_cast<GLuint>(x), static_cast<GLuint>(y), static_cast<GLuint>(z));
    // Let later draw calls and dispatches see the results.
    gl.MemoryBarrier(GL_ALL_BARRIER_BITS);
}

/// Binds the textures that the program writes, which OpenGL calls images. Returns false and logs an error if
/// one isn't set.
bool ComputeShader::BindImages(const Program& program) const {
    for (const Program::Binding& image : program.images) {
        const Asset<Texture> texture = GetTexture(image.name);
        if (!texture) {
            LogError("The compute shader {0} needs the texture {1}, which isn't set", m_shader->Name(),
                     image.name.Text());
            return false;
        }
        gl.BindImageTexture(image.binding, GpuTexture::Prepare(texture.Get()).name, /*level=*/0,
                            /*layered=*/GL_FALSE, /*layer=*/0, GL_READ_WRITE,
                            ToGlFormat(texture->Format()).stored);
    }
    return true;
}

/// Binds the buffers that the program uses, and the counters of elements that it appends to them. Returns
/// false and logs an error if a buffer isn't set.
bool ComputeShader::BindBuffers(const Program& program) const {
    for (const Program::Binding& block : program.buffers) {
        // The block is either a buffer itself or its counter: "_Found" has the counter "_FoundCounter".
        const auto found = std::ranges::find_if(m_buffers, [&](const auto& buffer) {
            return buffer.first == block.name || buffer.first.Text() + "Counter" == block.name.Text();
        });
        if (found == m_buffers.end() || !found->second) {
            LogError("The compute shader {0} needs the buffer {1}, which isn't set", m_shader->Name(),
                     block.name.Text());
            return false;
        }
        const ComputeBuffer& buffer = *found->second;
        const bool isCounter = found->first != block.name;
        gl.BindBufferBase(GL_SHADER_STORAGE_BUFFER, block.binding,
                          isCounter ? buffer.m_glCounter : buffer.m_glBuffer);
    }
    return true;
}

}  // namespace engine
