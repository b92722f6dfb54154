#pragma once

#include <functional>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/base/Describe.h"
#include "engine/render/Renderer.h"

namespace Telvo::RenderPipelines {

BOOST_DEFINE_ENUM_CLASS(RenderingMode, Opaque, Cutout, Fade, Transparent)

/// Switches the materials of avatars between shaders, and between ways to let the background through.
///
/// Whoever changes a renderer's materials changes its own copies, so nobody else looks different. Main thread
/// only.
class PiplineShaderMngr : public VR::Singleton<PiplineShaderMngr> {
public:
    using Shader = engine::Asset<engine::Shader>;
    using Material = engine::Asset<engine::Material>;
    using Renderers = std::vector<engine::Ref<engine::Renderer>>;

    // Each is found when it's first needed, and kept. StandardShader is the shader "Standard" or the avatars'
    // own one for the standard pipeline, whichever was needed first.
    inline static Shader FadeShader, UrpShader, StandardShader;

    static void SetMaterialRenderingMode(const Material& material, RenderingMode renderingMode);
    /// Opaque for whatever no mode has written.
    static RenderingMode GetRenderMode(const Material& material);

    /// All materials below the object, hidden ones too, become as transparent as `aphaneityValue` says; the
    /// second function takes that back.
    static void SetFadeByCustomShader(engine::SceneObject& root, float aphaneityValue);
    static void SetStandard(engine::SceneObject& root);

    /// Calls back once the avatars' shader for the scriptable pipeline, or for the standard one, is there: at
    /// once if it is already, and never when it can't be loaded. The next call tries again.
    static void LoadUrpShaderNormal(bool isStandard2Urp, std::function<void()> callback);
    /// Texture, queue, tags and cutting out stay. Without a shader or a material nothing happens.
    static void ChangeShaderByMaterial(const Shader& shader, const Material& material);
    /// Leaves eyebrows and the arrows that show the way alone.
    static void ChangeShaderByRender(const Shader& shader, const Renderers& allRender);
    /// The same with the avatars' own shader, once it has loaded.
    static void ChangeShader(bool isUrp, const Material& material);
    static void ChangeShader(bool isUrp, const Renderers& allRender);
};

}  // namespace Telvo::RenderPipelines
