#pragma once

#include <array>
#include <optional>

#include "engine/input/Input.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/events/PointerData.h"

namespace engine {

class Camera;

/// Simulates a headset with mouse and keyboard, so that the headset profile can be used in a window.
///
/// The mouse aims the right hand, and its left button is the hand's trigger. Dragging with the right button
/// turns the head, and the wheel moves the hand along its ray. The keys W, A, S and D press the right
/// touchpad at its four sides, unless the user is typing. Everything else, such as moving the head, needs a
/// script for ui::Robot.
///
/// With the phone profile, only dragging with the right button has an effect: it turns the phone, and the
/// simulated gyroscope reports the new attitude.
class SimulatedHeadset {
public:
    /// Returns the running simulation; null if Start() hasn't been called.
    static SimulatedHeadset* Current();
    /// Starts the simulation: from now on, it updates Input in every frame.
    static void Start(Application& application);

    /// Turns the head by `degrees`: x to the right, y down.
    void TurnHead(Vector2 degrees);
    /// Moves the head or a hand by `way`, in metres: x to the right, y up, z ahead. The head's z is the
    /// direction in which it faces, a hand's z the direction in which it points. When the head moves, the
    /// hands move with it.
    void Move(TrackedNode node, Vector3 way);
    /// Points a hand at a position in the world. The right hand follows the mouse again when the mouse moves.
    void Aim(TrackedNode hand, Vector3 position);
    /// Switches both controllers on or off.
    void EnableControllers(bool enabled) { m_hasControllers = enabled; }

private:
    /// Returns the hand's index in the arrays below.
    static size_t Slot(TrackedNode hand) { return hand == TrackedNode::RightHand ? 1 : 0; }
    void Update(Input& input);
    void ReadMouse(Input& input);
    void UpdateGyroscope(Input& input) const;
    void SimulateTouchpad(Input& input);
    void PlaceHand(TrackedNode hand, Input& input, const Transform& rig) const;
    Vector3 PointUnder(Vector2 pixel, const Camera& eye);

    Vector3 m_head{0, 1.6f, 0};
    /// Rotation of the head in degrees: x down, y to the right.
    Vector2 m_look;
    /// How far each hand is from its usual position, in metres; see Move().
    std::array<Vector3, 2> m_moved;
    /// The position in the world at which each hand points. Without one, it points ahead.
    std::array<std::optional<Vector3>, 2> m_aims;
    /// What PointUnder() has found. It's a member so that its memory is used again in the next frame.
    std::vector<ui::RaycastResult> m_results;
    /// Position of the mouse in the last frame.
    Vector2 m_lastMousePosition{-1, -1};
    /// `m_fingerPosition`: position of the simulated finger on the touchpad, from -1 to 1 on each axis.
    /// `m_fingerGoal`: the position to which it slides. Both are 0 while the finger is lifted.
    Vector2 m_fingerPosition, m_fingerGoal;
    /// Whether the right hand keeps pointing at what is under the mouse when the user turns or moves.
    bool m_followsMouse = false;
    /// Whether the controllers are switched on.
    bool m_hasControllers = true;
};

}  // namespace engine
