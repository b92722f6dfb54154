#pragma once

#include <array>
#include <optional>

#include "engine/input/Input.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/events/PointerData.h"

namespace engine {

class Camera;

/// Stands in for a headset on a machine without one, so that anybody can try it in a window.
///
/// The mouse aims the right hand, its left button is the trigger, the right one turns the head and the wheel
/// moves the hand along its ray. W, A, S and D press the right touchpad's four areas, unless somebody types.
/// The robot moves the rest.
///
/// On a phone only the right button counts: it turns the device, as its gyroscope tells.
class ScriptedHeadset {
public:
    /// None unless it was started.
    static ScriptedHeadset* Current();
    /// From now on the application's input comes from here.
    static void Start(Application& application);

    /// Degrees to the right and down.
    void TurnHead(Vector2 degrees);
    /// Metres to the right, up and ahead, as the head or the hand sees it; for a hand, away from its usual
    /// place.
    void Move(TrackedNode node, Vector3 way);
    /// Has a hand point at a place in the world; the right one until the mouse moves.
    void Aim(TrackedNode hand, Vector3 place);
    /// Both controllers are switched off, or on again.
    void SetHands(bool there) { m_hands = there; }

private:
    static size_t Slot(TrackedNode hand) { return hand == TrackedNode::RightHand ? 1 : 0; }
    void Step(Input& input);
    void ReadMouse(Input& input);
    void TurnPhone(Input& input) const;
    void ReadTouchpad(Input& input);
    void PlaceHand(TrackedNode hand, Input& input, const Transform& space) const;
    Vector3 PlaceUnder(Vector2 pixel, const Camera& eye);

    Vector3 m_head{0, 1.6f, 0};
    /// Down, and to the right.
    Vector2 m_look;
    std::array<Vector3, 2> m_moved;
    std::array<std::optional<Vector3>, 2> m_aims;
    std::vector<ui::RaycastResult> m_results;
    Vector2 m_mouse{-1, -1};
    /// On the touchpad: where the finger is, and where it slides to. Nowhere while it's lifted.
    Vector2 m_finger, m_goal;
    /// The right hand points at what the mouse is on, wherever the user turns or goes.
    bool m_followsMouse = false;
    bool m_hands = true;
};

}  // namespace engine
