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
    /// Numbers of triangles and of draw calls.
    struct Sum {
        double triangles = 0, calls = 0;
    };
    Sum picture, shadows;

    DrawCounter() {
        s_active = this;
        m_drawOne = std::exchange(engine::gl.DrawElements, &DrawOne);
        m_drawInstances = std::exchange(engine::gl.DrawElementsInstanced, &DrawInstances);
    }
    ~DrawCounter() {
        engine::gl.DrawElements = m_drawOne;
        engine::gl.DrawElementsInstanced = m_drawInstances;
    }
    DrawCounter(const DrawCounter&) = delete;
    DrawCounter& operator=(const DrawCounter&) = delete;

private:
    /// Returns whether the current draw call draws into the shadow map, not into the picture.
    static bool IsShadowPass() {
        const engine::Asset<engine::Texture> shadows = engine::ShaderGlobals().GetTexture("_ShadowTexture");
        const auto* target = dynamic_cast<const engine::RenderTexture*>(shadows.Get());
        return target &&
               engine::GpuTexture::PrepareTarget(*target).framebuffer == engine::gpuState.Framebuffer();
    }
    void Count(GLsizei triangles) {
        Sum& sum = IsShadowPass() ? shadows : picture;
        sum.triangles += triangles;
        ++sum.calls;
    }
    /// The next two functions replace those of the driver: they count the triangles, then call the driver's
    /// function.
    static void GL_APIENTRY DrawOne(GLenum mode, GLsizei count, GLenum type, const void* indices) {
        s_active->Count(count / 3);
        s_active->m_drawOne(mode, count, type, indices);
    }
    static void GL_APIENTRY DrawInstances(GLenum mode, GLsizei count, GLenum type, const void* indices,
                                          GLsizei instances) {
        s_active->Count(count / 3 * instances);
        s_active->m_drawInstances(mode, count, type, indices, instances);
    }

    static inline DrawCounter* s_active = nullptr;
    decltype(engine::gl.DrawElements) m_drawOne;
    decltype(engine::gl.DrawElementsInstanced) m_drawInstances;
};

}  // namespace bench
