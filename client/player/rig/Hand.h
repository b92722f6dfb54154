#pragma once

#include <string>
#include <vector>

#include "client/player/rig/LaserPointer.h"
#include "client/player/rig/Teleport.h"
#include "engine/base/Asset.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Scenes.h"

namespace Telvo::APPFramework::InputSDK {

class Player;

/// One of the user's hands. It shows the model of its controller, finds the nearest object that it touches,
/// and holds objects.
///
/// Touching an object is called hovering here. The hand notifies the interactables (Teleport components) of
/// the objects that it touches or holds. It never grabs an object by itself: the interactables decide what a
/// button does, as in the example.
///
/// The objects that a hand holds form a stack, with the latest on top. The controller's model is one of these
/// objects: the hand shows it again as soon as it holds nothing else.
///
/// InputManager activates the hand's object while the controller is connected and the input mode uses hands.
///
///     void OnHoverStay(GazeType type) override {
///         Hand* hand = MotionController::Instance()->GetHand(type);
///         if (MotionController::Instance()->GetButtonDown(type, KeyEnums::Grasp))
///             hand->AttachObject(&Owner());
///     }
class Hand : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    /// Options for AttachObject(). 0 means `defaultAttachmentFlags`, which combines all four options.
    enum AttachmentFlags : uint32_t {
        /// Moves the object to the attachment point.
        SnapOnAttach = 1,
        /// Detaches all other objects from this hand first.
        DetachOthers = 2,
        DetachFromOtherHand = 4,
        /// Makes the object a child of the attachment point, so that it moves with the hand.
        ParentToHand = 8
    };
    static constexpr uint32_t defaultAttachmentFlags =
        SnapOnAttach | DetachOthers | DetachFromOtherHand | ParentToHand;

    struct AttachedObject {
        engine::Ref<engine::SceneObject> attachedObject, originalParent;
        bool isParentedToHand = false;
    };

    // --- Set in the scene

    GazeType gazeType = GazeType::LeftHand;
    /// `controllerPrefab`: the model that the hand shows by default; `controllerPrefabs`: the models that
    /// SetController() can choose instead.
    engine::Asset<engine::Template> controllerPrefab;
    std::vector<engine::Asset<engine::Template>> controllerPrefabs;
    /// Parent of the controller models that aren't shown; must be inactive. If null, the hand creates it.
    engine::Ref<engine::Transform> controllersParent;
    /// Centre of the region in which the hand touches objects; null means the hand's own position.
    engine::Ref<engine::Transform> hoverSphereTransform;
    float hoverSphereRadius = 0.05f;
    /// Bit mask of the layers on which the hand can touch objects.
    uint32_t hoverLayerMask = engine::layers::All;
    /// Seconds between two searches for the nearest object that the hand touches.
    float hoverUpdateInterval = 0.1f;

    // --- Touching objects (hovering)

    engine::Maybe<engine::SceneObject> hoveringGameObject() const { return m_hovered.Get(); }
    /// Sets the object that the hand touches; null for none. Notifies the former object, then the new one.
    void SetHoveringGameObject(engine::SceneObject* object);
    /// Returns whether hovering is locked. While it is locked, the hand keeps touching the same object, or
    /// none, wherever it moves.
    bool hoverLocked() const { return m_hoverLocked; }
    void SetHoverLocked(bool value) { m_hoverLocked = value; }
    /// Locks hovering: wherever the hand moves, it touches the object of `interactable`, or nothing if
    /// `interactable` is null.
    void HoverLock(Teleport* interactable);
    /// Unlocks hovering if the hand touches the object of `interactable`. Otherwise does nothing.
    void HoverUnlock(Teleport* interactable);
    /// The next two functions do the same as HoverLock() and HoverUnlock(), but take the object itself.
    void HoverLockGo(engine::SceneObject* object);
    void HoverUnlockGo(engine::SceneObject* object);
    /// Returns whether the hand searches for objects to touch.
    bool EnableHandHover() const { return m_hoverEnabled; }
    void SetEnableHandHover(bool value);
    /// Returns whether the hand's last search found an object within reach.
    bool isOverLappingColider() const { return m_isObjectInReach; }

    // --- Holding objects

