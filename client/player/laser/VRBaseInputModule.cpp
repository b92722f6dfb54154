#include "client/player/laser/VRBaseInputModule.h"

#include <algorithm>

#include "client/player/laser/EventSystemGUIProvider.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"

namespace Telvo::VR {

using engine::Ref;
using engine::SceneObject;
using engine::Vector3;
using engine::ui::Bubble;
using engine::ui::FindHandler;
using engine::ui::PointerData;
using engine::ui::RaycastResult;
using engine::ui::Send;

namespace {

/// The mouse button that acts as the trigger of the mouse's pointer: the left one.
constexpr int TriggerButton = 0;

double UnscaledTime() { return engine::Application::Get().clock.UnscaledTime(); }

}  // namespace

engine::Maybe<VRBaseInputModule> VRBaseInputModule::Instance() {
    return engine::Scenes::Get().FindFirst<VRBaseInputModule>();
}

// ---- Activation and triggers

void VRBaseInputModule::OnEnabled() {
    LaserPointerProvider::onAddLaserPointer += {this, &VRBaseInputModule::OnAddLaserPointer};
    LaserPointerProvider::onRemoveLaserPointer += {this, &VRBaseInputModule::OnRemoveLaserPointer};
    LaserPointerProvider::onLock += {this, &VRBaseInputModule::OnLock};
}

void VRBaseInputModule::OnDisabled() {
    LaserPointerProvider::onAddLaserPointer -= {this, &VRBaseInputModule::OnAddLaserPointer};
    LaserPointerProvider::onRemoveLaserPointer -= {this, &VRBaseInputModule::OnRemoveLaserPointer};
    LaserPointerProvider::onLock -= {this, &VRBaseInputModule::OnLock};
}

void VRBaseInputModule::Deactivate() {
    // End all presses, drags and hovers. Copy the list, since event handlers may add and remove pointers.
    for (LaserPointer* pointer : std::vector(LaserPointerProvider::GetLaserPointers()))
        OnRemoveLaserPointer(*pointer);
}

bool VRBaseInputModule::GetTriggerPressDown(GazeType type) const {
    return type == GazeType::Mouse ? engine::ui::InputSource::Current().ButtonWentDown(TriggerButton)
                                   : engine::Input::Get().KeyWentDown(engine::ui::KeyCode::Space);
}
bool VRBaseInputModule::GetTriggerPress(GazeType type) const {
    return type == GazeType::Mouse ? engine::ui::InputSource::Current().ButtonHeld(TriggerButton)
                                   : engine::Input::Get().KeyHeld(engine::ui::KeyCode::Space);
}
bool VRBaseInputModule::GetTriggerPressUp(GazeType type) const {
    return type == GazeType::Mouse ? engine::ui::InputSource::Current().ButtonWentUp(TriggerButton)
                                   : engine::Input::Get().KeyWentUp(engine::ui::KeyCode::Space);
}

/// Returns whether any pointer hits something.
bool VRBaseInputModule::IsPointerOver(int /*pointer*/) const {
    return std::any_of(LaserPointerProvider::GetLaserPointers().begin(),
                       LaserPointerProvider::GetLaserPointers().end(),
                       [](const LaserPointer* pointer) { return pointer->IsHit(); });
}

// ---- Each frame

void VRBaseInputModule::Process() {
    // Copy the list, since event handlers may add and remove pointers.
    const auto& pointers = LaserPointerProvider::GetLaserPointers();
    m_pointers.assign(pointers.begin(), pointers.end());
    for (const Ref<LaserPointer>& pointer : m_pointers) {
        if (!pointer || !pointer->ActiveAndEnabled()) continue;
        // The events that this pointer causes contain its type.
        m_gazeType = pointer->gazeType;
        Process(*pointer);
    }
    ProcessKeys();
}

/// Notifies the selected widget in every frame, so that it can handle keys.
void VRBaseInputModule::ProcessKeys() {
    engine::ui::EventData data;
    const auto system = engine::ui::EventSystem::Current();
    if (system && system->Selected()) Send<engine::ui::UpdateSelectedHandler>(system->Selected(), data);
}

/// Finds out what a pointer hits in this frame, and sends the events that follow from this and from its
/// trigger.
void VRBaseInputModule::Process(LaserPointer& pointer) {
    const bool canCastRay = pointer.eventCamera && pointer.physicsRaycaster;
    if (pointer.gazeType == GazeType::None || !canCastRay) return;

    pointer.UpdateLaserTransform();
    PointerData& data = pointer.pointerData;
    data.used = false;  // set by handlers, to keep other code from acting on an event
    const Trigger trigger = ReadTrigger(pointer.gazeType);
    // A disabled ray hits nothing, so end its press and its hover.
    const bool isRayEnabled = pointer.EnableRay();
    if (!isRayEnabled) {
        OnRemoveLaserPointer(pointer);
        return;
    }
    if (pointer.pointer) pointer.pointer->SetActive(pointer.ShowRay());  // the mark at the end of the ray

    CastRay(pointer);
    if (pointer.IsLocked()) {
        StayOnLockedObject(pointer);
        return;
    }

    // Store the hit of this frame. If there is none, CastRay() has left `curHitObject` null. Until the end of
    // this function, `preHitObject` is the object that was hit in the last frame.
    if (data.currentHit.object) {
        pointer.curHit = data.currentHit;
        pointer.curHitObject = data.currentHit.object;
    }
    UpdateHover(pointer);
    const bool staysOnObject = data.currentHit.object && data.currentHit.object == pointer.preHitObject.Get();
    if (staysOnObject) StayOnObject(pointer);
    UpdatePress(pointer, trigger);

    pointer.preHit = pointer.curHit;
    pointer.preHitObject = pointer.curHitObject;
    pointer.UpdatePointer(pointer.IsHit());
}

VRBaseInputModule::Trigger VRBaseInputModule::ReadTrigger(GazeType type) const {
    // This gaze has no trigger: it presses an object by staying on it.
    if (type == GazeType::ReticleCountDown) return {};
    return {.wentDown = GetTriggerPressDown(type),
            .isHeld = GetTriggerPress(type),
            .wentUp = GetTriggerPressUp(type)};
}

/// Handles a locked pointer, which stays on its object wherever it points, and presses nothing.
void VRBaseInputModule::StayOnLockedObject(LaserPointer& pointer) {
    // `preHitObject` is the object to which the pointer is locked.
    SceneObject* locked = pointer.preHitObject.Get();
    if (!locked) {
        pointer.UpdatePointer(/*bHit=*/false);  // places the mark at the end of the ray
        return;
    }

    const auto& results = pointer.raycast_results;
    const auto hit = std::find_if(results.begin(), results.end(),
                                  [&](const RaycastResult& result) { return result.object == locked; });
    const bool isHit = hit != results.end();
    Vector3 position;  // stays zero if the pointer doesn't hit the object
    if (isHit) {
        pointer.curHit = *hit;
        pointer.curHitObject = hit->object;
        position = hit->worldPosition;
    }
    SendStay(pointer, locked, position);
    pointer.UpdatePointer(isHit);
}

/// Handles a pointer that hits the same object as in the last frame. A gaze without a trigger presses the
/// object after a while. UpdatePress() then releases it, since no trigger is held.
void VRBaseInputModule::StayOnObject(LaserPointer& pointer) {
    const RaycastResult& hit = pointer.pointerData.currentHit;
    SendStay(pointer, hit.object.Get(), hit.worldPosition);

    const bool canPressByStaying = m_gazeType == GazeType::ReticleCountDown && !pointer.reticleClicked;
    if (canPressByStaying && UnscaledTime() - pointer.hoverTime > ReticleCountDownTime) {
        HandleTriggerDown(pointer);
        pointer.reticleClicked = true;
    }
}

/// Begins, continues or ends the pointer's press and drag.
void VRBaseInputModule::UpdatePress(LaserPointer& pointer, const Trigger& trigger) {
    PointerData& data = pointer.pointerData;

    // The trigger may have been released at any time since the last frame. Assume the earliest time, so that
    // a click during a long frame isn't taken for a long press.
    const bool wasPulledAgain = trigger.wentDown;  // and therefore released before
    const bool wasReleased = wasPulledAgain || !trigger.isHeld;
    if (wasReleased && !pointer.press.released)
        pointer.press.released = UnscaledTime() - engine::Application::Get().clock.UnscaledFrameTime();

    if (trigger.wentDown) {
        // If the user pulls the trigger again before the last release was reported, end the last press first.
        HandleTriggerUp(pointer);
        if (data.dragging) EndDrag(pointer);
        HandleTriggerDown(pointer);
        return;
    }

    // Also update the drag in the frame in which the trigger is released: if the drag is quick, that frame
    // can contain most of it.
    if (trigger.isHeld || trigger.wentUp) UpdateDrag(pointer);
    // Wait at least `CLICK_TIME` after the press, so that the object stays pressed for this long.
    const bool isReleaseDue = !trigger.isHeld && UnscaledTime() - data.clickTime >= CLICK_TIME;
    if (isReleaseDue) HandleTriggerUp(pointer);
}

// ---- What a pointer hits

/// Finds everything that the pointer hits. `pointerData.currentHit` is the nearest hit.
void VRBaseInputModule::CastRay(LaserPointer& pointer) {
    pointer.curHitObject = nullptr;
    pointer.raycast_results.clear();
    pointer.pointerData.currentHit = {};
    if (!pointer.raycastEnable) return;  // a touch pointer while no finger is on the screen

    const bool hitsCanvasInFront = CastGraphics(pointer);
    if (!hitsCanvasInFront) CastPhysics(pointer);
}

/// Finds the widgets that the pointer hits. Returns true if one of them is on a canvas that is always drawn
/// in front of the world. The pointer then can't hit objects in the world.
bool VRBaseInputModule::CastGraphics(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    // Highest priority of the canvases that were hit. It's 0 for canvases among the objects of the world, and
    // higher for canvases that are always in front of them.
    int highestPriority = 0;
    for (SceneObject* gui : EventSystemGUIProvider::GetEventGUIs()) {
        const auto canvas = gui->GetComponent<engine::ui::Canvas>();
        const auto caster = gui->GetComponent<engine::ui::GraphicRayCaster>();
        if (!canvas || !caster || !caster->Enabled()) continue;
        const int priority = caster->Priority();
        if (priority < highestPriority) continue;

        const bool isOverlay = canvas->Mode() == engine::ui::CanvasMode::ScreenOverlay;
        CastCanvas(pointer, *caster, isOverlay);  // fills `m_results`
        if (m_results.empty()) continue;

        // This canvas is in front of all that were hit before, so forget their hits.
        if (priority > highestPriority) {
            pointer.raycast_results.clear();
            data.currentHit = {};
        }
        highestPriority = priority;
        AddHits(pointer);
    }
    return highestPriority > 0;
}

/// Fills `m_results` with the widgets on one canvas that the pointer hits. `isOverlay`: whether the canvas is
/// drawn on the screen, not in the world.
void VRBaseInputModule::CastCanvas(LaserPointer& pointer, engine::ui::GraphicRayCaster& caster,
                                   bool isOverlay) {
    PointerData& data = pointer.pointerData;
    // On an overlay, the position on the screen is enough. In the world, the pointer's own camera looks along
    // the ray, so the ray passes through the middle of its view.
    data.position = isOverlay ? pointer.LaserScreenPosition : pointer.ScreenCenterPosition;
    m_results.clear();
    caster.CastFrom(isOverlay ? nullptr : pointer.eventCamera.Get(), data, m_results);
}

/// Finds the objects in the world that the pointer hits.
void VRBaseInputModule::CastPhysics(LaserPointer& pointer) {
    pointer.pointerData.position = pointer.ScreenCenterPosition;
    m_results.clear();
    pointer.physicsRaycaster->Cast(pointer.pointerData, m_results);
    // The distances are measured from the camera's near plane. Unless the derived class wants them like that
    // (`orbix2018OrLater`), convert them to distances from the camera itself.
    if (!orbix2018OrLater) {
        for (RaycastResult& result : m_results) result.distance += pointer.eventCamera->nearPlane;
    }
    // An object must be this many metres closer than a canvas to be hit instead. Otherwise a rounding error
    // could decide between an object and a canvas at the same distance.
    constexpr float Lead = 0.01f;
    AddHits(pointer, Lead);
}

/// Adds the hits in `m_results` to the pointer's list. The first of them becomes the pointer's target if it's
/// more than `lead` metres closer than the current target.
void VRBaseInputModule::AddHits(LaserPointer& pointer, float lead) {
    PointerData& data = pointer.pointerData;
    pointer.raycast_results.insert(pointer.raycast_results.end(), m_results.begin(), m_results.end());

    const auto first = std::find_if(m_results.begin(), m_results.end(), [](const RaycastResult& result) {
        return static_cast<bool>(result.object);
    });
    if (first == m_results.end()) return;
    const bool keepsTarget = data.currentHit.object && data.currentHit.distance <= first->distance + lead;
    if (keepsTarget) return;
    data.currentHit = *first;
    data.position = first->screenPosition;
}

// ---- Hovering

void VRBaseInputModule::SendEnter(SceneObject& object, PointerData& pointer) {
    ForEachInteractable(&object, [&](Teleport& interactable) { interactable.OnGazeEnter(m_gazeType); });
    if (SupportEventTrigger) InputModule::SendEnter(object, pointer);
}

void VRBaseInputModule::SendExit(SceneObject& object, PointerData& pointer) {
    ForEachInteractable(&object, [&](Teleport& interactable) { interactable.OnGazeExit(m_gazeType); });
    if (SupportEventTrigger) InputModule::SendExit(object, pointer);
}

/// Sends exit and enter events if the pointer has moved to another object.
void VRBaseInputModule::UpdateHover(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    SceneObject* target = data.currentHit.object.Get();
    const bool isSameObject = data.entered && data.entered == target;
    // If the last object was destroyed, its parents are still in `hovered`. Notify them of the exit.
    const bool isStillNothing = !data.entered && !target && data.hovered.empty();
    if (isSameObject || isStillNothing) return;

    SetHovered(data, target);
    SetInteractive(pointer, FindInteractive(data.entered.Get()));
    if (!data.entered) return;
    // A gaze without a trigger presses this object `ReticleCountDownTime` seconds from now.
    pointer.hoverTime = UnscaledTime();
    pointer.reticleClicked = false;
}

/// Notifies the object under the pointer in every frame. If there is an object that would react to a press
/// (`interactivePointer`), also notifies the mark at the end of the ray.
void VRBaseInputModule::SendStay(LaserPointer& pointer, SceneObject* object, Vector3 position) {
    ForEachInteractable(object,
                        [&](Teleport& interactable) { interactable.OnGazeStay(m_gazeType, position); });
    if (!pointer.interactivePointer) return;
    pointer.CallPointerEvent(&PointerEvent::OnPointerStay, pointer.interactivePointer.Get(), position,
                             /*isInteractive=*/true);
}

/// Sets the object that would react to a press (`interactivePointer`). If it has changed, notifies the mark
/// at the end of the ray.
void VRBaseInputModule::SetInteractive(LaserPointer& pointer, SceneObject* object) {
    const Ref<SceneObject> former = pointer.interactivePointer;
    const Ref<SceneObject> current = object;
    // A reference to a destroyed object differs from null here, so the mark is also notified of the exit if
    // the former object was destroyed.
    if (former == current) return;

    pointer.interactivePointer = current;
    if (former.WasSet()) pointer.CallPointerEvent(&PointerEvent::OnPointerExit, former.Get());
    if (!object) return;
    pointer.CallPointerEvent(&PointerEvent::OnPointerEnter, object,
                             pointer.pointerData.currentHit.worldPosition, /*isInteractive=*/true);
}

namespace {

/// Returns the one of two objects that is lower in the hierarchy. Both are above the same object, or null.
SceneObject* LowerInHierarchy(SceneObject* first, SceneObject* second) {
    if (!first || !second) return first ? first : second;
    return second->IsWithin(*first) ? second : first;
}

}  // namespace

/// Returns the object that would react to a press: the nearest one, from `object` upwards, that has an
/// interactable (Teleport) or a handler of clicks or drags. Returns null if there is none.
SceneObject* VRBaseInputModule::FindInteractive(SceneObject* object) {
    SceneObject* found = object;
    while (found && !found->GetComponent<Teleport>()) found = found->Parent();
    // No other object is nearer than `object` itself.
    if (found == object) return found;

    found = LowerInHierarchy(found, FindHandler<engine::ui::ClickHandler>(object));
    if (found == object) return found;
    return LowerInHierarchy(found, FindHandler<engine::ui::DragHandler>(object));
}

// ---- Presses

/// Begins a press on the pointer's target, if there is one.
void VRBaseInputModule::HandleTriggerDown(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    const Ref<SceneObject> target = data.currentHit.object;
    if (!target) return;

    data.pressPosition = data.position;
    data.pressHit = data.currentHit;
    data.clickTime = UnscaledTime();
    pointer.press = {};
    // `pressed` is the object that reacts to the press: the target or one of its parents. `rawPressed` is the
    // target itself.
    data.pressed = SendPress(pointer, target.Get());

    // A handler of the press may have destroyed the target.
    data.dragged = target ? FindHandler<engine::ui::DragHandler>(target.Get()) : nullptr;
    if (data.dragged && SupportEventTrigger) Send<engine::ui::PotentialDragHandler>(data.dragged.Get(), data);

    data.rawPressed = target;
    data.eligibleForClick = data.useDragThreshold = true;
    data.delta = {};
    data.dragging = false;
    data.clickCount = 1;
    // Unlike a mouse, a laser begins to drag at once, whatever `useDragThreshold` says.
    UpdateDrag(pointer);
}

/// Notifies the target of the press, then its parents, up to the first object that has an interactable
/// (Teleport) or handles the press. Returns this object, or else the nearest one that handles clicks.
SceneObject* VRBaseInputModule::SendPress(LaserPointer& pointer, SceneObject* target) {
    Ref<SceneObject> pressed;
    for (Ref<SceneObject> object = target; object && !pressed; object = object->Parent()) {
        const bool hasInteractable = ForEachInteractable(
            object.Get(), [&](Teleport& interactable) { interactable.OnTriggerDown(m_gazeType); });
        const bool handled =
            SupportEventTrigger && object && Send<engine::ui::DownHandler>(object.Get(), pointer.pointerData);
        if (hasInteractable || handled) pressed = object;
        // A handler may have destroyed the object. Its parent is then unknown.
        if (!object) break;
    }
    if (!pressed) pressed = FindHandler<engine::ui::ClickHandler>(target);
    if (pressed) pointer.CallPointerEvent(&PointerEvent::OnPointerPressDown, pressed.Get());
    return pressed.Get();
}

/// Reports the release to the pressed object, only once for each press.
void VRBaseInputModule::SendRelease(LaserPointer& pointer) {
    const Ref<SceneObject> object = pointer.pointerData.pressed;
    if (!object || pointer.press.releaseSent) return;
    pointer.press.releaseSent = true;

    ForEachInteractable(object.Get(), [&](Teleport& interactable) { interactable.OnTriggerUp(m_gazeType); });
    if (SupportEventTrigger) Send<engine::ui::UpHandler>(object.Get(), pointer.pointerData);
    pointer.CallPointerEvent(&PointerEvent::OnPointerPressUp, object.Get());
}

/// Reports a click to the pressed object, and to the mark at the end of the ray.
void VRBaseInputModule::SendClick(LaserPointer& pointer) {
    const Ref<SceneObject> object = pointer.pointerData.pressed;
    if (!object) return;
    ForEachInteractable(object.Get(),
                        [&](Teleport& interactable) { interactable.OnTriggerClick(m_gazeType); });
    pointer.CallPointerEvent(&PointerEvent::OnPointerClick, object.Get());
    if (SupportEventTrigger) Send<engine::ui::ClickHandler>(object.Get(), pointer.pointerData);
}

bool VRBaseInputModule::IsShortPress(const LaserPointer& pointer) {
    // Use the time at which the trigger was released, since this frame may come much later.
    const double releaseTime = pointer.press.released.value_or(UnscaledTime());
    return releaseTime - pointer.pointerData.clickTime < LongestClick;
}

/// Ends the press with a click, or the drag with a drop. If a click ends a press that has also begun a drag,
/// the drag ends in the next frame, in which UpdatePress() calls this function again.
void VRBaseInputModule::HandleTriggerUp(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    const bool isPressed = data.eligibleForClick || data.dragging;
    if (!isPressed) return;
    const Ref<SceneObject> target = data.currentHit.object;
    SendRelease(pointer);

    SceneObject* clickable = FindHandler<engine::ui::ClickHandler>(target.Get());
    // In mouse mode, a press is a click if it ends on the object on which it began, however long it takes.
    // Otherwise, every short press is a click.
    const bool canBeClick = OrbixMouseMode ? clickable != nullptr : IsShortPress(pointer);
    if (data.eligibleForClick && canBeClick) {
        const bool endsOnPressedObject = data.pressed == clickable;
        if (!OrbixMouseMode || endsOnPressedObject) SendClick(pointer);
    } else if (data.dragging) {
        if (SupportEventTrigger) Bubble<engine::ui::DropHandler>(target.Get(), data);
        EndDrag(pointer);
    }
    ClearPress(pointer);
}

/// Forgets the press, but not the drag that it may have begun.
void VRBaseInputModule::ClearPress(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    data.pressed = data.rawPressed = Ref<SceneObject>();
    data.eligibleForClick = false;
    data.clickTime = 0;
    data.clickCount = 0;
}

/// Ends the pointer's press and drag without a click or a drop.
void VRBaseInputModule::CancelPress(LaserPointer& pointer) {
    SendRelease(pointer);
    if (pointer.pointerData.dragging) EndDrag(pointer);
    ClearPress(pointer);
}

// ---- Drags

namespace {

/// Returns the pointer's position in the plane of the object that was pressed at the start of the drag.
/// Returns std::nullopt if this object has no RectangleTransform.
std::optional<engine::Vector2> PositionOnPressedObject(const LaserPointer& pointer) {
    const Ref<SceneObject>& pressed = pointer.press.draggingRect;
    const auto* rectangle = pressed ? engine::RectangleTransform::Of(*pressed) : nullptr;
    if (!rectangle) return std::nullopt;
    const PointerData& data = pointer.pointerData;
    return engine::ui::ScreenToLocal(*rectangle, data.position, data.PressCamera());
}

/// Sets the pointer's `delta`: how far it has moved in the plane of the pressed object since the last call.
void MeasureDrag(LaserPointer& pointer) {
    const auto position = PositionOnPressedObject(pointer);
    if (!position) return;
    if (pointer.press.dragLastPos) pointer.pointerData.delta = *position - *pointer.press.dragLastPos;
    pointer.press.dragLastPos = position;
}

}  // namespace

/// Begins or continues the drag, if the pressed object can be dragged.
void VRBaseInputModule::UpdateDrag(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    if (!data.dragged) return;

    if (!data.dragging) {
        pointer.press.draggingRect = data.rawPressed;
        pointer.press.dragLastPos = PositionOnPressedObject(pointer);
        BeginDrag(pointer);
        data.dragging = true;
    } else if (OrbixMouseMode && UnscaledTime() - data.clickTime < CLICK_TIME) {
        // In mouse mode, the drag goes on only once the press has lasted for `CLICK_TIME`.
        return;
    }

    // In mouse mode, the press can still become a click, whatever is dragged.
    if (!OrbixMouseMode) EndPressOfOtherObject(pointer);
    MeasureDrag(pointer);

    const Ref<SceneObject> object = data.dragged;
    ForEachInteractable(object.Get(), [&](Teleport& interactable) { interactable.OnDrag(m_gazeType); });
    if (SupportEventTrigger) Send<engine::ui::DragHandler>(object.Get(), data);
    if (object) pointer.CallPointerEvent(&PointerEvent::OnPointerDragging, object.Get());
}

/// Ends the press if another object is dragged than was pressed, for example the list around a button.
void VRBaseInputModule::EndPressOfOtherObject(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    const bool isOtherPressed = data.pressed != data.dragged.Get();
    if (!isOtherPressed) return;

    SendRelease(pointer);
    // Each press on a button in a list also drags the list. While the pointer is on a button, the press can
    // still become a click.
    const bool isOnButton = FindHandler<engine::ui::ClickHandler>(data.currentHit.object.Get()) != nullptr;
    if (isOnButton) return;
    data.eligibleForClick = false;
    data.pressed = data.rawPressed = Ref<SceneObject>();
}

/// Reports the start of a drag to the dragged object, and to the mark at the end of the ray.
void VRBaseInputModule::BeginDrag(LaserPointer& pointer) {
    const Ref<SceneObject> object = pointer.pointerData.dragged;
    ForEachInteractable(object.Get(), [&](Teleport& interactable) { interactable.OnBeginDrag(m_gazeType); });
    if (SupportEventTrigger) Send<engine::ui::BeginDragHandler>(object.Get(), pointer.pointerData);
    if (object) pointer.CallPointerEvent(&PointerEvent::OnPointerDragStart, object.Get());
}

/// Reports the end of a drag to the dragged object, and to the mark at the end of the ray.
void VRBaseInputModule::EndDrag(LaserPointer& pointer) {
    const Ref<SceneObject> object = std::exchange(pointer.pointerData.dragged, Ref<SceneObject>());
    pointer.pointerData.dragging = false;
    ForEachInteractable(object.Get(), [&](Teleport& interactable) { interactable.OnEndDrag(m_gazeType); });
    if (SupportEventTrigger) Send<engine::ui::EndDragHandler>(object.Get(), pointer.pointerData);
    if (object) pointer.CallPointerEvent(&PointerEvent::OnPointerDragEnd, object.Get());
}

// ---- Removed and locked pointers

void VRBaseInputModule::OnRemoveLaserPointer(LaserPointer& pointer) {
    // This may run while events of another pointer are delivered, so restore its type afterwards.
    const GazeType formerType = std::exchange(m_gazeType, pointer.gazeType);
    CancelPress(pointer);
    SetHovered(pointer.pointerData, nullptr);
    SetInteractive(pointer, nullptr);
    pointer.curHitObject = pointer.preHitObject = nullptr;
    pointer.UnLock();
    if (pointer.pointer) pointer.pointer->SetActive(false);  // the mark at the end of the ray
    m_gazeType = formerType;
}

/// Moves the pointer from `preHitObject`, the object that it hit last, to the object to which it is being
/// locked. Until the pointer is unlocked, it stays there, wherever it points.
void VRBaseInputModule::OnLock(LaserPointer& pointer, SceneObject* target) {
    if (!target || pointer.preHitObject == target) return;
    // This may run while events of another pointer are delivered, so restore its type afterwards.
    const GazeType formerType = std::exchange(m_gazeType, pointer.gazeType);
    if (pointer.preHitObject) SendExit(*pointer.preHitObject, pointer.pointerData);
    pointer.preHitObject = target;
    SendEnter(*target, pointer.pointerData);
    m_gazeType = formerType;
}

}  // namespace Telvo::VR
