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

/// The ray of one pointer: a gaze through the centre of the view, a hand, the mouse or a finger.
///
/// This class turns the ray and places a mark at its end. The input module, VRBaseInputModule, casts the ray
/// and handles presses. It stores its state for each pointer here.
class LaserPointer : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    // --- Set in the scene

    GazeType gazeType = GazeType::None;
    /// Id of the finger that a touch pointer follows.
    int32_t id = 0;
    /// The mark at the end of the ray. If null, the mark is created from `pointerPrefab`. Without a prefab,
    /// it's the first object below this one that has a PointerEvent.
    engine::Ref<engine::SceneObject> pointer;
    engine::Asset<engine::Template> pointerPrefab;
    /// Distance in metres by which the mark lies behind the point that the ray hits. The mark of a gaze is
    /// visible there, since it's drawn in front of everything. The mark of a ControllerLaserPointer lies this
    /// far in front of draggable objects, and directly on all others.
    float pointerDistance = 0.03f;
    /// Scale of the mark: proportional to its distance from the head and to `pointerScaleCoefficient`, but at
    /// least `pointerMinScale`.
    float pointerMinScale = 1, pointerScaleCoefficient = 0.5f;
    /// In metres. `distDefault`: distance of the mark while the ray hits nothing. `distMax`: length of the
    /// ray.
    float distDefault = 7, distMax = 20;
    uint32_t layerMask = engine::layers::All;
    /// The user's camera. If null, the nearest camera above this object is used.
    engine::Ref<engine::Camera> head;

    // --- Enabling and locking

    virtual bool EnableRay() const { return enableRay; }
    virtual void SetEnableRay(bool value) { enableRay = value; }
    /// Enables the ray. It stays enabled until ReleaseRayRef() has been called as often as this function.
    void AddRayRef();
    void ReleaseRayRef();
    virtual bool ShowRay() const { return showRay; }
    virtual void SetShowRay(bool value) { showRay = value; }

    /// Locks the pointer to an object. Until UnLock(), the pointer stays on this object and presses nothing.
    virtual void Lock(engine::SceneObject* targetObject);
    virtual bool IsLocked() const { return m_isLocked; }
    virtual void UnLock() { m_isLocked = false; }

    // --- Called by the input module once per frame

    /// Called before the raycast. Turns the ray towards the mouse, towards the finger, or straight ahead.
    /// Updates `ScreenCenterPosition`, `LaserScreenPosition` and `raycastEnable`.
    virtual void UpdateLaserTransform();
    /// Called after the raycast. Places the mark at the end of the ray. `bHit`: whether the ray has hit
    /// something, which is in `curHit`.
    virtual void UpdatePointer(bool bHit);

    engine::Maybe<PointerEvent> pointerEvent() const;
    /// Calls `event` on the PointerEvent of the mark at the end of the ray, if it has one. Logs exceptions.
    template <typename... Params>
    void CallPointerEvent(void (PointerEvent::*event)(Params...),
                          std::type_identity_t<Params>... args) const {
        const auto mark = pointerEvent();
        if (mark) engine::CatchAndLog("Mark of a laser pointer", [&] { (*mark.*event)(args...); });
    }

    // --- Hits: of this frame (`cur...`) and of the previous one (`pre...`)

    bool IsHit() const { return static_cast<bool>(curHitObject); }
    engine::ui::RaycastResult curHit, preHit;
    engine::Ref<engine::SceneObject> curHitObject, preHitObject;
    /// All hits of this frame.
    std::vector<engine::ui::RaycastResult> raycast_results;

    /// The camera and the ray caster for this pointer's raycasts. The camera draws nothing, and no other
    /// pointer uses the ray caster.
    engine::Ref<engine::Camera> eventCamera;
    engine::Ref<engine::PhysicsRayCaster> physicsRaycaster;
    engine::Vector2 ScreenCenterPosition, LaserScreenPosition;
    bool raycastEnable = false;

    // --- State that the input module keeps for this pointer

    struct Press {
        /// Time at which the trigger was released; `std::nullopt` while it's held.
        std::optional<double> released;
        /// Whether the pressed object has been notified of the release.
        bool releaseSent = false;
        /// Set during a drag. `draggingRect`: the object that was pressed. `dragLastPos`: the pointer's last
        /// position in the plane of this object; std::nullopt if the object has no RectangleTransform.
        engine::Ref<engine::SceneObject> draggingRect;
        std::optional<engine::Vector2> dragLastPos;
    };
    engine::ui::PointerData pointerData;
    Press press;
    /// `hoverTime`: time at which the pointer reached its current target. `reticleClicked`: whether a gaze
    /// has already clicked this target by staying on it.
    double hoverTime = 0;
    bool reticleClicked = false;
    /// The object under the pointer that reacts to presses, or null if there is none. The mark at the end of
    /// the ray has been notified of this object.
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
    /// Scales the mark at the end of the ray, so that it looks equally large at every distance.
    void ScalePointer();

    bool enableRay = false, showRay = true;
    int32_t rayRefCount = 0;
    /// Distance of the last hit within `distMax`, in metres.
    float predist = 0;
    engine::Vector3 pointerBaseScale = engine::Vector3::One();

private:
    void InitMark();
    void LookAt(engine::Vector2 pixel);
    void FollowTouch();

    bool m_isLocked = false;
};

/// Keeps a list of all enabled laser pointers, in the order in which they were enabled.
class LaserPointerProvider {
public:
    static inline engine::Event<LaserPointer&> onAddLaserPointer, onRemoveLaserPointer;
    static inline engine::Event<LaserPointer&, engine::SceneObject*> onLock;

    static void AddLaserPointer(LaserPointer& pointer);
    static void RemoveLaserPointer(LaserPointer& pointer);
    static void Lock(LaserPointer& pointer, engine::SceneObject* target) { onLock.Raise(pointer, target); }
    /// Returns the list. Copy it before you run code that may enable or disable pointers.
    static const std::vector<LaserPointer*>& GetLaserPointers() { return LaserPointers; }
    /// Returns the first enabled pointer of exactly this type, or null.
    static engine::Maybe<LaserPointer> GetLaserPointer(Teleport::GazeType type);

private:
    static inline std::vector<LaserPointer*> LaserPointers;
};

}  // namespace Telvo::VR
