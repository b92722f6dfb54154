#pragma once

#include <utility>

#include "engine/render/ShaderValues.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuState.h"
#include "engine/render/gpu/GpuTexture.h"

namespace bench {

/// Counts the triangles and draw calls that the graphics card gets. Only one instance may exist at a time.
class DrawCounter {
public:
    struct Sum {
        double triangles = 0, calls = 0;
    };
    Sum picture, shadows;

    DrawCounter() {
        s_active = this;
        m_single = std::exchange(engine::gl.DrawElements, &Single);
        m_several = std::exchange(engine::gl.DrawElementsInstanced, &Several);
    }
    ~DrawCounter() {
        engine::gl.DrawElements = m_single;
        engine::gl.DrawElementsInstanced = m_several;
    }
    DrawCounter(const DrawCounter&) = delete;
    DrawCounter& operator=(const DrawCounter&) = delete;

private:
    static bool IntoShadows() {
        const engine::Asset<engine::Texture> shadows = engine::ShaderGlobals().GetTexture("_ShadowTexture");
        const auto* target = dynamic_cast<const engine::RenderTexture*>(shadows.Get());
        return target &&
               engine::GpuTexture::PrepareTarget(*target).framebuffer == engine::gpuState.Framebuffer();
    }
    void Count(GLsizei triangles) {
        Sum& sum = IntoShadows() ? shadows : picture;
        sum.triangles += triangles;
        ++sum.calls;
    }
    static void GL_APIENTRY Single(GLenum mode, GLsizei count, GLenum type, const void* indices) {
        s_active->Count(count / 3);
        s_active->m_single(mode, count, type, indices);
    }
    static void GL_APIENTRY Several(GLenum mode, GLsizei count, GLenum type, const void* indices,
                                    GLsizei instances) {
        s_active->Count(count / 3 * instances);
        s_active->m_several(mode, count, type, indices, instances);
    }

    static inline DrawCounter* s_active = nullptr;
    decltype(engine::gl.DrawElements) m_single;
    decltype(engine::gl.DrawElementsInstanced) m_several;
};

}  // namespace bench
