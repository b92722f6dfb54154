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
    for (LaserPointer* pointer : std::vector(LaserPointerProvider::GetLaserPointers()))
        OnRemoveLaserPointer(*pointer);
}

bool VRBaseInputModule::GetTriggerPressDown(GazeType type) const {
    return type == GazeType::Mouse ? engine::ui::InputSource::Current().ButtonWentDown(0)
                                   : engine::Input::Get().KeyWentDown(engine::ui::KeyCode::Space);
}
bool VRBaseInputModule::GetTriggerPress(GazeType type) const {
    return type == GazeType::Mouse ? engine::ui::InputSource::Current().ButtonHeld(0)
                                   : engine::Input::Get().KeyHeld(engine::ui::KeyCode::Space);
}
bool VRBaseInputModule::GetTriggerPressUp(GazeType type) const {
    return type == GazeType::Mouse ? engine::ui::InputSource::Current().ButtonWentUp(0)
                                   : engine::Input::Get().KeyWentUp(engine::ui::KeyCode::Space);
}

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
        m_source = pointer->gazeType;
        Process(*pointer);
    }
    ProcessKeys();
}

void VRBaseInputModule::ProcessKeys() {
    engine::ui::EventData data;
    const auto system = engine::ui::EventSystem::Current();
    if (system && system->Selected()) Send<engine::ui::UpdateSelectedHandler>(system->Selected(), data);
}

void VRBaseInputModule::Process(LaserPointer& pointer) {
    if (pointer.gazeType == GazeType::None || !pointer.eventCamera || !pointer.physicsRaycaster) return;
    pointer.UpdateLaserTransform();
    PointerData& data = pointer.pointerData;
    data.used = false;
    const bool dwells = pointer.gazeType == GazeType::ReticleCountDown;
    const bool down = !dwells && GetTriggerPressDown(pointer.gazeType);
    const bool held = !dwells && GetTriggerPress(pointer.gazeType);
    const bool up = !dwells && GetTriggerPressUp(pointer.gazeType);
    if (!pointer.EnableRay()) return OnRemoveLaserPointer(pointer);
    if (pointer.pointer) pointer.pointer->SetActive(pointer.ShowRay());

    pointer.curHitObject = nullptr;
    pointer.raycast_results.clear();
    data.currentHit = {};
    if (pointer.raycastEnable && !CastGraphics(pointer)) CastPhysics(pointer);

    if (pointer.IsLocked()) {
        const auto& results = pointer.raycast_results;
        const auto found = std::find_if(results.begin(), results.end(), [&](const RaycastResult& result) {
            return pointer.preHitObject && result.object == pointer.preHitObject.Get();
        });
        const bool hit = found != results.end();
        if (hit) {
            pointer.curHit = *found;
            pointer.curHitObject = found->object;
        }
        if (pointer.preHitObject)
            SendStay(pointer, pointer.preHitObject.Get(), hit ? found->worldPosition : Vector3());
        return pointer.UpdatePointer(hit);
    }

    if (data.currentHit.object) {
        pointer.curHit = data.currentHit;
        pointer.curHitObject = data.currentHit.object;
    }
    UpdateHover(pointer);
    if (data.currentHit.object && data.currentHit.object == pointer.preHitObject.Get()) {
        SendStay(pointer, data.currentHit.object.Get(), data.currentHit.worldPosition);
        if (dwells && !pointer.reticleClicked && UnscaledTime() - pointer.hoverTime > ReticleCountDownTime) {
            HandleTriggerDown(pointer);
            pointer.reticleClicked = true;
        }
    }
    // The trigger may have been released at any time since the last frame. Assume the earliest time, so that
    // a click during a long frame isn't taken for a long press.
    if ((down || !held) && !pointer.press.released)
        pointer.press.released = UnscaledTime() - engine::Application::Get().clock.UnscaledFrameTime();
    if (down) {
        // If the user pulls the trigger again before the last release was reported, end the last press first.
        HandleTriggerUp(pointer);
        if (data.dragging) EndDrag(pointer);
        HandleTriggerDown(pointer);
    } else {
        // Also update the drag in the frame in which the trigger is released: if the drag is quick, that
        // frame can contain most of it.
        if (held || up) UpdateDrag(pointer);
        if (!held && UnscaledTime() - data.clickTime >= CLICK_TIME) HandleTriggerUp(pointer);
    }
    pointer.preHit = pointer.curHit;
    pointer.preHitObject = pointer.curHitObject;
    pointer.UpdatePointer(pointer.IsHit());
}

