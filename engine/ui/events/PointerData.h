#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"

namespace engine {
class Camera;
}

namespace engine::ui {

class RayCaster;

/// The kinds of UI events, for code that passes all events to the same callback.
enum class EventKind {
    Enter = 0,
    Exit = 1,
    Down = 2,
    Up = 3,
    Click = 4,
    Drag = 5,
    Drop = 6,
    Scroll = 7,
    UpdateSelected = 8,
    Select = 9,
    Deselect = 10,
    Move = 11,
    PotentialDrag = 12,
    BeginDrag = 13,
    EndDrag = 14,
    Submit = 15,
};

/// What a ray caster found under a pointer.
struct RaycastResult {
    Ref<SceneObject> object;
    Ref<RayCaster> caster;
    /// The camera through which the pointer hit the object; null for an overlay.
    Ref<Camera> camera;
    /// Distance of the hit from the near plane of `camera`; 0 for an overlay.
    float distance = 0;
    /// `index`: position in the list of all results, which is sorted from front to back. `depth`: position of
    /// the widget in its canvas's drawing order.
    int index = 0, depth = 0;
    int sortingLayer = 0, sortingOrder = 0;
    Vector3 worldPosition, worldNormal;
    Vector2 screenPosition;
};

/// Base class for the data of all UI events.
struct EventData {
    /// A handler sets this to true if no other code should act on the event.
    bool used = false;
};

/// The state of one pointer: the mouse, a finger or a laser. The input module keeps it from frame to frame.
struct PointerData : EventData {
    static constexpr int Mouse = -1;

    /// The number of the finger, or `Mouse`.
    int id = Mouse;
    /// The mouse button that this pointer stands for; 0 is the primary one.
    int button = 0;
    /// Positions are in pixels from the lower left. `delta` is the movement since the last frame, `scroll`
    /// the number of steps that the wheel was turned.
    Vector2 position, delta, pressPosition, scroll;

    /// `entered`: the object under the pointer. `rawPressed`: the object that was under it at the press.
    /// `pressed`: the object that reacts to the press, which is `rawPressed` or one of its parents.
    /// `dragged`: the object that a drag moves. It's known from the press on, even if no drag begins.
    Ref<SceneObject> entered, pressed, rawPressed, dragged;
    /// What is under the pointer now, and what was under it at the press.
    RaycastResult currentHit, pressHit;
    /// All objects that have received Enter but not yet Exit, innermost first.
    std::vector<Ref<SceneObject>> hovered;

    bool eligibleForClick = false;
    bool useDragThreshold = true;
    /// Whether the pointer has moved far enough since the press to begin a drag.
    bool dragging = false;
    /// `clickTime`: time of the last press, in seconds of unscaled time. `clickCount`: number of presses in
    /// quick succession, including the last one.
    double clickTime = 0;
    int clickCount = 0;

    /// Returns the camera through which the pressed object was hit; null for an overlay.
    Camera* PressCamera() const;
};

}  // namespace engine::ui
