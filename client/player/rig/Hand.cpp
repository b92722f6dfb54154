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

/// Calls `handler` on each interactable of the object. Does nothing if `object` is null.
void Notify(SceneObject* object, void (Teleport::*handler)(Teleport::GazeType), Teleport::GazeType type) {
    ForEachInteractable(object, [&](Teleport& receiver) { (receiver.*handler)(type); });
}

}  // namespace

// ---- Lifecycle

void Hand::OnCreated() {
    InputManager& manager = *InputManager::Instance();
    manager.OnHandDetected += {this, &Hand::OnHandDetected};
    manager.OnHandLost += {this, &Hand::OnHandLost};
    // The controller may already be connected.
    m_connected = manager.Check(gazeType);
}

void Hand::OnStarted() {
    if (!hoverSphereTransform) hoverSphereTransform = &Transform();
    m_laser = Owner().GetComponentBelow<VR::LaserPointer>(/*withInactive=*/true);
    // With its laser on, the hand acts on distant objects, so it needn't search for objects to touch.
    if (m_laser) SetEnableHandHover(!m_laser->EnableRay());
    InitController();

    // InputManager activates the hand again as soon as it's in use.
    const bool isInUse = m_connected && InputManager::Instance()->TypeActive(gazeType);
    if (!isInUse) Owner().SetActive(false);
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
    Notify(m_hovered.Get(), &Teleport::HoverStay, gazeType);
    UpdateVelocitys(clock.FrameTime());

    const bool isTooEarlyToSearch = clock.Time() < m_nextSearchTime;
    if (!m_hoverEnabled || isTooEarlyToSearch) return;
    m_nextSearchTime = clock.Time() + hoverUpdateInterval;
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
    const GazeType other = gazeType == GazeType::LeftHand ? GazeType::RightHand : GazeType::LeftHand;
    return MotionController::Instance()->GetHand(other);
}

// ---- The controller's model

/// Creates the models of the hand's controller, and lets the hand hold the default one.
void Hand::InitController() {
    // Models that the hand doesn't hold are below an inactive object, so they're invisible.
    if (!controllersParent) {
        SceneObject* parent = SceneObject::Create("ControllersParent_" + Owner().Name(), &Owner());
        parent->SetActive(false);
        controllersParent = &parent->Transform();
    }

    if (controllerPrefab && !m_defaultModel) {
        m_defaultModel = MakeModel(*controllerPrefab);
        AttachObject(m_defaultModel.Get());
        // AttachObject() keeps the model's size in the world, so it may have changed the local scale. Use the
        // scale of the template.
        m_defaultModel->Transform().SetLocalScale(controllerPrefab->Root().Transform().LocalScale());
    }
    if (m_otherModels.empty()) {
        for (const auto& model : controllerPrefabs)
            m_otherModels.emplace_back(model ? MakeModel(*model) : nullptr);
    }
    m_controllerIndex = DefaultModel;
}

/// Creates a controller model. It's invisible until the hand holds it.
SceneObject* Hand::MakeModel(const engine::Template& model) {
    SceneObject* made = engine::Instantiate(model.Root(), &controllersParent->Owner());
    // This doesn't show the model yet: its parent is inactive until the hand holds the model.
    made->SetActive(true);
    made->SetName(model.Root().Name() + "_" + Owner().Name());
    return made;
}

Maybe<SceneObject> Hand::curControllerObject() const {
    if (m_controllerIndex < 0) return m_defaultModel.Get();
    const auto index = static_cast<size_t>(m_controllerIndex);
    return index < m_otherModels.size() ? m_otherModels[index].Get() : nullptr;
}

void Hand::SetController(int32_t index) {
    if (index < 0) {
        SetDefaultController();
        return;
    }
    if (static_cast<size_t>(index) >= m_otherModels.size()) return;

    // Release the old model. OnAfterFrame() attaches the new one.
    DetachObject(curControllerObject());
    m_controllerIndex = index;
}

