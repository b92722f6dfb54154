#include <algorithm>

#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"

namespace engine::ui {

namespace {

/// Seconds within which the next press on the same spot counts as another click of one series.
constexpr double ClickSeries = 0.3;

}  // namespace

/// Lets go of everything. The pointers stay until the next activation: this may come from one that is just
/// being delivered.
void StandardInputModule::Deactivate() {
    for (PointerData& pointer : m_pointers) {
        Release(pointer);
        Hover(pointer, nullptr);
    }
}

bool StandardInputModule::IsPointerOver(int id) const {
    return std::any_of(m_pointers.begin(), m_pointers.end(),
                       [&](const PointerData& pointer) { return pointer.id == id && pointer.entered; });
}

PointerData& StandardInputModule::Pointer(int id, int button) {
    for (PointerData& pointer : m_pointers) {
        if (pointer.id == id && pointer.button == button) return pointer;
    }
    PointerData& pointer = m_pointers.emplace_back();
    pointer.id = id;
    pointer.button = button;
    return pointer;
}

void StandardInputModule::Process() {
    m_system = EventSystem::Current();
    const auto runs = [&] { return m_system && m_system->ActiveModule() == this; };
    if (runs()) ProcessTouches();
    if (runs()) ProcessMouse();
    if (runs()) ProcessKeys();
    // What was pressed after a receiver had switched it off.
    if (!runs()) Deactivate();
}

void StandardInputModule::OnFocus(bool focused) {
    for (PointerData& pointer : m_pointers) {
        if (!focused && pointer.id == PointerData::Mouse) pointer.eligibleForClick = false;
    }
}

/// Finds what is under the pointer and tells who is entered and left.
void StandardInputModule::Aim(PointerData& pointer, Vector2 position) {
    pointer.used = false;
    pointer.delta = position - pointer.position;
    pointer.position = position;
    m_system->CastAll(pointer, m_results);
    const auto found = std::find_if(m_results.begin(), m_results.end(), [](const RaycastResult& result) {
        return static_cast<bool>(result.object);
    });
    pointer.current = found == m_results.end() ? RaycastResult() : *found;
    Hover(pointer, pointer.current.object.Get());
}

bool StandardInputModule::IsLate(Vector2 place) const {
    // Seconds, frames and pixels within which nobody has seen yet that something else is there.
    constexpr double Reaction = 0.5;
    constexpr uint64_t Frames = 2;
    constexpr float Spot = 40;
    const Clock& clock = Application::Get().clock;
    const bool isSoon =
        clock.UnscaledTime() - m_clicked.time < Reaction || clock.FrameCount() - m_clicked.frame <= Frames;
    const bool isGone = m_clicked.object.WasSet() &&
                        !(m_clicked.object && m_clicked.object->ActiveInHierarchy());
    return isGone && isSoon && (place - m_clicked.place).Length() < Spot;
}

void StandardInputModule::KeepClick(const Ref<SceneObject>& object, Vector2 place) {
    const Clock& clock = Application::Get().clock;
    m_clicked = {object, place, clock.UnscaledTime(), clock.FrameCount()};
}

void StandardInputModule::Press(PointerData& pointer) {
    SceneObject* target = pointer.current.object.Get();
    // Clicks and drags are the first button's; the others only press and let go.
    const bool isFirst = pointer.button == 0;
    pointer.eligibleForClick = isFirst;
    pointer.useDragThreshold = true;
    pointer.dragging = false;
    pointer.delta = {};
    pointer.pressPosition = pointer.position;
    pointer.press = pointer.current;
    m_cameLate = IsLate(pointer.position);
    if (m_cameLate) KeepClick(m_clicked.object, m_clicked.place);
    // A press beside the selected object takes the selection away.
    if (FindHandler<SelectHandler>(target) != m_system->Selected()) m_system->SetSelected(nullptr);

    SceneObject* pressed = SendUp<DownHandler>(target, pointer);
    if (!pressed) pressed = FindHandler<ClickHandler>(target);
    const double now = Application::Get().clock.UnscaledTime();
    const bool series = pressed && pointer.pressed.WasSet() && pointer.pressed == pressed &&
                        now - pointer.clickTime < ClickSeries;
    pointer.clickCount = series ? pointer.clickCount + 1 : 1;
    pointer.clickTime = now;
    pointer.pressed = pressed;
    pointer.rawPressed = target;
    pointer.dragged = isFirst ? FindHandler<DragHandler>(target) : nullptr;
    if (pointer.dragged) Send<PotentialDragHandler>(pointer.dragged.Get(), pointer);
}

void StandardInputModule::Release(PointerData& pointer) {
    if (!pointer.rawPressed.WasSet() || m_releasing == &pointer) return;
    m_releasing = &pointer;
    if (!m_cameLate && !pointer.dragging) KeepClick(pointer.press.object, pointer.position);
    SceneObject* target = pointer.current.object.Get();
    if (pointer.pressed) Send<UpHandler>(pointer.pressed.Get(), pointer);
    const bool same = pointer.pressed && FindHandler<ClickHandler>(target) == pointer.pressed.Get();
    if (pointer.eligibleForClick && same)
        Send<ClickHandler>(pointer.pressed.Get(), pointer);
    else if (pointer.dragging)
        SendUp<DropHandler>(target, pointer);
    if (pointer.dragging && pointer.dragged) Send<EndDragHandler>(pointer.dragged.Get(), pointer);
    pointer.eligibleForClick = pointer.dragging = false;
    pointer.rawPressed = Ref<SceneObject>();
    pointer.dragged = nullptr;
    m_releasing = nullptr;
}

void StandardInputModule::Drag(PointerData& pointer) {
    if (!pointer.dragged || (pointer.delta.x == 0 && pointer.delta.y == 0)) return;
    const float threshold = m_system->dragThreshold;
    const bool far = (pointer.position - pointer.pressPosition).SquaredLength() >= threshold * threshold;
    if (!pointer.dragging && (far || !pointer.useDragThreshold)) {
        pointer.dragging = true;
        Send<BeginDragHandler>(pointer.dragged.Get(), pointer);
    }
    if (!pointer.dragging) return;
    // Whoever was pressed first is let go when another one is dragged, so that a list scrolls without a
    // click.
    if (pointer.pressed && pointer.pressed != pointer.dragged) {
        Send<UpHandler>(pointer.pressed.Get(), pointer);
        pointer.eligibleForClick = false;
        pointer.pressed = nullptr;
    }
    Send<DragHandler>(pointer.dragged.Get(), pointer);
}

void StandardInputModule::ProcessMouse() {
    const InputSource& input = InputSource::Current();
    PointerData& pointer = Pointer(PointerData::Mouse);
    // Still held and pressed anew: it was let go within this frame. Of the places in between only the last
    // one is known.
    if (input.ButtonWentDown(0)) Release(pointer);
    Aim(pointer, input.MousePosition());
    if (input.ButtonWentDown(0))
        Press(pointer);
    else if (pointer.delta.x != 0 || pointer.delta.y != 0)
        SendUp<MoveHandler>(pointer.current.object.Get(), pointer);
    if (input.ButtonHeld(0) || input.ButtonWentUp(0)) Drag(pointer);
    if (!input.ButtonHeld(0)) Release(pointer);
    pointer.scroll = input.Scroll();
    if (pointer.scroll.x != 0 || pointer.scroll.y != 0)
        SendUp<ScrollHandler>(pointer.current.object.Get(), pointer);
    for (const int button : {1, 2}) ProcessButton(button, pointer);
}

void StandardInputModule::ProcessButton(int button, const PointerData& first) {
    const InputSource& input = InputSource::Current();
    PointerData& pointer = Pointer(PointerData::Mouse, button);
    if (input.ButtonWentDown(button)) Release(pointer);
    pointer.used = false;
    pointer.position = first.position;
    pointer.delta = first.delta;
    pointer.current = first.current;
    if (input.ButtonWentDown(button)) Press(pointer);
    if (!input.ButtonHeld(button)) Release(pointer);
}

void StandardInputModule::ProcessTouches() {
    for (const TouchPoint& touch : InputSource::Current().Touches()) {
        PointerData& pointer = Pointer(touch.finger);
        if (touch.phase == TouchPhase::Began) Release(pointer);
        Aim(pointer, touch.position);
        if (touch.phase == TouchPhase::Began)
            Press(pointer);
        else
            Drag(pointer);
        if (touch.phase != TouchPhase::Ended && touch.phase != TouchPhase::Cancelled) continue;
        if (touch.phase == TouchPhase::Cancelled) pointer.eligibleForClick = false;
        Release(pointer);
        Hover(pointer, nullptr);
        std::erase_if(m_pointers, [&](const PointerData& other) { return other.id == touch.finger; });
    }
}

/// Return presses no button: only the one clicked last could be meant, and that may be a microphone's.
void StandardInputModule::ProcessKeys() {
    EventData data;
    if (SceneObject* selected = m_system->Selected()) Send<UpdateSelectedHandler>(selected, data);
}

}  // namespace engine::ui
