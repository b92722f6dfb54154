#include <algorithm>

#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/InputSource.h"

namespace engine::ui {

namespace {

/// Maximum time between two presses on the same object that count as a double click, in seconds.
constexpr double DoubleClickSeconds = 0.3;

/// Counts the presses of a double click. `object` is the pressed object. A quick press on the same object as
/// last time raises the click count, any other press sets it to 1.
void CountPress(PointerData& pointer, SceneObject* object) {
    const double now = Application::Get().clock.UnscaledTime();
    // `pointer.pressed` is still the object of the last press.
    const bool isSameObject = object && pointer.pressed.WasSet() && pointer.pressed == object;
    const bool continuesSeries = isSameObject && now - pointer.clickTime < DoubleClickSeconds;
    pointer.clickCount = continuesSeries ? pointer.clickCount + 1 : 1;
    pointer.clickTime = now;
}

}  // namespace

/// Releases all pointers. They stay in the list until the next Activate(): if a handler has caused this call,
/// it's still using its pointer.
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

/// Returns the pointer for this finger or mouse button. Adds it if there is none yet.
PointerData& StandardInputModule::FindOrAddPointer(int id, int button) {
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
    // Ask again before each step, because handlers can disable the event system.
    const auto isInUse = [&] { return m_system && m_system->ActiveModule() == this; };
    if (isInUse()) ProcessTouches();
    if (isInUse()) ProcessMouse();
    if (isInUse()) ProcessKeys();

    // If a handler has disabled the event system, that has released all pointers. But the interrupted step
    // may have pressed one after that, so release them again.
    if (!isInUse()) Deactivate();
}

void StandardInputModule::OnFocus(bool focused) {
    if (focused) return;
    for (PointerData& pointer : m_pointers) {
        if (pointer.id == PointerData::Mouse) pointer.eligibleForClick = false;
    }
}

/// Moves the pointer, finds what is under it, and sends Enter and Exit.
void StandardInputModule::MovePointer(PointerData& pointer, Vector2 position) {
    pointer.used = false;
    pointer.delta = position - pointer.position;
    pointer.position = position;

    m_system->RaycastAll(pointer, m_results);
    // Skip results whose object has been destroyed.
    const auto frontmost = std::find_if(m_results.begin(), m_results.end(), [](const RaycastResult& result) {
        return static_cast<bool>(result.object);
    });
    pointer.currentHit = frontmost == m_results.end() ? RaycastResult() : *frontmost;
    SetHovered(pointer, pointer.currentHit.object.Get());
}

/// Returns whether a press at `place` was meant for the last clicked object, which has just disappeared.
bool StandardInputModule::IsStalePress(Vector2 place) const {
    // A press soon after a click, and close to it, was still meant for the clicked object: the user can't
    // have noticed yet that it's gone. With slow frames, two of them can take longer than the reaction time.
    constexpr double ReactionSeconds = 0.5;
    constexpr uint64_t ReactionFrames = 2;
    constexpr float MaxDistanceInPixels = 40;
    const Clock& clock = Application::Get().clock;
    const bool isSoon = clock.UnscaledTime() - m_clicked.time < ReactionSeconds ||
                        clock.FrameCount() - m_clicked.frame <= ReactionFrames;
    const bool isGone =
        m_clicked.object.WasSet() && !(m_clicked.object && m_clicked.object->ActiveInHierarchy());
    const bool isClose = (place - m_clicked.place).Length() < MaxDistanceInPixels;
    return isGone && isSoon && isClose;
}

void StandardInputModule::RecordClick(const Ref<SceneObject>& object, Vector2 place) {
    const Clock& clock = Application::Get().clock;
    m_clicked = {object, place, clock.UnscaledTime(), clock.FrameCount()};
}

/// Sends Down to the object under the pointer, and prepares a click and a drag.
void StandardInputModule::ProcessPress(PointerData& pointer) {
    SceneObject* target = pointer.currentHit.object.Get();
    // Only the left mouse button, or a finger, clicks and drags. For the other buttons, only the press and
    // the release are sent.
    const bool canClickAndDrag = pointer.button == 0;
    pointer.eligibleForClick = canClickAndDrag;
    pointer.useDragThreshold = true;
    pointer.dragging = false;
    pointer.delta = {};
    pointer.pressPosition = pointer.position;
    pointer.pressHit = pointer.currentHit;

    // A stale press was meant for the last clicked object, which has just disappeared. Objects in the world
    // ignore it; see PressWasStale(). Renew the time of that click, so that the next quick press counts as
    // stale, too.
    m_pressWasStale = IsStalePress(pointer.position);
    if (m_pressWasStale) RecordClick(m_clicked.object, m_clicked.place);

    // A press outside the selected object clears the selection.
    if (FindHandler<SelectHandler>(target) != m_system->Selected()) m_system->SetSelected(nullptr);

    // Find the object that reacts to the press: the target or one of its parents. An object that only handles
    // clicks is pressed, too, although it gets no Down.
    SceneObject* pressed = Bubble<DownHandler>(target, pointer);
    if (!pressed) pressed = FindHandler<ClickHandler>(target);
    CountPress(pointer, pressed);
    pointer.pressed = pressed;
    pointer.rawPressed = target;

    // The drag itself begins in ProcessDrag(), when the pointer has moved far enough.
    pointer.dragged = canClickAndDrag ? FindHandler<DragHandler>(target) : nullptr;
    if (pointer.dragged) Send<PotentialDragHandler>(pointer.dragged.Get(), pointer);
}

/// Sends Up to the pressed object, then a click or the end of the drag. Does nothing if nothing is pressed.
void StandardInputModule::ProcessRelease(PointerData& pointer) {
    const bool isPressed = pointer.rawPressed.WasSet();
    // A handler that is called below may disable the event system, which releases all pointers again.
    const bool isBeingReleased = m_releasing == &pointer;
    if (!isPressed || isBeingReleased) return;

    m_releasing = &pointer;
    // A handler below may make the pressed object disappear. For the next press, IsStalePress() has to know
    // where it was.
    if (!m_pressWasStale && !pointer.dragging) RecordClick(pointer.pressHit.object, pointer.position);

    SceneObject* target = pointer.currentHit.object.Get();
    if (pointer.pressed) Send<UpHandler>(pointer.pressed.Get(), pointer);

    // It's a click only if the pointer is still over the pressed object.
    const bool isOverPressed = pointer.pressed && FindHandler<ClickHandler>(target) == pointer.pressed.Get();
    if (pointer.eligibleForClick && isOverPressed)
        Send<ClickHandler>(pointer.pressed.Get(), pointer);
    else if (pointer.dragging)
        Bubble<DropHandler>(target, pointer);
    if (pointer.dragging && pointer.dragged) Send<EndDragHandler>(pointer.dragged.Get(), pointer);

    pointer.eligibleForClick = pointer.dragging = false;
    // `pressed` stays set, because CountPress() compares it with the next pressed object.
    pointer.rawPressed = nullptr;
    pointer.dragged = nullptr;
    m_releasing = nullptr;
}

/// Begins or continues a drag if the pointer has moved.
void StandardInputModule::ProcessDrag(PointerData& pointer) {
    // ProcessPress() has set `dragged` to the object that a drag would move. `dragging` becomes true below,
    // when the drag really begins.
    const bool hasMoved = pointer.delta.x != 0 || pointer.delta.y != 0;
    if (!pointer.dragged || !hasMoved) return;

    const float threshold = m_system->dragThreshold;
    const bool isBeyondThreshold =
        (pointer.position - pointer.pressPosition).SquaredLength() >= threshold * threshold;
    const bool canBegin = isBeyondThreshold || !pointer.useDragThreshold;
    if (!pointer.dragging && canBegin) {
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
    constexpr int LeftButton = 0, RightButton = 1, MiddleButton = 2;
    const InputSource& input = InputSource::Current();
    PointerData& pointer = FindOrAddPointer(PointerData::Mouse);
    // If the left button is still pressed for `pointer`, it was released and pressed again since the last
    // frame. Where it was released isn't known, so do that before the pointer moves.
    if (input.ButtonWentDown(LeftButton)) ProcessRelease(pointer);

    MovePointer(pointer, input.MousePosition());
    const bool hasMoved = pointer.delta.x != 0 || pointer.delta.y != 0;
    if (input.ButtonWentDown(LeftButton))
        ProcessPress(pointer);
    else if (hasMoved)
        Bubble<MoveHandler>(pointer.currentHit.object.Get(), pointer);

    // The last movement before the release still belongs to the drag.
    if (input.ButtonHeld(LeftButton) || input.ButtonWentUp(LeftButton)) ProcessDrag(pointer);
    if (!input.ButtonHeld(LeftButton)) ProcessRelease(pointer);

    pointer.scroll = input.Scroll();
    const bool hasScrolled = pointer.scroll.x != 0 || pointer.scroll.y != 0;
    if (hasScrolled) Bubble<ScrollHandler>(pointer.currentHit.object.Get(), pointer);

    for (const int button : {RightButton, MiddleButton}) ProcessButton(button, pointer);
}

/// Handles the right or middle mouse button. `leftPointer` is the pointer of the left button; its position is
/// used for the other buttons, too.
void StandardInputModule::ProcessButton(int button, const PointerData& leftPointer) {
    const InputSource& input = InputSource::Current();
    PointerData& pointer = FindOrAddPointer(PointerData::Mouse, button);
    // If the button is still pressed for `pointer`, it was released and pressed again since the last frame.
    if (input.ButtonWentDown(button)) ProcessRelease(pointer);

    pointer.used = false;
    pointer.position = leftPointer.position;
    pointer.delta = leftPointer.delta;
    pointer.currentHit = leftPointer.currentHit;

    if (input.ButtonWentDown(button)) ProcessPress(pointer);
    if (!input.ButtonHeld(button)) ProcessRelease(pointer);
}

void StandardInputModule::ProcessTouches() {
    for (const TouchPoint& touch : InputSource::Current().Touches()) {
        const bool hasBegun = touch.phase == TouchPhase::Began;
        const bool isCancelled = touch.phase == TouchPhase::Cancelled;
        const bool isLifted = touch.phase == TouchPhase::Ended || isCancelled;

        PointerData& pointer = FindOrAddPointer(touch.finger);
        // If the finger is still pressed for `pointer`, it was lifted and put down again since the last
        // frame.
        if (hasBegun) ProcessRelease(pointer);

        MovePointer(pointer, touch.position);
        if (hasBegun)
            ProcessPress(pointer);
        else
            ProcessDrag(pointer);

        if (isLifted) {
            if (isCancelled) pointer.eligibleForClick = false;
            ProcessRelease(pointer);
            // A lifted finger is over nothing, and needs no pointer any more.
            SetHovered(pointer, nullptr);
            std::erase_if(m_pointers, [&](const PointerData& other) { return other.id == touch.finger; });
        }
    }
}

/// Notifies the selected object, which then reads the keys itself. The Return key doesn't press a selected
/// button: it's only selected because it was clicked last, and might be the one that turns the microphone on.
void StandardInputModule::ProcessKeys() {
    EventData data;
    if (SceneObject* selected = m_system->Selected()) Send<UpdateSelectedHandler>(selected, data);
}

}  // namespace engine::ui
