#pragma once

#include <functional>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/base/Describe.h"
#include "engine/render/Renderer.h"

namespace Telvo::RenderPipelines {

BOOST_DEFINE_ENUM_CLASS(RenderingMode, Opaque, Cutout, Fade, Transparent)

/// Changes the shaders of avatars' materials, and how transparent the materials are.
///
/// Functions that take an object or renderers change the renderers' own copies of the materials, so other
/// objects with the same material don't change. Main thread only.
class PiplineShaderMngr : public VR::Singleton<PiplineShaderMngr> {
public:
    using Shader = engine::Asset<engine::Shader>;
    using Material = engine::Asset<engine::Material>;
    using Renderers = std::vector<engine::Ref<engine::Renderer>>;

    // Each shader is looked up when it's first needed, and then kept. StandardShader is either the shader
    // "Standard" or the avatars' own shader for the standard pipeline, depending on which was needed first.
    inline static Shader FadeShader, UrpShader, StandardShader;

    static void SetMaterialRenderingMode(const Material& material, RenderingMode renderingMode);
    /// Returns the mode that SetMaterialRenderingMode() has set, or Opaque for any other settings.
    static RenderingMode GetRenderMode(const Material& material);

    /// Makes all materials on and below `root` transparent, even those of inactive objects. `aphaneityValue`
    /// is the opacity, from 0 to 1. SetStandard() makes the materials opaque again.
    static void SetFadeByCustomShader(engine::SceneObject& root, float aphaneityValue);
    static void SetStandard(engine::SceneObject& root);

    /// Loads the avatars' own shader, for the scriptable pipeline if `isUrp` is true, else for the
    /// standard one. Then calls `callback`: at once if the shader was already loaded, and never if it can't
    /// be loaded. In that case, the next call tries again.
    static void LoadUrpShaderNormal(bool isUrp, std::function<void()> callback);
    /// Changes the shader of a material, but keeps its main texture, render queue, tags and keywords. Does
    /// nothing if either argument is null.
    static void ChangeShaderByMaterial(const Shader& shader, const Material& material);
    /// Changes the shader of all materials of these renderers, except eyebrows and navigation arrows.
    static void ChangeShaderByRender(const Shader& shader, const Renderers& allRender);
    /// The next two functions give the avatars' own shader to `material`, or to all materials of `allRender`.
    /// If the shader isn't loaded yet, they return at once and the materials change later. `isUrp`: see
    /// LoadUrpShaderNormal().
    static void ChangeShader(bool isUrp, const Material& material);
    static void ChangeShader(bool isUrp, const Renderers& allRender);
};

}  // namespace Telvo::RenderPipelines
