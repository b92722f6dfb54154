#pragma once

#include <span>
#include <utility>
#include <vector>

#include "engine/render/Shader.h"
#include "engine/render/Texture.h"

namespace engine {

struct Program;

/// An array on the graphics card that compute shaders read and write.
///
/// Stores nothing if there is no graphics card. With `appends`, it also has a counter for elements that the
/// shader appends. In the shader, the counter is a block of its own, whose name ends with "Counter":
///
///     layout(std430, binding = 0) buffer _Found { uint found[]; };
///     layout(std430, binding = 1) buffer _FoundCounter { uint foundCount; };
///     ... found[atomicAdd(foundCount, 1u)] = index;
class ComputeBuffer {
public:
    /// Creates `count` elements of `stride` bytes each, all zero.
    ComputeBuffer(size_t count, size_t stride, bool appends = false);
    ~ComputeBuffer();
    ComputeBuffer(const ComputeBuffer&) = delete;

    size_t Count() const { return m_count; }
    size_t Stride() const { return m_stride; }

    /// Replaces the first elements of the buffer. Elements that don't fit are ignored.
    template <typename T>
    void SetData(const std::vector<T>& elements) {
        Write(std::as_bytes(std::span(elements)));
    }
    /// Copies the buffer's first elements into `elements`, until either of the two ends. Blocks until the
    /// graphics card has finished writing to the buffer.
    template <typename T>
    void GetData(std::span<T> elements) const {
        Read(std::as_writable_bytes(elements));
    }

    /// Sets the counter of a buffer that was created with `appends`.
    void SetCounter(uint32_t count);
    /// Copies the counter of a buffer that was created with `appends` into `target`, `offset` bytes after its
    /// start. Does nothing if `target` is too small.
    void CopyCounterTo(const ComputeBuffer& target, size_t offset) const;

private:
    friend class ComputeShader;
    void Write(std::span<const std::byte> bytes);
    void Read(std::span<std::byte> bytes) const;

    size_t m_count, m_stride;
    /// The OpenGL names of the buffer and its counter; 0 if there is none.
    uint32_t m_glBuffer = 0, m_glCounter = 0;
};

/// A shader for calculations instead of drawing, with the values that it reads.
///
/// Each pass with a compute stage is a kernel. Values, textures and buffers are set by their names in the
/// shader's text, and are kept from one dispatch to the next. A texture that a kernel writes must be a render
/// texture with `randomWrite`.
class ComputeShader : public ShaderValues {
public:
    explicit ComputeShader(Asset<Shader> shader) : m_shader(std::move(shader)) {}

    /// Returns -1 if there is no kernel of that name.
    int FindKernel(std::string_view name) const { return m_shader->FindPass(name); }
    void SetBuffer(PropertyName name, Asset<ComputeBuffer> buffer);
    /// Copies `values` into this shader, and overwrites values of the same name.
    void SetValues(const ShaderValues& values);
    /// Runs x * y * z work groups; the kernel declares their size. Later draw calls and dispatches see the
    /// results without further synchronisation. Does nothing if the kernel doesn't exist or doesn't compile,
    /// or if a buffer or a texture that it writes isn't set.
    void Dispatch(int kernel, int x, int y = 1, int z = 1);

private:
    bool BindImages(const Program& program) const;
    bool BindBuffers(const Program& program) const;

    Asset<Shader> m_shader;
    std::vector<std::pair<PropertyName, Asset<ComputeBuffer>>> m_buffers;
};

}  // namespace engine
