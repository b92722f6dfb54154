#pragma once

#include <unordered_map>

#include "client/core/ObjectPool.h"
#include "engine/base/Delegate.h"
#include "engine/physics/Physics.h"
#include "engine/render/Renderer.h"
#include "engine/ui/CanvasPart.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fades objects that are between the camera and the player, and restores their materials as soon as they are
/// out of the way.
///
/// The third-person camera reports these objects in every frame. If there is a TargetObject, this component
/// can also find them itself: see UpdateSelf(). Only objects on the layer "RaycastTransparent" or with the
/// tag "Transparent" fade.
class TransparentControl : public engine::Component {
public:
    /// What is stored for a renderer while it is faded: `SharedMats` are its original materials, `Materials`
    /// the transparent ones that replace them.
    struct TransparentParam {
        std::vector<engine::Asset<engine::Material>> Materials, SharedMats;
        float CurrentFadeTime = 0;
        /// Whether the renderer is between camera and player in this frame.
        bool IsTransparent = true;

        void Reset() { *this = {}; }
    };
    using ShaderCallback = engine::Delegate<void(engine::Asset<engine::Shader>)>;

    engine::Ref<engine::Transform> TargetObject;
    /// UpdateSelf() looks for objects on the way to a point this many metres above TargetObject.
    float Height = 0;
    /// `DestTransparent`: opacity of an object that has faded completely. `FadeInTime`: duration of the
    /// fading in seconds.
    float DestTransparent = 0.2f, FadeInTime = 1;

    /// Fades everything between this object and TargetObject. Call this once per frame. Does nothing until
    /// LoadUrpShader() has succeeded, even if the client uses another shader.
    void UpdateSelf();

    // --- UpdateSelf() in steps, for callers that find the obstacles themselves. In every frame, call
    // UpdateTransparentObject(), then UpdateRayCastHit() for each obstacle, then RemoveUnuseTransparent()

    void UpdateTransparentObject();
    /// Finds and fades everything between this object and the point `Height` metres above TargetObject.
    void UpdateRayCastHit();
    /// Fades an object that a ray has hit between camera and player.
    void UpdateRayCastHit(const engine::RayHit& hit);
    void RemoveUnuseTransparent();

    /// Fades a renderer, or marks a faded one as still in the way in this frame. Does nothing until the
    /// shader has loaded.
    void AddTransparent(engine::Renderer& renderer);
    /// Loads the shader for faded objects from the client's catalog. Calls `callback`, which may be empty,
    /// only if that succeeds.
    engine::Task<> LoadUrpShader(std::string path, ShaderCallback callback);

    /// Returns how many renderers are faded.
    size_t Count() const { return m_fadedRenderers.size(); }
    /// Returns whether the object is faded now because it or one of its parents is between camera and player.
    bool IsSeenThrough(const engine::SceneObject& object) const;

    void OnCreated() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(TransparentControl, (engine::Component),
                         (TargetObject, Height, DestTransparent, FadeInTime), (), ())

private:
    using Param = std::shared_ptr<TransparentParam>;

    void FadeObject(engine::SceneObject& object);
    bool IsInTheWay(const engine::Transform& canvas) const;
    void HideCanvas(engine::SceneObject& canvas);
    void FadeFurther(TransparentParam& param, bool hasOwnColour) const;
    void RestoreRenderers();
    void RestoreCanvases();

    uint32_t m_fadingLayer = 0;
    /// Objects between camera and player in this frame.
    std::vector<engine::Ref<engine::SceneObject>> m_obstacles;
    std::unordered_map<engine::Ref<engine::Renderer>, Param> m_fadedRenderers;
    /// The hidden canvases on faded objects. The value is true if the canvas must stay hidden in this frame.
    std::unordered_map<engine::Ref<engine::ui::CanvasGroup>, bool> m_hiddenCanvases;
    /// The shaders for faded objects. `m_standardShader` is used only if GlobalData names no render pipeline.
    engine::Asset<engine::Shader> m_standardShader, m_pipelineShader;
    ObjectPool<Param> m_paramPool{&std::make_shared<TransparentParam>, 2};
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
