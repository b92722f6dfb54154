#include "client/player/rig/Hand.h"

#include <algorithm>

#include "client/player/rig/IgnoreHovering.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"
#include "client/player/rig/Player.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Maybe;
using engine::Quaternion;
using engine::Ref;
using engine::SceneObject;
using engine::Vector3;

namespace {

/// Maximum number of colliders that a search for objects within the hand's reach can find.
constexpr size_t ColliderArraySize = 16;

void Notify(SceneObject* object, void (Teleport::*handler)(Teleport::GazeType), Teleport::GazeType type) {
    ForEachInteractable(object, [&](Teleport& receiver) { (receiver.*handler)(type); });
}

}  // namespace

// ---- Lifecycle

void Hand::OnCreated() {
    InputManager& manager = *InputManager::Instance();
    manager.OnHandDetected += {this, &Hand::OnHandDetected};
    manager.OnHandLost += {this, &Hand::OnHandLost};
    m_connected = manager.Check(gazeType);
}

void Hand::OnStarted() {
    if (!hoverSphereTransform) hoverSphereTransform = &Transform();
    m_laser = Owner().GetComponentBelow<VR::LaserPointer>(true);
    // With its laser on, the hand acts on distant objects, so it needn't search for objects to touch.
    if (m_laser) SetEnableHandHover(!m_laser->EnableRay());
    InitController();
    if (!m_connected || !InputManager::Instance()->TypeActive(gazeType)) Owner().SetActive(false);
}

void Hand::OnHandDetected(std::string name, GazeType type) {
    if (type != gazeType) return;
    m_controllerName = std::move(name);
    m_connected = true;
}

void Hand::OnHandLost(std::string /*name*/, GazeType type) {
    if (type != gazeType) return;
    m_controllerName.clear();
    m_connected = false;
}

void Hand::OnFrame() {
    const engine::Clock& clock = engine::Application::Get().clock;
    Notify(currentAttachedObject(), &Teleport::OnAttachStay, gazeType);
    Notify(m_hovering.Get(), &Teleport::HoverStay, gazeType);
    UpdateVelocitys(clock.FrameTime());
    if (!m_hover || clock.Time() < m_nextHover) return;
    m_nextHover = clock.Time() + hoverUpdateInterval;
    UpdateHovering();
}

/// Shows the controller's model again if the hand holds nothing.
void Hand::OnAfterFrame() {
    if (!currentAttachedObject()) AttachObject(curControllerObject());
}

void Hand::OnDisabled() {
    m_hoverLocked = false;
    StopHovering();
}

Maybe<Hand> Hand::otherHand() const {
    if (!MotionController::IsInstanceValid()) return nullptr;
    return MotionController::Instance()->GetHand(gazeType == GazeType::LeftHand ? GazeType::RightHand
                                                                                : GazeType::LeftHand);
}

// ---- The controller's model

void Hand::InitController() {
    if (!controllersParent) {
        SceneObject* parent = SceneObject::Create("ControllersParent_" + Owner().Name(), &Owner());
        parent->SetActive(false);
        controllersParent = &parent->Transform();
    }
    if (controllerPrefab && !m_controller) {
        m_controller = MakeModel(*controllerPrefab);
        AttachObject(m_controller.Get());
        m_controller->Transform().SetLocalScale(controllerPrefab->Root().Transform().LocalScale());
    }
    if (m_controllers.empty()) {
        for (const auto& model : controllerPrefabs)
            m_controllers.emplace_back(model ? MakeModel(*model) : nullptr);
    }
    m_controllerIndex = -1;
}

SceneObject* Hand::MakeModel(const engine::Template& model) {
    SceneObject* made = engine::Instantiate(model.Root(), &controllersParent->Owner());
    made->SetActive(true);
    made->SetName(model.Root().Name() + "_" + Owner().Name());
    return made;
}

