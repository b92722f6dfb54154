#pragma once

#include <unordered_map>

#include "client/core/ObjectPool.h"
#include "engine/base/Delegate.h"
#include "engine/physics/Physics.h"
#include "engine/render/Renderer.h"
#include "engine/ui/CanvasPart.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Fades what stands between a viewer and whom they look at, and gives it back its materials as soon as it is
/// out of the way.
///
/// The third-person camera drives it. With a TargetObject it can also look by itself; see UpdateSelf().
/// Only things on the layer "RaycastTransparent" or with the tag "Transparent" ever fade.
class TransparentControl : public engine::Component {
public:
    /// What is kept of a renderer while it is faded.
    struct TransparentParam {
        std::vector<engine::Asset<engine::Material>> Materials, SharedMats;
        float CurrentFadeTime = 0;
        /// It is in the way in this frame.
        bool IsTransparent = true;

        void Reset() { *this = {}; }
    };
    using ShaderCallback = engine::Delegate<void(engine::Asset<engine::Shader>)>;

    engine::Ref<engine::Transform> TargetObject;
    /// Above the target: where one looks.
    float Height = 0;
    /// How much is left of a faded thing's opacity, and the seconds until then.
    float DestTransparent = 0.2f, FadeInTime = 1;

    /// A step of its own, from its object to the target.
    void UpdateSelf();

    // --- A step in parts: first the fade, then all hits, then the clean-up

    void UpdateTransparentObject();
    /// Everything between this object and the target.
    void UpdateRayCastHit();
    void UpdateRayCastHit(const engine::RayHit& hit);
    void RemoveUnuseTransparent();

    /// Nothing fades before the shader has loaded.
    void AddTransparent(engine::Renderer& renderer);
    /// From the client's catalog; the callback is called only when it is there.
    engine::Task<> LoadUrpShader(std::string path, ShaderCallback callback);

    /// How many renderers are faded.
    size_t Count() const { return transparentDic.size(); }
    /// It, or what it belongs to, is in the way in this frame.
    bool IsSeenThrough(const engine::SceneObject& object) const;

    void OnCreated() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(TransparentControl, (engine::Component),
                         (TargetObject, Height, DestTransparent, FadeInTime), (), ())

private:
    using Param = std::shared_ptr<TransparentParam>;

    void AddBelow(engine::SceneObject& object);
    bool IsInTheWay(const engine::Transform& canvas) const;
    void HideWriting(engine::SceneObject& canvas);

    uint32_t TransparentLayer = 0;
    /// What was hit in this frame.
    std::vector<engine::Ref<engine::SceneObject>> m_hits;
    std::unordered_map<engine::Ref<engine::Renderer>, Param> transparentDic;
    /// What is written on faded things, and whether it is in the way in this frame.
    std::unordered_map<engine::Ref<engine::ui::CanvasGroup>, bool> m_writings;
    engine::Asset<engine::Shader> transShader, transShaderUrp;
    ObjectPool<Param> TransParamPool{&std::make_shared<TransparentParam>, 2};
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
