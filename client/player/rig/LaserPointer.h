#pragma once

#include <optional>
#include <type_traits>
#include <vector>

#include "client/player/rig/PointerEvent.h"
#include "client/player/rig/Teleport.h"
#include "engine/base/Asset.h"
#include "engine/base/Event.h"
#include "engine/base/Log.h"
#include "engine/render/Camera.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/events/PhysicsRayCaster.h"

namespace Telvo::VR {

/// The ray of one pointer: of the view's middle, a hand, the mouse or a finger.
///
/// It says where it points and shows a mark there. What it meets and presses is the input module's work,
/// which keeps its notes here.
class LaserPointer : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    // --- Set in the scene

    GazeType gazeType = GazeType::None;
    /// The finger that a touch pointer follows.
    int32_t id = 0;
    /// The mark: a child of this object, or made from the template.
    engine::Ref<engine::SceneObject> pointer;
    engine::Asset<engine::Template> pointerPrefab;
    /// How far before the hit the mark lies.
    float pointerDistance = 0.03f;
    /// The mark grows with its distance from the head, from this size on.
    float pointerMinScale = 1, pointerScaleCoefficient = 0.5f;
    /// Where the mark lies without a hit, and how far the ray reaches.
    float distDefault = 7, distMax = 20;
    uint32_t layerMask = engine::layers::All;
    /// The one that looks; found above when it isn't set.
    engine::Ref<engine::Camera> head;

    // --- On and off

    virtual bool EnableRay() const { return enableRay; }
    virtual void SetEnableRay(bool value) { enableRay = value; }
    /// Several may want the ray: it is on from the first to the last of them.
    void AddRayRef();
    void ReleaseRayRef();
    virtual bool ShowRay() const { return showRay; }
    virtual void SetShowRay(bool value) { showRay = value; }

    /// A locked pointer stays with its object, and presses nothing.
    virtual void Lock(engine::SceneObject* targetObject);
    virtual bool IsLocked() const { return rayPointerInLocked; }
    virtual void UnLock() { rayPointerInLocked = false; }

    // --- Once a frame, from the input module

    /// Before the cast: turns the ray and says from where on the screen it starts.
    virtual void UpdateLaserTransform();
    /// After it: places the mark.
    virtual void UpdatePointer(bool bHit);

    engine::Maybe<PointerEvent> pointerEvent() const;
    /// Calls the mark, where there is one. What it does wrong is logged.
    template <typename... Params>
    void TellMark(void (PointerEvent::*event)(Params...), std::type_identity_t<Params>... args) const {
        const auto mark = pointerEvent();
        if (mark) engine::Guarded("Pointer's mark", [&] { (*mark.*event)(args...); });
    }

    // --- What it meets: this frame's hit and the last one's

    bool IsHit() const { return static_cast<bool>(curHitObject); }
    engine::ui::RaycastResult curHit, preHit;
    engine::Ref<engine::SceneObject> curHitObject, preHitObject;
    /// All of this frame.
    std::vector<engine::ui::RaycastResult> raycast_results;

    /// The casts go through these. The camera draws nothing, and no other pointer uses the caster.
    engine::Ref<engine::Camera> eventCamera;
    engine::Ref<engine::PhysicsRayCaster> physicsRaycaster;
    engine::Vector2 ScreenCenterPosition, LaserScreenPosition;
    bool raycastEnable = false;

    // --- The input module's notes

    struct Press {
        /// When the trigger was let go; none while it is held.
        std::optional<double> released;
        /// The pressed object has heard of its release.
        bool told = false;
        /// While dragging: on whose plane, and where there it was last.
        engine::Ref<engine::SceneObject> draggingRect;
        std::optional<engine::Vector2> dragLastPos;
    };
    engine::ui::PointerData pointerData;
    Press press;
    /// When the present target was met, and whether staying there has pressed it.
    double hoverTime = 0;
    bool reticleClicked = false;
    /// What the mark was told of.
    engine::Ref<engine::SceneObject> interactivePointer;

    void OnCreated() override;
    void OnStarted() override;
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(LaserPointer, (engine::Component),
                         (gazeType, id, pointer, pointerPrefab, pointerDistance, pointerMinScale,
                          pointerScaleCoefficient, distDefault, distMax, layerMask, head),
                         (enableRay, showRay), ())

protected:
    /// Fits the mark to its distance from the head.
    void ScalePointer();

    bool enableRay = false, showRay = true;
    int32_t rayRefCount = 0;
    /// Of the last hit within reach.
    float predist = 0;
    engine::Vector3 pointerBaseScale = engine::Vector3::One();

private:
    void LookAt(engine::Vector2 pixel);

    bool rayPointerInLocked = false;
};

/// All pointers that are enabled, in the order in which they came.
class LaserPointerProvider {
public:
    static inline engine::Event<LaserPointer&> onAddLaserPointer, onRemoveLaserPointer;
    static inline engine::Event<LaserPointer&, engine::SceneObject*> onLock;

    static void AddLaserPointer(LaserPointer& pointer);
    static void RemoveLaserPointer(LaserPointer& pointer);
    static void Lock(LaserPointer& pointer, engine::SceneObject* target) { onLock.Raise(pointer, target); }
    /// Good until one comes or goes.
    static const std::vector<LaserPointer*>& GetLaserPointers() { return LaserPointers; }
    /// The first one of exactly that source.
    static engine::Maybe<LaserPointer> GetLaserPointer(Teleport::GazeType type);

private:
    static inline std::vector<LaserPointer*> LaserPointers;
};

}  // namespace Telvo::VR
