#include <algorithm>

#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"

namespace engine::ui {

namespace {

/// Maximum time between two presses on the same object that count as a double click, in seconds.
constexpr double ClickSeries = 0.3;

}  // namespace

/// Releases all pointers. They are deleted only in the next Activate(), because a handler may call this while
/// it's using its pointer.
void StandardInputModule::Deactivate() {
    for (PointerData& pointer : m_pointers) {
        ProcessRelease(pointer);
        SetHovered(pointer, nullptr);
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
    // If a handler has disabled the event system during the calls above, that has released all pointers. Also
    // release the pointers that were pressed afterwards.
    if (!runs()) Deactivate();
}

void StandardInputModule::OnFocus(bool focused) {
    for (PointerData& pointer : m_pointers) {
        if (!focused && pointer.id == PointerData::Mouse) pointer.eligibleForClick = false;
    }
}

/// Moves the pointer, finds what is under it, and sends Enter and Exit.
void StandardInputModule::MovePointer(PointerData& pointer, Vector2 position) {
    pointer.used = false;
    pointer.delta = position - pointer.position;
    pointer.position = position;
    m_system->RaycastAll(pointer, m_results);
    const auto found = std::find_if(m_results.begin(), m_results.end(), [](const RaycastResult& result) {
        return static_cast<bool>(result.object);
    });
    pointer.currentHit = found == m_results.end() ? RaycastResult() : *found;
    SetHovered(pointer, pointer.currentHit.object.Get());
}

bool StandardInputModule::IsStalePress(Vector2 place) const {
    // A press soon after a click, and close to it, was still meant for the clicked object: the user can't
    // have noticed yet that it's gone. "Soon" is within `Reaction` seconds or `Frames` frames, "close" within
    // `Spot` pixels.
    constexpr double Reaction = 0.5;
    constexpr uint64_t Frames = 2;
    constexpr float Spot = 40;
    const Clock& clock = Application::Get().clock;
    const bool isSoon =
        clock.UnscaledTime() - m_clicked.time < Reaction || clock.FrameCount() - m_clicked.frame <= Frames;
    const bool isGone =
        m_clicked.object.WasSet() && !(m_clicked.object && m_clicked.object->ActiveInHierarchy());
    return isGone && isSoon && (place - m_clicked.place).Length() < Spot;
}

void StandardInputModule::RecordClick(const Ref<SceneObject>& object, Vector2 place) {
    const Clock& clock = Application::Get().clock;
    m_clicked = {object, place, clock.UnscaledTime(), clock.FrameCount()};
}

void StandardInputModule::ProcessPress(PointerData& pointer) {
    SceneObject* target = pointer.currentHit.object.Get();
    // Only the left mouse button, or a finger, clicks and drags. For the other buttons, only the press and
    // the release are sent.
    const bool isFirst = pointer.button == 0;
    pointer.eligibleForClick = isFirst;
    pointer.useDragThreshold = true;
    pointer.dragging = false;
    pointer.delta = {};
    pointer.pressPosition = pointer.position;
    pointer.pressHit = pointer.currentHit;
    m_pressWasStale = IsStalePress(pointer.position);
    if (m_pressWasStale) RecordClick(m_clicked.object, m_clicked.place);
    // A press outside the selected object clears the selection.
    if (FindHandler<SelectHandler>(target) != m_system->Selected()) m_system->SetSelected(nullptr);

    SceneObject* pressed = Bubble<DownHandler>(target, pointer);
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

void StandardInputModule::ProcessRelease(PointerData& pointer) {
    if (!pointer.rawPressed.WasSet() || m_releasing == &pointer) return;
    m_releasing = &pointer;
    if (!m_pressWasStale && !pointer.dragging) RecordClick(pointer.pressHit.object, pointer.position);
    SceneObject* target = pointer.currentHit.object.Get();
    if (pointer.pressed) Send<UpHandler>(pointer.pressed.Get(), pointer);
    const bool same = pointer.pressed && FindHandler<ClickHandler>(target) == pointer.pressed.Get();
    if (pointer.eligibleForClick && same)
        Send<ClickHandler>(pointer.pressed.Get(), pointer);
    else if (pointer.dragging)
        Bubble<DropHandler>(target, pointer);
    if (pointer.dragging && pointer.dragged) Send<EndDragHandler>(pointer.dragged.Get(), pointer);
    pointer.eligibleForClick = pointer.dragging = false;
    pointer.rawPressed = Ref<SceneObject>();
    pointer.dragged = nullptr;
    m_releasing = nullptr;
}

void StandardInputModule::ProcessDrag(PointerData& pointer) {
    if (!pointer.dragged || (pointer.delta.x == 0 && pointer.delta.y == 0)) return;
    const float threshold = m_system->dragThreshold;
    const bool far = (pointer.position - pointer.pressPosition).SquaredLength() >= threshold * threshold;
    if (!pointer.dragging && (far || !pointer.useDragThreshold)) {
        pointer.dragging = true;
        Send<BeginDragHandler>(pointer.dragged.Get(), pointer);
    }
    if (!pointer.dragging) return;
    // If the dragged object isn't the pressed one, release the pressed one without a click. This way, users
    // can scroll a list by dragging one of its buttons.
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
    // If the left button is still pressed for `pointer`, it was released and pressed again since the last
    // frame. Release it at the old position, because only the newest position is known.
    if (input.ButtonWentDown(0)) ProcessRelease(pointer);
    MovePointer(pointer, input.MousePosition());
    if (input.ButtonWentDown(0))
        ProcessPress(pointer);
    else if (pointer.delta.x != 0 || pointer.delta.y != 0)
        Bubble<MoveHandler>(pointer.currentHit.object.Get(), pointer);
    if (input.ButtonHeld(0) || input.ButtonWentUp(0)) ProcessDrag(pointer);
    if (!input.ButtonHeld(0)) ProcessRelease(pointer);
    pointer.scroll = input.Scroll();
    if (pointer.scroll.x != 0 || pointer.scroll.y != 0)
        Bubble<ScrollHandler>(pointer.currentHit.object.Get(), pointer);
    for (const int button : {1, 2}) ProcessButton(button, pointer);
}

void StandardInputModule::ProcessButton(int button, const PointerData& first) {
    const InputSource& input = InputSource::Current();
    PointerData& pointer = Pointer(PointerData::Mouse, button);
    if (input.ButtonWentDown(button)) ProcessRelease(pointer);
    pointer.used = false;
    pointer.position = first.position;
    pointer.delta = first.delta;
    pointer.currentHit = first.currentHit;
    if (input.ButtonWentDown(button)) ProcessPress(pointer);
    if (!input.ButtonHeld(button)) ProcessRelease(pointer);
}

void StandardInputModule::ProcessTouches() {
    for (const TouchPoint& touch : InputSource::Current().Touches()) {
        PointerData& pointer = Pointer(touch.finger);
        if (touch.phase == TouchPhase::Began) ProcessRelease(pointer);
        MovePointer(pointer, touch.position);
        if (touch.phase == TouchPhase::Began)
            ProcessPress(pointer);
        else
            ProcessDrag(pointer);
        if (touch.phase != TouchPhase::Ended && touch.phase != TouchPhase::Cancelled) continue;
        if (touch.phase == TouchPhase::Cancelled) pointer.eligibleForClick = false;
        ProcessRelease(pointer);
        SetHovered(pointer, nullptr);
        std::erase_if(m_pointers, [&](const PointerData& other) { return other.id == touch.finger; });
    }
}

/// Notifies the selected object, which then reads the keys itself. The Return key doesn't press a selected
/// button: it's only selected because it was clicked last, and might be the one that turns the microphone on.
void StandardInputModule::ProcessKeys() {
    EventData data;
    if (SceneObject* selected = m_system->Selected()) Send<UpdateSelectedHandler>(selected, data);
}

}  // namespace engine::ui
