#pragma once

#include <array>
#include <cstdint>

namespace engine {

/// How a pass handles culling, depth and blending. The comment on class Shader explains the numbers.
struct RenderState {
    uint8_t cull = 2;
    bool depthWrite = true;
    uint8_t depthTest = 4;
    uint8_t blendSource = 1, blendDestination = 0;
    bool colourWrite = true;
    bool mirrored = false;

    bool operator==(const RenderState&) const = default;
};

/// Remembers the OpenGL state, to skip calls that wouldn't change it.
class GpuState {
public:
    static constexpr int Units = 16;

    void UseProgram(uint32_t program);
    void BindVertexArray(uint32_t vertexArray) {
        if (m_vertexArray != vertexArray) ChangeVertexArray(vertexArray);
    }
    void BindTexture(int unit, uint32_t target, uint32_t name);
    /// Binds a texture to a unit that no shader reads, so that the texture itself can be changed.
    void BindForUpdate(uint32_t target, uint32_t name);
    /// Binds a framebuffer of this size, and sets the viewport to all of it.
    void BindFramebuffer(uint32_t framebuffer, int width, int height);
    void SetViewport(int x, int y, int width, int height);
    void Set(const RenderState& state) {
        if (!m_stateKnown || m_state != state) ChangeState(state);
    }
    /// Forgets the state, so that everything is set again. Call this after other code has used OpenGL.
    void Invalidate();

    uint32_t Framebuffer() const { return m_framebuffer; }

private:
    struct Bound {
        uint32_t target = 0, name = 0;
        bool operator==(const Bound&) const = default;
    };
    static constexpr uint32_t Unknown = UINT32_MAX;
    void SelectUnit(int unit);
    void ChangeVertexArray(uint32_t vertexArray);
    void ChangeState(const RenderState& state);

    uint32_t m_program = Unknown, m_vertexArray = Unknown, m_framebuffer = Unknown;
    int m_unit = -1;
    std::array<Bound, Units> m_textures;
    std::array<int, 4> m_viewport{-1, -1, -1, -1};
    RenderState m_state;
    bool m_stateKnown = false;
};

extern GpuState gpuState;

}  // namespace engine