void Hand::SetDefaultController() {
    if (m_controllerIndex < 0) return;
    DetachObject(curControllerObject());
    m_controllerIndex = DefaultModel;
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

/// Releases objects before this hand attaches `attached`. If this hand already holds it, releases it first.
/// Depending on the flags, also releases it from the other hand, and all other objects from this hand.
void Hand::ReleaseBeforeAttach(const Ref<SceneObject>& attached, uint32_t flags) {
    DetachObject(attached.Get());
    const auto other = otherHand();
    if (other && flags & DetachFromOtherHand) other->DetachObject(attached.Get());
    if (flags & DetachOthers) {
        // Copy the list, since DetachObject() changes it.
        for (const AttachedObject& entry : std::vector(m_attached)) DetachObject(entry.attachedObject.Get());
    }
}

void Hand::AttachObject(SceneObject* object, uint32_t flags, const std::string& attachmentPoint) {
    if (!object) return;
    if (flags == 0) flags = defaultAttachmentFlags;
    // Use a Ref, since the components that are notified below may destroy the object.
    const Ref<SceneObject> attached = object;
    ReleaseBeforeAttach(attached, flags);

    // Without DetachOthers, the hand may still hold another object. The new one now covers it.
    Notify(currentAttachedObject(), &Teleport::OnHandFocusLost, gazeType);
    if (!attached) return;

    engine::Transform& point = GetAttachmentTransform(attachmentPoint);
    const bool isParentedToHand = flags & ParentToHand;
    m_attached.push_back({attached, attached->Parent(), isParentedToHand});
    if (isParentedToHand) attached->SetParent(&point.Owner());
    // Move the object to the attachment point, but keep its scale.
    if (flags & SnapOnAttach) {
        if (isParentedToHand)
            attached->Transform().SetLocalPose({}, {}, attached->Transform().LocalScale());
        else
            attached->Transform().SetPositionAndRotation(point.Position(), point.Rotation());
    }
    Notify(attached.Get(), &Teleport::OnAttachedToHand, gazeType);
}

void Hand::DetachObject(SceneObject* object, bool restoreOriginalParent) {
    const Ref<SceneObject> formerTop = currentAttachedObject();
    if (!object) return;
    const auto found = std::find_if(m_attached.begin(), m_attached.end(), [&](const AttachedObject& entry) {
        return entry.attachedObject == object;
    });
    if (found == m_attached.end()) return;

    const AttachedObject released = *found;
    m_attached.erase(found);
    if (released.isParentedToHand)
        object->SetParent(restoreOriginalParent ? released.originalParent.Get() : nullptr);
    // Show the object again, in case other code has hidden it while the hand held it.
    object->SetActive(true);
    Notify(released.attachedObject.Get(), &Teleport::OnDetachedFromHand, gazeType);

    // If the released object covered another one, the hand now shows that one.
    const auto top = currentAttachedObject();
    const bool hasNewTop = top && formerTop != top;
    if (!hasNewTop) return;
    top->SetActive(true);
    Notify(top, &Teleport::OnHandFocusAcquired, gazeType);
}

// ---- Touching objects (hovering)

void Hand::SetHoveringGameObject(SceneObject* object) {
    if (m_hovered == object) return;
    const Ref<SceneObject> former = m_hovered;
    m_hovered = object;
    Notify(former.Get(), &Teleport::HoverExit, gazeType);
    Notify(m_hovered.Get(), &Teleport::HoverEnter, gazeType);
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
    if (m_hovered == object) m_hoverLocked = false;
}

/// Starts or stops the search for objects that the hand touches.
void Hand::SetEnableHandHover(bool value) {
    m_hoverEnabled = value;
    if (value) {
        // Search at once, and then every `hoverUpdateInterval` seconds.
        m_nextSearchTime = engine::Now() + hoverUpdateInterval;
        UpdateHovering();
    } else {
        StopHovering();
    }
}

/// Searches for the object that the hand touches, unless hovering is locked to the current one.
void Hand::UpdateHovering() {
    // Unlock hovering if the object that the hand was locked to has been destroyed.
    const bool isObjectDestroyed = m_hovered.WasSet() && !m_hovered;
    if (isObjectDestroyed) m_hoverLocked = false;
    if (m_hoverLocked) return;

    const auto nearest = FindNearestInteractable();
    m_isObjectInReach = nearest != nullptr;
    SetHoveringGameObject(nearest);
}

namespace {

/// The box in which a hand searches for objects to touch.
struct SearchBox {
    Vector3 centre, halfExtents;
};

/// Returns the search box of a hand. `centre`: the centre of the region in which the hand touches objects.
SearchBox SearchBoxOf(const Hand& hand, Vector3 centre) {
    const float scale = hand.Transform().WorldScale().x;
    const float radius = hand.hoverSphereRadius * scale;
    const bool hasSize = scale > 0;
    const bool isFloorKnown = Player::IsInstanceValid() && Player::Instance()->trackingOriginTransform;
    if (!hasSize || !isFloorKnown) return {centre, {radius, radius, radius}};

    // Near the floor, extend the search region, mainly downwards, so that the hand reaches objects that lie
    // there.
    const float floorHeight = Player::Instance()->trackingOriginTransform->Position().y;
    const float height = std::abs(hand.Transform().Position().y - floorHeight);
    // 5 at the floor, 1 from half a metre above it (for a hand at normal scale).
    const float extension = std::clamp(5 - 4 * height / (0.5f * scale), 1.0f, 5.0f);
    // `radius` already includes the scale, so the scale counts twice. This only matters if it isn't 1.
    const float extendedRadius = radius * scale * extension;
    return {centre - Vector3{0, extendedRadius - radius, 0}, {radius, 2 * extendedRadius, radius}};
}

/// Returns whether an IgnoreHovering component prevents the hand from touching the object.
bool IsIgnoredBy(const Hand& hand, const SceneObject& object) {
    const auto ignore = object.GetComponentAbove<IgnoreHovering>();
    if (!ignore || !ignore->Ignore) return false;
    const bool isForAllHands = !ignore->onlyIgnoreHand;
    return isForAllHands || ignore->onlyIgnoreHand == &hand;
}

}  // namespace

/// Returns the nearest object within reach that has an interactable. Skips objects that the hand holds.
Maybe<SceneObject> Hand::FindNearestInteractable() {
    const Vector3 centre = hoverSphereTransform ? hoverSphereTransform->Position() : Transform().Position();
    const SearchBox box = SearchBoxOf(*this, centre);
    std::array<engine::Collider*, ColliderArraySize> colliders;
    const size_t count = engine::physics::OverlapBox(box.centre, box.halfExtents, colliders, hoverLayerMask);

    SceneObject* nearest = nullptr;
    float nearestDistance = engine::physics::Unbounded;
    for (size_t i = 0; i < count; ++i) {
        const SceneObject& touched = colliders[i]->Owner();
        const auto interactable = touched.GetComponentAbove<Teleport>();
        if (!interactable || Holds(interactable->Owner()) || IsIgnoredBy(*this, touched)) continue;

        const float distance = engine::Distance(interactable->Transform().Position(), centre);
        if (distance >= nearestDistance) continue;
        nearestDistance = distance;
        nearest = &interactable->Owner();
    }
    return nearest;
}

// ---- Velocity

/// Measures the hand's velocity and angular velocity since the last frame, `dt` seconds ago.
void Hand::UpdateVelocitys(float dt) {
    if (dt <= 0) return;

    const Vector3 position = Transform().Position();
    m_velocity = (position - m_lastPosition) / dt;
    m_lastPosition = position;

    const Quaternion rotation = Transform().Rotation();
    const Vector3 turn = (rotation * m_lastRotation.Inverse()).EulerAngles();
    m_lastRotation = rotation;
    m_angularVelocity = engine::ToSignedDegrees(turn) / dt * engine::DegreesToRadians;
}

float Hand::RemapNumberClamped(float num, float low1, float high1, float low2, float high2) {
    const float mapped = low2 + (num - low1) * (high2 - low2) / (high1 - low1);
    return std::clamp(mapped, std::min(low2, high2), std::max(low2, high2));
}

}  // namespace Telvo::APPFramework::InputSDK