// ---- What a pointer hits

bool VRBaseInputModule::CastGraphics(LaserPointer& pointer) {
    using engine::ui::CanvasMode;
    PointerData& data = pointer.pointerData;
    int priority = 0;
    for (SceneObject* gui : EventSystemGUIProvider::GetEventGUIs()) {
        const auto canvas = gui->GetComponent<engine::ui::Canvas>();
        const auto caster = gui->GetComponent<engine::ui::GraphicRayCaster>();
        if (!canvas || !caster || !caster->Enabled()) continue;
        const bool onScreen = canvas->Mode() == CanvasMode::ScreenOverlay;
        const int its = caster->Priority();
        if (its < priority) continue;
        data.position = onScreen ? pointer.LaserScreenPosition : pointer.ScreenCenterPosition;
        m_results.clear();
        caster->CastFrom(onScreen ? nullptr : pointer.eventCamera.Get(), data, m_results);
        if (m_results.empty()) continue;
        if (its > priority) {
            pointer.raycast_results.clear();
            data.currentHit = {};
        }
        priority = its;
        AddHits(pointer);
    }
    return priority > 0;
}

void VRBaseInputModule::CastPhysics(LaserPointer& pointer) {
    pointer.pointerData.position = pointer.ScreenCenterPosition;
    m_results.clear();
    pointer.physicsRaycaster->Cast(pointer.pointerData, m_results);
    if (!orbix2018OrLater) {
        for (RaycastResult& result : m_results) result.distance += pointer.eventCamera->nearPlane;
    }
    // Prefer a canvas to an object at the same distance. Otherwise a rounding error could decide.
    constexpr float Lead = 0.01f;  // metres
    AddHits(pointer, Lead);
}

void VRBaseInputModule::AddHits(LaserPointer& pointer, float lead) {
    PointerData& data = pointer.pointerData;
    pointer.raycast_results.insert(pointer.raycast_results.end(), m_results.begin(), m_results.end());
    const auto first = std::find_if(m_results.begin(), m_results.end(), [](const RaycastResult& result) {
        return static_cast<bool>(result.object);
    });
    if (first == m_results.end()) return;
    if (data.currentHit.object && data.currentHit.distance <= first->distance + lead) return;
    data.currentHit = *first;
    data.position = first->screenPosition;
}

// ---- Hovering

void VRBaseInputModule::SendEnter(SceneObject& object, PointerData& pointer) {
    ForEachInteractable(&object, [&](Teleport& thing) { thing.OnGazeEnter(m_source); });
    if (SupportEventTrigger) InputModule::SendEnter(object, pointer);
}

void VRBaseInputModule::SendExit(SceneObject& object, PointerData& pointer) {
    ForEachInteractable(&object, [&](Teleport& thing) { thing.OnGazeExit(m_source); });
    if (SupportEventTrigger) InputModule::SendExit(object, pointer);
}

void VRBaseInputModule::UpdateHover(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    SceneObject* target = data.currentHit.object.Get();
    if (data.entered ? data.entered == target : !target && data.hovered.empty()) return;
    SetHovered(data, target);
    SetInteractive(pointer, FindInteractive(data.entered.Get()));
    if (!data.entered) return;
    pointer.hoverTime = UnscaledTime();
    pointer.reticleClicked = false;
}

void VRBaseInputModule::SendStay(LaserPointer& pointer, SceneObject* object, Vector3 position) {
    ForEachInteractable(object, [&](Teleport& thing) { thing.OnGazeStay(m_source, position); });
    if (!pointer.interactivePointer) return;
    pointer.CallPointerEvent(&PointerEvent::OnPointerStay, pointer.interactivePointer.Get(), position, true);
}

void VRBaseInputModule::SetInteractive(LaserPointer& pointer, SceneObject* object) {
    if (object ? pointer.interactivePointer == object : !pointer.interactivePointer.WasSet()) return;
    const Ref<SceneObject> before = std::exchange(pointer.interactivePointer, Ref<SceneObject>(object));
    if (before.WasSet()) pointer.CallPointerEvent(&PointerEvent::OnPointerExit, before.Get());
    if (!object) return;
    pointer.CallPointerEvent(&PointerEvent::OnPointerEnter, object,
                             pointer.pointerData.currentHit.worldPosition, true);
}

