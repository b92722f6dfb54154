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
    : m_count(count), m_stride(stride), m_name(MakeBuffer(std::max<size_t>(count * stride, 4))) {
    if (appends) m_counter = MakeBuffer(sizeof(uint32_t));
}

ComputeBuffer::~ComputeBuffer() {
    DiscardGpuObject(GpuObject::Buffer, m_name);
    DiscardGpuObject(GpuObject::Buffer, m_counter);
}

void ComputeBuffer::Write(std::span<const std::byte> bytes) {
    WriteBuffer(m_name, bytes.first(std::min(bytes.size(), m_count * m_stride)));
}

void ComputeBuffer::Read(std::span<std::byte> bytes) const {
    const size_t size = std::min(bytes.size(), m_count * m_stride);
    if (m_name == 0 || size == 0) return;
    gl.BindBuffer(GL_SHADER_STORAGE_BUFFER, m_name);
    const void* mapped =
        gl.MapBufferRange(GL_SHADER_STORAGE_BUFFER, 0, static_cast<GLsizeiptr>(size), GL_MAP_READ_BIT);
    if (!mapped) return;
    std::memcpy(bytes.data(), mapped, size);
    gl.UnmapBuffer(GL_SHADER_STORAGE_BUFFER);
}

void ComputeBuffer::SetCounter(uint32_t count) {
    WriteBuffer(m_counter, std::as_bytes(std::span(&count, 1)));
}

void ComputeBuffer::CopyCounterTo(const ComputeBuffer& target, size_t place) const {
    if (m_counter == 0 || place + sizeof(uint32_t) > target.m_count * target.m_stride) return;
    gl.BindBuffer(GL_COPY_READ_BUFFER, m_counter);
    gl.BindBuffer(GL_COPY_WRITE_BUFFER, target.m_name);
    gl.CopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, 0, static_cast<GLintptr>(place),
                         sizeof(uint32_t));
}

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
    if (!gl.DispatchCompute || kernel < 0 || kernel >= m_shader->PassCount()) return;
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
    gl.MemoryBarrier(GL_ALL_BARRIER_BITS);
}

/// Binds the textures that the program writes. Returns false and logs an error if one isn't set.
bool ComputeShader::BindImages(const Program& program) const {
    for (const Program::Binding& image : program.images) {
        const Asset<Texture> texture = GetTexture(image.name);
        if (!texture) {
            LogError("The compute shader {0} needs the texture {1}, which isn't set", m_shader->Name(),
                     image.name.Text());
            return false;
        }
        gl.BindImageTexture(image.place, GpuTexture::Prepare(texture.Get()).name, /*level=*/0,
                            /*layered=*/GL_FALSE, /*layer=*/0, GL_READ_WRITE,
                            ToGlFormat(texture->Format()).stored);
    }
    return true;
}

/// Binds the buffers that the program uses, and their counters. Returns false and logs an error if one isn't
/// set.
bool ComputeShader::BindBuffers(const Program& program) const {
    for (const Program::Binding& block : program.buffers) {
        // The block is either a buffer itself or the counter of one.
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
        gl.BindBufferBase(GL_SHADER_STORAGE_BUFFER, block.place,
                          isCounter ? buffer.m_counter : buffer.m_name);
    }
    return true;
}

}  // namespace engine