Maybe<SceneObject> Hand::curControllerObject() const {
    if (m_controllerIndex < 0) return m_controller.Get();
    const auto place = static_cast<size_t>(m_controllerIndex);
    return place < m_controllers.size() ? m_controllers[place].Get() : nullptr;
}

void Hand::SetController(int32_t index) {
    if (index < 0) return SetDefaultController();
    if (static_cast<size_t>(index) >= m_controllers.size()) return;
    DetachObject(curControllerObject());
    m_controllerIndex = index;
}

void Hand::SetDefaultController() {
    if (m_controllerIndex < 0) return;
    DetachObject(curControllerObject());
    m_controllerIndex = -1;
}

// ---- Holding objects

void Hand::RemoveDestroyed() {
    std::erase_if(m_attached, [](const AttachedObject& entry) { return !entry.attachedObject; });
}

Maybe<SceneObject> Hand::currentAttachedObject() {
    RemoveDestroyed();
    return m_attached.empty() ? nullptr : m_attached.back().attachedObject.Get();
}

bool Hand::Holds(const SceneObject& object) const {
    return std::any_of(m_attached.begin(), m_attached.end(),
                       [&](const AttachedObject& entry) { return entry.attachedObject == &object; });
}

engine::Transform& Hand::GetAttachmentTransform(const std::string& name) const {
    const auto point = name.empty() ? nullptr : Owner().Find(name);
    return point ? point->Transform() : Transform();
}

void Hand::AttachObject(SceneObject* object, uint32_t flags, const std::string& attachmentPoint) {
    if (!object) return;
    if (flags == 0) flags = defaultAttachmentFlags;
    // Use a Ref, since the components that are notified below may destroy the object.
    const Ref<SceneObject> thing = object;
    DetachObject(object);
    if (const auto other = otherHand(); other && flags & DetachFromOtherHand)
        other->DetachObject(thing.Get());
    if (flags & DetachOthers) {
        for (const AttachedObject& entry : std::vector(m_attached)) DetachObject(entry.attachedObject.Get());
    }
    Notify(currentAttachedObject(), &Teleport::OnHandFocusLost, gazeType);
    if (!thing) return;

    engine::Transform& point = GetAttachmentTransform(attachmentPoint);
    const bool parented = flags & ParentToHand;
    m_attached.push_back({thing, thing->Parent(), parented});
    if (parented) thing->SetParent(&point.Owner());
    if (flags & SnapOnAttach) {
        if (parented)
            thing->Transform().SetLocalPose({}, {}, thing->Transform().LocalScale());
        else
            thing->Transform().SetPositionAndRotation(point.Position(), point.Rotation());
    }
    Notify(thing.Get(), &Teleport::OnAttachedToHand, gazeType);
}

void Hand::DetachObject(SceneObject* object, bool restoreOriginalParent) {
    const Ref<SceneObject> before = currentAttachedObject();
    const auto found = std::find_if(m_attached.begin(), m_attached.end(), [&](const AttachedObject& entry) {
        return object && entry.attachedObject == object;
    });
    if (found == m_attached.end()) return;
    const AttachedObject entry = *found;
    m_attached.erase(found);
    if (entry.isParentedToHand)
        object->SetParent(restoreOriginalParent ? entry.originalParent.Get() : nullptr);
    object->SetActive(true);
    Notify(entry.attachedObject.Get(), &Teleport::OnDetachedFromHand, gazeType);

    const auto top = currentAttachedObject();
    if (!top || before == top) return;
    top->SetActive(true);
    Notify(top, &Teleport::OnHandFocusAcquired, gazeType);
}

// ---- Touching objects (hovering)

void Hand::SetHoveringGameObject(SceneObject* object) {
    if (object ? m_hovering == object : !m_hovering) return;
    const Ref<SceneObject> before = std::exchange(m_hovering, Ref<SceneObject>(object));
    Notify(before.Get(), &Teleport::HoverExit, gazeType);
    Notify(m_hovering.Get(), &Teleport::HoverEnter, gazeType);
}

