#pragma once

#include <span>
#include <utility>
#include <vector>

#include "engine/render/Shader.h"
#include "engine/render/Texture.h"

namespace engine {

/// Elements on the graphics card that kernels read and write.
///
/// Has nothing without a graphics card. An appending buffer counts in a second block what kernels add to it:
///
///     layout(std430, binding = 0) buffer _Found { uint found[]; };
///     layout(std430, binding = 1) buffer _FoundCounter { uint foundCount; };
///     ... found[atomicAdd(foundCount, 1u)] = index;
class ComputeBuffer {
public:
    /// All zero at first. `stride` is the size of an element in bytes.
    ComputeBuffer(size_t count, size_t stride, bool appends = false);
    ~ComputeBuffer();
    ComputeBuffer(const ComputeBuffer&) = delete;

    size_t Count() const { return m_count; }
    size_t Stride() const { return m_stride; }

    /// The first elements; what has no room is left out.
    template <typename T>
    void SetData(const std::vector<T>& elements) {
        Write(std::as_bytes(std::span(elements)));
    }
    /// The first elements, as many as fit on both sides. Waits until the graphics card is done with them.
    template <typename T>
    void GetData(std::span<T> elements) const {
        Read(std::as_writable_bytes(elements));
    }

    /// Of an appending buffer.
    void SetCounter(uint32_t count);
    /// To a place in another buffer, in bytes.
    void CopyCounter(const ComputeBuffer& target, size_t place) const;

private:
    friend class ComputeShader;
    void Write(std::span<const std::byte> bytes);
    void Read(std::span<std::byte> bytes) const;

    size_t m_count, m_stride;
    uint32_t m_name = 0, m_counter = 0;
};

/// A shader that calculates instead of drawing, with the values that its kernels read.
///
/// Kernels are the shader's passes with a compute stage. Values, textures and buffers go by their names in
/// the shader's text and stay from one dispatch to the next. A texture that a kernel writes is a render
/// texture with `randomWrite`.
class ComputeShader : public ShaderValues {
public:
    explicit ComputeShader(Asset<Shader> shader) : m_shader(std::move(shader)) {}

    /// -1 when there is none of that name.
    int FindKernel(std::string_view name) const { return m_shader->FindPass(name); }
    void SetBuffer(PropertyName name, Asset<ComputeBuffer> buffer);
    /// Puts all of these over its own.
    void SetValues(const ShaderValues& values);
    /// Runs so many groups, whose size the kernel says. What it writes is there for all that follows.
    void Dispatch(int kernel, int x, int y = 1, int z = 1);

private:
    Asset<Shader> m_shader;
    std::vector<std::pair<PropertyName, Asset<ComputeBuffer>>> m_buffers;
};

}  // namespace engine
