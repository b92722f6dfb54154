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

/// One of the rig's hands. It shows a controller, finds the nearest thing that it touches, and holds things.
///
/// Touching is called hovering here. What hovers or is held is told through its Teleport components; those
/// also decide what a press of a button does, the hand itself never grabs. Held things form a stack, the last
/// one on top; the controller's model is one of them and comes back by itself when nothing else is held.
///
/// The input manager switches its object on and off with its controller and the mode.
///
///     void OnHoverStay(GazeType type) override {
///         Hand* hand = MotionController::Instance()->GetHand(type);
///         if (MotionController::Instance()->GetButtonDown(type, KeyEnums::Grasp))
///             hand->AttachObject(&Owner());
///     }
class Hand : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    /// How a thing comes into the hand. 0 means all of them.
    enum AttachmentFlags : uint32_t {
        /// Onto the attachment point.
        SnapOnAttach = 1,
        /// Everything else falls.
        DetachOthers = 2,
        DetachFromOtherHand = 4,
        /// It moves with the hand.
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
    /// The model that the hand shows, and others that it can show instead.
    engine::Asset<engine::Template> controllerPrefab;
    std::vector<engine::Asset<engine::Template>> controllerPrefabs;
    /// Holds the models that aren't shown; made when it isn't set.
    engine::Ref<engine::Transform> controllersParent;
    /// The middle of what it touches; the hand itself when it isn't set.
    engine::Ref<engine::Transform> hoverSphereTransform;
    float hoverSphereRadius = 0.05f;
    /// A bit for each layer.
    uint32_t hoverLayerMask = engine::layers::All;
    /// Seconds.
    float hoverUpdateInterval = 0.1f;

    // --- Touching

    engine::Maybe<engine::SceneObject> hoveringGameObject() const { return m_hovering.Get(); }
    /// Tells the old one, then the new one.
    void SetHoveringGameObject(engine::SceneObject* object);
    /// A locked hand goes on touching what it touches.
    bool hoverLocked() const { return m_hoverLocked; }
    void SetHoverLocked(bool value) { m_hoverLocked = value; }
    void HoverLock(Teleport* interactable);
    /// Only for what it touches.
    void HoverUnlock(Teleport* interactable);
    void HoverLockGo(engine::SceneObject* object);
    void HoverUnlockGo(engine::SceneObject* object);
    /// Whether it looks for things to touch.
    bool EnableHandHover() const { return m_hover; }
    void SetEnableHandHover(bool value);
    /// Something was within reach at the last look.
    bool isOverLappingColider() const { return m_overlapping; }

    // --- Holding

    /// `attachmentPoint` is a path below the hand; empty, or one that isn't there, means the hand itself.
    void AttachObject(engine::SceneObject* object, uint32_t flags = defaultAttachmentFlags,
                      const std::string& attachmentPoint = "");
    /// Back under its former parent, or under none.
    void DetachObject(engine::SceneObject* object, bool restoreOriginalParent = true);
    /// The one on top; none when nothing is held.
    engine::Maybe<engine::SceneObject> currentAttachedObject();
    const std::vector<AttachedObject>& AttachedObjects() const { return m_attached; }
    engine::Transform& GetAttachmentTransform(const std::string& name) const;

    // --- The model

    engine::Maybe<engine::SceneObject> curControllerObject() const;
    /// By place in `controllerPrefabs`; a negative one means the default model. Seen from the next frame on.
    void SetController(int32_t index);
    void SetDefaultController();
    int32_t controllerIndex() const { return m_controllerIndex; }

    // --- The device

    bool IsConnected() const { return m_connected; }
    /// Of the connected controller; else empty.
    const std::string& ControllerName() const { return m_controllerName; }
    engine::Maybe<VR::LaserPointer> LaserPointer() const { return m_laser.Get(); }
    bool GetEnableRay() const { return m_laser && m_laser->EnableRay(); }
    engine::Maybe<Hand> otherHand() const;
    /// Metres a second in the world.
    engine::Vector3 GetHandVelocity() const { return m_velocity; }
    /// Radians a second about each axis.
    engine::Vector3 GetHandAngularVelocity() const { return m_angularVelocity; }

    /// From the first range to the second, held within it.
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
    void UpdateHovering();
    void LetGoOfHovering();
    engine::Maybe<engine::SceneObject> FindNearest();
    void UpdateVelocitys(float dt);
    void DropDestroyed();
    bool Holds(const engine::SceneObject& object) const;

    engine::Ref<engine::SceneObject> m_controller;
    std::vector<engine::Ref<engine::SceneObject>> m_controllers;
    int32_t m_controllerIndex = -1;

    std::vector<AttachedObject> m_attached;
    engine::Ref<engine::SceneObject> m_hovering;
    bool m_hover = false, m_hoverLocked = false, m_overlapping = false;
    double m_nextHover = 0;

    engine::Ref<VR::LaserPointer> m_laser;
    std::string m_controllerName;
    bool m_connected = false;

    engine::Vector3 m_lastPosition, m_velocity, m_angularVelocity;
    engine::Quaternion m_lastRotation;
};

}  // namespace Telvo::APPFramework::InputSDK