    /// Makes the hand hold `object`, and puts it on top of the stack of held objects. `attachmentPoint` is
    /// the path of an object below the hand. If it's empty or not found, the hand itself is the attachment
    /// point.
    void AttachObject(engine::SceneObject* object, uint32_t flags = defaultAttachmentFlags,
                      const std::string& attachmentPoint = "");
    /// Releases `object`, which needn't be the latest that the hand holds. Does nothing if the hand doesn't
    /// hold it. If the object was a child of the hand, it returns to its former parent, or to the root of the
    /// scene if `restoreOriginalParent` is false.
    void DetachObject(engine::SceneObject* object, bool restoreOriginalParent = true);
    /// Returns the latest of the objects that the hand holds, or null if it holds nothing.
    engine::Maybe<engine::SceneObject> currentAttachedObject();
    const std::vector<AttachedObject>& AttachedObjects() const { return m_attached; }
    engine::Transform& GetAttachmentTransform(const std::string& name) const;

    // --- The controller's model

    engine::Maybe<engine::SceneObject> curControllerObject() const;
    /// Chooses the controller model that the hand shows from its next OnAfterFrame() on. `index` is an index
    /// in `controllerPrefabs`; a negative one means the default model.
    void SetController(int32_t index);
    void SetDefaultController();
    int32_t controllerIndex() const { return m_controllerIndex; }

    // --- The tracked controller

    bool IsConnected() const { return m_connected; }
    /// Returns the name of the connected controller, or an empty string if there is none.
    const std::string& ControllerName() const { return m_controllerName; }
    engine::Maybe<VR::LaserPointer> LaserPointer() const { return m_laser.Get(); }
    bool GetEnableRay() const { return m_laser && m_laser->EnableRay(); }
    engine::Maybe<Hand> otherHand() const;
    /// Returns the hand's velocity in world space, in metres per second.
    engine::Vector3 GetHandVelocity() const { return m_velocity; }
    /// Returns the hand's angular velocity about each axis of the world, in radians per second.
    engine::Vector3 GetHandAngularVelocity() const { return m_angularVelocity; }

    /// Maps `num` linearly from the range [low1, high1] to [low2, high2], and clamps the result to the second
    /// range.
    static float RemapNumberClamped(float num, float low1, float high1, float low2, float high2);

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;
    void OnAfterFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(Hand, (engine::Component),
                         (gazeType, controllerPrefab, controllerPrefabs, controllersParent,
                          hoverSphereTransform, hoverSphereRadius, hoverLayerMask, hoverUpdateInterval),
                         (), ())

private:
    void OnHandDetected(std::string name, GazeType type);
    void OnHandLost(std::string name, GazeType type);
    void InitController();
    engine::SceneObject* MakeModel(const engine::Template& model);
    void ReleaseBeforeAttach(const engine::Ref<engine::SceneObject>& attached, uint32_t flags);
    void UpdateHovering();
    void StopHovering();
    engine::Maybe<engine::SceneObject> FindNearestInteractable();
    void UpdateVelocitys(float dt);
    void RemoveDestroyed();
    bool Holds(const engine::SceneObject& object) const;

    /// Value of `m_controllerIndex` while the hand shows its default model.
    static constexpr int32_t DefaultModel = -1;

    /// Models of the hand's controller, made from `controllerPrefab` and from `controllerPrefabs`.
    engine::Ref<engine::SceneObject> m_defaultModel;
    std::vector<engine::Ref<engine::SceneObject>> m_otherModels;
    int32_t m_controllerIndex = DefaultModel;

    /// The objects that the hand holds, the latest last.
    std::vector<AttachedObject> m_attached;
    /// The object that the hand touches.
    engine::Ref<engine::SceneObject> m_hovered;
    bool m_hoverEnabled = false, m_hoverLocked = false;
    /// Whether the last search found an object within reach.
    bool m_isObjectInReach = false;
    /// Time of the next search for an object to touch.
    double m_nextSearchTime = 0;

    engine::Ref<VR::LaserPointer> m_laser;
    std::string m_controllerName;
    bool m_connected = false;

    engine::Vector3 m_lastPosition, m_velocity, m_angularVelocity;
    engine::Quaternion m_lastRotation;
};

}  // namespace Telvo::APPFramework::InputSDK