void Hand::StopHovering() {
    if (!m_hoverLocked) SetHoveringGameObject(nullptr);
}

void Hand::HoverLock(Teleport* interactable) { HoverLockGo(interactable ? &interactable->Owner() : nullptr); }
void Hand::HoverUnlock(Teleport* interactable) {
    HoverUnlockGo(interactable ? &interactable->Owner() : nullptr);
}
void Hand::HoverLockGo(SceneObject* object) {
    m_hoverLocked = true;
    SetHoveringGameObject(object);
}
void Hand::HoverUnlockGo(SceneObject* object) {
    if (m_hovering == object) m_hoverLocked = false;
}

void Hand::SetEnableHandHover(bool value) {
    m_hover = value;
    if (!value) return StopHovering();
    m_nextHover = engine::Now() + hoverUpdateInterval;
    UpdateHovering();
}

void Hand::UpdateHovering() {
    // Unlock hovering if the object that the hand was locked to has been destroyed.
    if (m_hovering.WasSet() && !m_hovering) m_hoverLocked = false;
    if (m_hoverLocked) return;
    const auto nearest = FindNearestInteractable();
    m_overlapping = nearest;
    SetHoveringGameObject(nearest);
}

Maybe<SceneObject> Hand::FindNearestInteractable() {
    const Vector3 middle = hoverSphereTransform ? hoverSphereTransform->Position() : Transform().Position();
    const float scale = Transform().WorldScale().x, radius = hoverSphereRadius * scale;
    float lowered = 0;
    Vector3 reach{radius, radius, radius};
    // Near the floor, extend the search region, mainly downwards, so that the hand reaches objects that lie
    // there.
    if (Player::IsInstanceValid() && Player::Instance()->trackingOriginTransform && scale > 0) {
        const float height =
            std::abs(Transform().Position().y - Player::Instance()->trackingOriginTransform->Position().y);
        const float tall = radius * scale * std::clamp(5 - 4 * height / (0.5f * scale), 1.0f, 5.0f);
        lowered = tall - radius;
        reach.y = 2 * tall;
    }
    std::array<engine::Collider*, ColliderArraySize> colliders;
    const size_t count =
        engine::physics::OverlapBox(middle - Vector3{0, lowered, 0}, reach, colliders, hoverLayerMask);
    SceneObject* nearest = nullptr;
    float least = engine::physics::Unbounded;
    for (size_t i = 0; i < count; ++i) {
        const SceneObject& touched = colliders[i]->Owner();
        const auto interactable = touched.GetComponentAbove<Teleport>();
        if (!interactable || Holds(interactable->Owner())) continue;
        const auto ignore = touched.GetComponentAbove<IgnoreHovering>();
        if (ignore && ignore->Ignore && (!ignore->onlyIgnoreHand || ignore->onlyIgnoreHand == this)) continue;
        const float distance = engine::Distance(interactable->Transform().Position(), middle);
        if (distance >= least) continue;
        least = distance;
        nearest = &interactable->Owner();
    }
    return nearest;
}

// ---- Velocity

void Hand::UpdateVelocitys(float dt) {
    if (dt <= 0) return;
    const Vector3 position = Transform().Position();
    m_velocity = (position - std::exchange(m_lastPosition, position)) / dt;
    const Quaternion rotation = Transform().Rotation();
    const Vector3 turn = (rotation * std::exchange(m_lastRotation, rotation).Inverse()).EulerAngles();
    m_angularVelocity = engine::ToSignedDegrees(turn) / dt * engine::DegreesToRadians;
}

float Hand::RemapNumberClamped(float num, float low1, float high1, float low2, float high2) {
    const float mapped = low2 + (num - low1) * (high2 - low2) / (high1 - low1);
    return std::clamp(mapped, std::min(low2, high2), std::max(low2, high2));
}

}  // namespace Telvo::APPFramework::InputSDK
