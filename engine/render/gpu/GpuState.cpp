#include "engine/render/gpu/GpuState.h"

#include "engine/render/gpu/Functions.h"

namespace engine {

GpuState gpuState;

namespace {

// The comment on class Shader lists the numbers of blend factors and depth tests.
GLenum BlendFactor(uint8_t factor) {
    constexpr GLenum Factors[] = {GL_ZERO,
                                  GL_ONE,
                                  GL_DST_COLOR,
                                  GL_SRC_COLOR,
                                  GL_ONE_MINUS_DST_COLOR,
                                  GL_SRC_ALPHA,
                                  GL_ONE_MINUS_SRC_COLOR,
                                  GL_DST_ALPHA,
                                  GL_ONE_MINUS_DST_ALPHA,
                                  GL_SRC_ALPHA_SATURATE,
                                  GL_ONE_MINUS_SRC_ALPHA};
    return factor < std::size(Factors) ? Factors[factor] : GL_ONE;
}

GLenum DepthTest(uint8_t test) {
    constexpr GLenum Tests[] = {GL_ALWAYS,  GL_NEVER,    GL_LESS,   GL_EQUAL, GL_LEQUAL,
                                GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
    return test < std::size(Tests) ? Tests[test] : GL_LEQUAL;
}

void SetEnabled(GLenum feature, bool on) {
    if (on)
        gl.Enable(feature);
    else
        gl.Disable(feature);
}

}  // namespace

void GpuState::UseProgram(uint32_t program) {
    if (m_program == program) return;
    m_program = program;
    gl.UseProgram(program);
}

void GpuState::ChangeVertexArray(uint32_t vertexArray) {
    m_vertexArray = vertexArray;
    gl.BindVertexArray(vertexArray);
}

/// Binds a texture for drawing, unless the unit has it already.
void GpuState::BindTexture(int unit, uint32_t target, uint32_t name) {
    Bound& bound = m_textures[static_cast<size_t>(unit)];
    if (bound == Bound{target, name}) return;
    bound = {target, name};
    SelectUnit(unit);
    gl.BindTexture(target, name);
}

void GpuState::BindForUpdate(uint32_t target, uint32_t name) {
    constexpr int UnusedUnit = Units - 1;
    // Changes apply to the texture of the selected unit. BindTexture() doesn't select the unit if the texture
    // is bound there already.
    SelectUnit(UnusedUnit);
    BindTexture(UnusedUnit, target, name);
}

void GpuState::SelectUnit(int unit) {
    if (m_unit == unit) return;
    m_unit = unit;
    gl.ActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(unit));
}

void GpuState::BindFramebuffer(uint32_t framebuffer, int width, int height) {
    if (m_framebuffer != framebuffer) {
        m_framebuffer = framebuffer;
        gl.BindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    }
    SetViewport(0, 0, width, height);
}

void GpuState::SetViewport(int x, int y, int width, int height) {
    if (m_viewport == std::array{x, y, width, height}) return;
    m_viewport = {x, y, width, height};
    gl.Viewport(x, y, width, height);
}

/// Sets the culling, depth and blend settings that differ from the current ones.
void GpuState::ChangeState(const RenderState& state) {
    const bool setAll = !m_stateKnown;
    const RenderState old = m_state;
    m_state = state;
    m_stateKnown = true;

    if (setAll || old.cull != state.cull) {
        // 0 culls nothing, 1 front faces, 2 back faces.
        const bool culls = state.cull != 0;
        SetEnabled(GL_CULL_FACE, culls);
        if (culls) gl.CullFace(state.cull == 1 ? GL_FRONT : GL_BACK);
    }
    // Front faces are clockwise, unless a negative scale or drawing upside down reverses them.
    if (setAll || old.mirrored != state.mirrored) gl.FrontFace(state.mirrored ? GL_CCW : GL_CW);
    if (setAll || old.depthWrite != state.depthWrite) gl.DepthMask(state.depthWrite ? GL_TRUE : GL_FALSE);
    if (setAll || old.depthTest != state.depthTest) {
        // 0 turns the test off. The comment on class Shader explains the other numbers.
        SetEnabled(GL_DEPTH_TEST, state.depthTest != 0);
        gl.DepthFunc(DepthTest(state.depthTest));
    }
    if (setAll || old.colourWrite != state.colourWrite) {
        const GLboolean on = state.colourWrite ? GL_TRUE : GL_FALSE;
        gl.ColorMask(on, on, on, on);
    }
    if (setAll || old.blendSource != state.blendSource || old.blendDestination != state.blendDestination) {
        // The factors one and zero replace the old colour, which needs no blending.
        const bool replacesColour = state.blendSource == 1 && state.blendDestination == 0;
        SetEnabled(GL_BLEND, !replacesColour);
        gl.BlendFunc(BlendFactor(state.blendSource), BlendFactor(state.blendDestination));
    }
}

void GpuState::Invalidate() { *this = GpuState(); }

}  // namespace engine