/// Returns the object that would react to a press: `object` or its nearest parent that has an interactable
/// (Teleport) or a widget. Returns null if there is none.
SceneObject* VRBaseInputModule::FindInteractive(SceneObject* object) {
    SceneObject* found = object;
    while (found && !found->GetComponent<Teleport>()) found = found->Parent();
    const auto merge = [&](SceneObject* handler) {
        if (handler && (!found || handler->IsWithin(*found))) found = handler;
    };
    if (object && found != object) merge(FindHandler<engine::ui::ClickHandler>(object));
    if (object && found != object) merge(FindHandler<engine::ui::DragHandler>(object));
    return found;
}

// ---- Presses

void VRBaseInputModule::HandleTriggerDown(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    const Ref<SceneObject> target = data.currentHit.object;
    if (!target) return;
    data.pressPosition = data.position;
    data.pressHit = data.currentHit;
    data.clickTime = UnscaledTime();
    pointer.press = {};
    data.pressed = SendPress(pointer, target.Get());
    data.dragged = target ? FindHandler<engine::ui::DragHandler>(target.Get()) : nullptr;
    if (data.dragged && SupportEventTrigger) Send<engine::ui::PotentialDragHandler>(data.dragged.Get(), data);
    data.rawPressed = target;
    data.eligibleForClick = data.useDragThreshold = true;
    data.delta = {};
    data.dragging = false;
    data.clickCount = 1;
    UpdateDrag(pointer);
}

SceneObject* VRBaseInputModule::SendPress(LaserPointer& pointer, SceneObject* target) {
    Ref<SceneObject> pressed;
    for (Ref<SceneObject> object = target; object && !pressed; object = object->Parent()) {
        const bool told =
            ForEachInteractable(object.Get(), [&](Teleport& thing) { thing.OnTriggerDown(m_source); });
        const bool handled =
            SupportEventTrigger && object && Send<engine::ui::DownHandler>(object.Get(), pointer.pointerData);
        if (told || handled) pressed = object;
        if (!object) break;
    }
    if (!pressed) pressed = FindHandler<engine::ui::ClickHandler>(target);
    if (pressed) pointer.CallPointerEvent(&PointerEvent::OnPointerPressDown, pressed.Get());
    return pressed.Get();
}

/// Reports the release to the pressed object, only once for each press.
void VRBaseInputModule::SendRelease(LaserPointer& pointer) {
    const Ref<SceneObject> object = pointer.pointerData.pressed;
    if (!object || std::exchange(pointer.press.releaseSent, true)) return;
    ForEachInteractable(object.Get(), [&](Teleport& thing) { thing.OnTriggerUp(m_source); });
    if (SupportEventTrigger) Send<engine::ui::UpHandler>(object.Get(), pointer.pointerData);
    pointer.CallPointerEvent(&PointerEvent::OnPointerPressUp, object.Get());
}

void VRBaseInputModule::SendClick(LaserPointer& pointer) {
    const Ref<SceneObject> object = pointer.pointerData.pressed;
    if (!object) return;
    ForEachInteractable(object.Get(), [&](Teleport& thing) { thing.OnTriggerClick(m_source); });
    pointer.CallPointerEvent(&PointerEvent::OnPointerClick, object.Get());
    if (SupportEventTrigger) Send<engine::ui::ClickHandler>(object.Get(), pointer.pointerData);
}

void VRBaseInputModule::HandleTriggerUp(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    if (!data.eligibleForClick && !data.dragging) return;
    const Ref<SceneObject> target = data.currentHit.object;
    SendRelease(pointer);
    SceneObject* clicked = FindHandler<engine::ui::ClickHandler>(target.Get());
    // Use the time at which the trigger was released, since this frame may come much later.
    const bool isShort = pointer.press.released.value_or(UnscaledTime()) - data.clickTime < LongestClick;
    if (data.eligibleForClick && (OrbixMouseMode ? clicked != nullptr : isShort)) {
        if (!OrbixMouseMode || data.pressed == clicked) SendClick(pointer);
    } else if (data.dragging) {
        if (SupportEventTrigger) Bubble<engine::ui::DropHandler>(target.Get(), data);
        EndDrag(pointer);
    }
    ClearPress(pointer);
}

