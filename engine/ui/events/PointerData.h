#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"

namespace engine {
class Camera;
}

namespace engine::ui {

class RayCaster;

/// The kinds of events by number, for those who pass them on as one.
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
    /// The one that the pointer looked through; none for an overlay.
    Ref<Camera> camera;
    /// From the near plane of the caster's camera; 0 on an overlay.
    float distance = 0;
    /// Place in the list of all results, and of the graphic within its canvas.
    int index = 0, depth = 0;
    int sortingLayer = 0, sortingOrder = 0;
    Vector3 worldPosition, worldNormal;
    Vector2 screenPosition;
};

/// What travels with every event.
struct EventData {
    /// Set by a receiver that wants nobody else to act on it.
    bool used = false;
};

/// One pointer: the mouse, a finger or a laser. Kept from frame to frame by whoever moves it.
struct PointerData : EventData {
    static constexpr int Mouse = -1;

    /// A finger's number, or Mouse.
    int id = Mouse;
    /// 0 is the primary one.
    int button = 0;
    /// In pixels from the lower left; delta is the way since the last frame.
    Vector2 position, delta, pressPosition, scroll;

    Ref<SceneObject> entered, pressed, rawPressed, dragged;
    RaycastResult current, press;
    /// Every object that got Enter and no Exit yet, innermost first.
    std::vector<Ref<SceneObject>> hovered;

    bool eligibleForClick = false;
    bool useDragThreshold = true;
    bool dragging = false;
    /// Unscaled time of the last press, and how many came in quick succession.
    double clickTime = 0;
    int clickCount = 0;

    /// The camera that the press went through; none on an overlay.
    Camera* PressCamera() const;
};

}  // namespace engine::ui
