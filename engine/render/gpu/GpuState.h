#pragma once

#include <array>
#include <cstdint>

namespace engine {

/// How a pass draws over what is there; see Shader for the numbers.
struct RenderState {
    uint8_t cull = 2;
    bool write = true;
    uint8_t test = 4;
    uint8_t source = 1, destination = 0;
    bool colour = true;
    bool mirrored = false;

    bool operator==(const RenderState&) const = default;
};

/// What the graphics card is set to, so that nothing is said twice.
class GpuState {
public:
    static constexpr int Units = 16;

    void UseProgram(uint32_t program);
    void BindVertexArray(uint32_t vertexArray) {
        if (m_vertexArray != vertexArray) ChangeVertexArray(vertexArray);
    }
    void BindTexture(int unit, uint32_t target, uint32_t name);
    /// For changes to the texture itself, at a place where no shader looks.
    void TakeTexture(uint32_t target, uint32_t name);
    void BindFramebuffer(uint32_t framebuffer, int width, int height);
    void SetViewport(int x, int y, int width, int height);
    void Set(const RenderState& state) {
        if (!m_stateKnown || m_state != state) ChangeState(state);
    }
    /// Others have called the graphics card: the next settings are all said again.
    void Forget();

    uint32_t Framebuffer() const { return m_framebuffer; }

private:
    struct Bound {
        uint32_t target = 0, name = 0;
        bool operator==(const Bound&) const = default;
    };
    static constexpr uint32_t Unknown = UINT32_MAX;
    void SetUnit(int unit);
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
