#pragma once

#include <utility>

#include "engine/render/ShaderValues.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuState.h"
#include "engine/render/gpu/GpuTexture.h"

namespace bench {

/// Counts what the graphics card is told to draw while this lives. One at a time.
class Drawn {
public:
    struct Sum {
        double triangles = 0, calls = 0;
    };
    Sum picture, shadows;

    Drawn() {
        s_counting = this;
        m_single = std::exchange(engine::gl.DrawElements, &Single);
        m_several = std::exchange(engine::gl.DrawElementsInstanced, &Several);
    }
    ~Drawn() {
        engine::gl.DrawElements = m_single;
        engine::gl.DrawElementsInstanced = m_several;
    }
    Drawn(const Drawn&) = delete;
    Drawn& operator=(const Drawn&) = delete;

private:
    static bool IntoShadows() {
        const engine::Asset<engine::Texture> shadows = engine::ShaderGlobals().GetTexture("_ShadowTexture");
        const auto* target = dynamic_cast<const engine::RenderTexture*>(shadows.Get());
        return target && engine::GpuTexture::UseTarget(*target).framebuffer == engine::gpuState.Framebuffer();
    }
    void Count(GLsizei triangles) {
        Sum& sum = IntoShadows() ? shadows : picture;
        sum.triangles += triangles;
        ++sum.calls;
    }
    static void GL_APIENTRY Single(GLenum mode, GLsizei count, GLenum type, const void* indices) {
        s_counting->Count(count / 3);
        s_counting->m_single(mode, count, type, indices);
    }
    static void GL_APIENTRY Several(GLenum mode, GLsizei count, GLenum type, const void* indices,
                                    GLsizei instances) {
        s_counting->Count(count / 3 * instances);
        s_counting->m_several(mode, count, type, indices, instances);
    }

    static inline Drawn* s_counting = nullptr;
    decltype(engine::gl.DrawElements) m_single;
    decltype(engine::gl.DrawElementsInstanced) m_several;
};

}  // namespace bench