void VRBaseInputModule::ClearPress(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    data.pressed = data.rawPressed = Ref<SceneObject>();
    data.eligibleForClick = false;
    data.clickTime = 0;
    data.clickCount = 0;
}

void VRBaseInputModule::CancelPress(LaserPointer& pointer) {
    SendRelease(pointer);
    if (pointer.pointerData.dragging) EndDrag(pointer);
    ClearPress(pointer);
}

// ---- Drags

void VRBaseInputModule::UpdateDrag(LaserPointer& pointer) {
    PointerData& data = pointer.pointerData;
    auto& [released, told, draggingRect, last] = pointer.press;
    const auto place = [&]() -> std::optional<engine::Vector2> {
        const auto* rectangle = draggingRect ? engine::RectangleTransform::Of(*draggingRect) : nullptr;
        if (!rectangle) return std::nullopt;
        return engine::ui::ScreenToLocal(*rectangle, data.position, data.PressCamera());
    };
    if (!data.dragged) return;
    if (!data.dragging) {
        draggingRect = data.rawPressed;
        last = place();
        BeginDrag(pointer);
        data.dragging = true;
    } else if (OrbixMouseMode && UnscaledTime() - data.clickTime < CLICK_TIME) {
        return;
    }
    if (data.pressed != data.dragged.Get() && !OrbixMouseMode) {
        SendRelease(pointer);
        if (!FindHandler<engine::ui::ClickHandler>(data.currentHit.object.Get())) {
            data.eligibleForClick = false;
            data.pressed = data.rawPressed = Ref<SceneObject>();
        }
    }
    if (const auto now = place()) {
        if (last) data.delta = *now - *last;
        last = now;
    }
    const Ref<SceneObject> object = data.dragged;
    ForEachInteractable(object.Get(), [&](Teleport& thing) { thing.OnDrag(m_source); });
    if (SupportEventTrigger) Send<engine::ui::DragHandler>(object.Get(), data);
    if (object) pointer.CallPointerEvent(&PointerEvent::OnPointerDragging, object.Get());
}

void VRBaseInputModule::BeginDrag(LaserPointer& pointer) {
    const Ref<SceneObject> object = pointer.pointerData.dragged;
    ForEachInteractable(object.Get(), [&](Teleport& thing) { thing.OnBeginDrag(m_source); });
    if (SupportEventTrigger) Send<engine::ui::BeginDragHandler>(object.Get(), pointer.pointerData);
    if (object) pointer.CallPointerEvent(&PointerEvent::OnPointerDragStart, object.Get());
}

void VRBaseInputModule::EndDrag(LaserPointer& pointer) {
    const Ref<SceneObject> object = std::exchange(pointer.pointerData.dragged, Ref<SceneObject>());
    pointer.pointerData.dragging = false;
    ForEachInteractable(object.Get(), [&](Teleport& thing) { thing.OnEndDrag(m_source); });
    if (SupportEventTrigger) Send<engine::ui::EndDragHandler>(object.Get(), pointer.pointerData);
    if (object) pointer.CallPointerEvent(&PointerEvent::OnPointerDragEnd, object.Get());
}

// ---- Removed and locked pointers

void VRBaseInputModule::OnRemoveLaserPointer(LaserPointer& pointer) {
    const GazeType before = std::exchange(m_source, pointer.gazeType);
    CancelPress(pointer);
    SetHovered(pointer.pointerData, nullptr);
    SetInteractive(pointer, nullptr);
    pointer.curHitObject = pointer.preHitObject = nullptr;
    pointer.UnLock();
    if (pointer.pointer) pointer.pointer->SetActive(false);
    m_source = before;
}

void VRBaseInputModule::OnLock(LaserPointer& pointer, SceneObject* target) {
    if (!target || pointer.preHitObject == target) return;
    const GazeType before = std::exchange(m_source, pointer.gazeType);
    if (pointer.preHitObject) SendExit(*pointer.preHitObject, pointer.pointerData);
    pointer.preHitObject = target;
    SendEnter(*target, pointer.pointerData);
    m_source = before;
}

}  // namespace Telvo::VR
