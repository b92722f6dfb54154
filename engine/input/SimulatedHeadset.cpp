#include "engine/input/SimulatedHeadset.h"

#include <algorithm>

#include "engine/device/Platform.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/RayCaster.h"

namespace engine {

namespace {

/// Usual position of the right hand relative to the head, in metres: x to the right, y up, z ahead. For the
/// left hand, x is negative.
constexpr Vector3 UsualHandPosition{0.2f, -0.4f, 0.35f};
/// How far the mouse turns the head, and how far each step of the wheel moves the hand.
constexpr float DegreesPerPixel = 0.2f, MetresPerWheelStep = 0.05f;
/// How far the head can look up and down, in degrees.
constexpr float SteepestLook = 80;

std::unique_ptr<SimulatedHeadset>& Instance() {
    static std::unique_ptr<SimulatedHeadset> device;
    return device;
}

}  // namespace

SimulatedHeadset* SimulatedHeadset::Current() { return Instance().get(); }

void SimulatedHeadset::Start(Application& application) {
    Instance() = std::make_unique<SimulatedHeadset>();
    application.AddStep(FrameMoment::Devices, [] { Instance()->Update(Input::Get()); });
}

void SimulatedHeadset::TurnHead(Vector2 degrees) {
    // `m_look` holds the angles around the x and y axes, so the two are swapped.
    m_look = {std::clamp(m_look.x + degrees.y, -SteepestLook, SteepestLook),
              WrapDegrees(m_look.y + degrees.x)};
}

void SimulatedHeadset::Move(TrackedNode node, Vector3 way) {
    if (node == TrackedNode::Head)
        m_head += Quaternion::Euler({0, m_look.y, 0}) * way;
    else
        m_moved[Slot(node)] += way;
}

void SimulatedHeadset::Aim(TrackedNode hand, Vector3 position) {
    m_aims[Slot(hand)] = position;
    if (hand == TrackedNode::RightHand) m_followsMouse = false;
}

/// Reports the head's rotation as the attitude of the phone's gyroscope: the rotation relative to a phone
/// that lies on its back, in the gyroscope's own axes.
void SimulatedHeadset::UpdateGyroscope(Input& input) const {
    const Quaternion reference = Quaternion::Euler({90, 0, 0}) * Quaternion::Euler({0, 180, 0});
    const Quaternion turned = reference.Inverse() * Quaternion::Euler({m_look.x, m_look.y, 0});
    input.gyroscope.present = true;
    // The gyroscope's z axis points in the opposite direction.
    input.gyroscope.attitude = {-turned.x, -turned.y, turned.z, turned.w};
}

/// Runs in every frame: passes the simulated devices to `input`.
void SimulatedHeadset::Update(Input& input) {
    ReadMouse(input);
    // The other profiles have no headset to simulate, only the gyroscope of a phone.
    if (GetBuildProfile() != BuildProfile::Headset) {
        UpdateGyroscope(input);
        return;
    }

    SimulateTouchpad(input);
    const Quaternion headRotation = Quaternion::Euler({m_look.x, m_look.y, 0});
    input.SetPose(TrackedNode::Head, TrackedPose{m_head, headRotation});

    const bool areConnected = !input.Controllers().empty();
    if (m_hasControllers && !areConnected) input.SetControllers({"Scripted Left", "Scripted Right"});
    if (!m_hasControllers && areConnected) input.SetControllers({});

    // Poses are relative to the player's rig, which is the parent of the main camera.
    const Camera* eye = Camera::Main();
    const Transform* rig = eye ? eye->Transform().Parent() : nullptr;
    for (const TrackedNode hand : {TrackedNode::LeftHand, TrackedNode::RightHand}) {
        if (m_hasControllers && rig)
            PlaceHand(hand, input, *rig);
        else
            input.SetPose(hand, std::nullopt);
    }
}

// ---- The mouse

/// Turns the head, and moves the right hand and its trigger, as the mouse tells.
void SimulatedHeadset::ReadMouse(Input& input) {
    const Vector2 mouse = input.MousePosition();
    const Vector2 movement = mouse - m_lastMousePosition;
    m_lastMousePosition = mouse;

    // Within a frame, the mouse moves before its buttons change. So the movement in the frame of the press
    // isn't part of the drag yet, and the movement in the frame of the release still is.
    constexpr int LeftButton = 0, RightButton = 1;
    const bool isDragging = (input.ButtonHeld(RightButton) || input.ButtonWentUp(RightButton)) &&
                            !input.ButtonWentDown(RightButton);
    if (isDragging) TurnHead({movement.x * DegreesPerPixel, -movement.y * DegreesPerPixel});

    // The rest is for the hands, which only a headset has.
    if (GetBuildProfile() != BuildProfile::Headset) return;

    // The left button is the trigger of the right hand.
    if (input.ButtonWentDown(LeftButton)) input.SetNamedButton("SelectRight", true);
    if (input.ButtonWentUp(LeftButton)) input.SetNamedButton("SelectRight", false);

    // The wheel moves the right hand along its ray.
    constexpr float Nearest = -0.2f, Farthest = 0.5f;
    float& ahead = m_moved[Slot(TrackedNode::RightHand)].z;
    ahead = std::clamp(ahead + input.Scroll().y * MetresPerWheelStep, Nearest, Farthest);

    // A negative position means that there is no mouse.
    const Camera* eye = Camera::Main();
    if (!eye || mouse.x < 0 || mouse.y < 0) return;
    // A script may have called Aim(). The hand then points there until the mouse moves.
    const bool hasMoved = !(movement == Vector2());
    if (hasMoved) m_followsMouse = true;
    if (m_followsMouse) m_aims[Slot(TrackedNode::RightHand)] = PointUnder(mouse, *eye);
}

/// Returns the position in the world that is under a pixel of the screen.
Vector3 SimulatedHeadset::PointUnder(Vector2 pixel, const Camera& eye) {
    // Distance in metres at which the hand aims if nothing nearer is under the mouse. At this distance, the
    // hand and the eye look in nearly the same direction.
    constexpr float Far = 20;
    const Ray ray = eye.ScreenPointToRay(pixel);
    float nearest = Far;

    // Objects in the world
    RayHit hit;
    if (physics::Raycast(ray, hit, Far)) nearest = hit.distance;

    // Canvases
    ui::PointerData pointer;
    pointer.position = pixel;
    if (const auto system = ui::EventSystem::Current()) system->RaycastAll(pointer, m_results);
    for (const ui::RaycastResult& result : m_results) {
        const bool isOverlay = !result.camera;  // not in the world, so the hand can't point at it
        if (isOverlay) continue;
        const float distance = Distance(result.worldPosition, ray.origin);
        nearest = std::min(nearest, distance);
        // A priority above 0 means that the canvas is drawn in front of the world. Nothing in the world can
        // cover it, so aim at it even if something else is nearer.
        const bool isInFrontOfWorld = result.caster->Priority() != 0;
        if (isInFrontOfWorld) {
            nearest = distance;
            break;
        }
    }
    return ray.origin + ray.direction * nearest;
}

// ---- The touchpad

/// Simulates swipes on the right touchpad with the keys W, A, S and D.
void SimulatedHeadset::SimulateTouchpad(Input& input) {
    using ui::KeyCode;
    const bool isTyping = ui::EventSystem::IsTyping();
    const auto held = [&](char key) { return !isTyping && input.KeyHeld(KeyCode(key)) ? 1.0f : 0.0f; };
    const Vector2 keyDirection{held('d') - held('a'), held('w') - held('s')};

    // Without a key, don't set the axes of the touchpad: a game pad may be using them. `m_fingerGoal` is 0
    // while the simulated finger is lifted.
    const bool wasTouched = !(m_fingerGoal == Vector2());
    if (!wasTouched && keyDirection == Vector2()) return;

    // When the keys are released or change direction, lift the simulated finger, but only after it has
    // reached the edge of the touchpad. So even a key press of a single frame is a whole swipe.
    const bool keepsDirection = keyDirection.x * m_fingerGoal.x + keyDirection.y * m_fingerGoal.y > 0;
    const bool hasReachedEdge = m_fingerPosition == m_fingerGoal;
    if (!wasTouched || keepsDirection)
        m_fingerGoal = keyDirection;
    else if (hasReachedEdge)
        m_fingerGoal = {};
    const bool isTouched = !(m_fingerGoal == Vector2());

    // The simulated finger lands at `FirstShare` of the way from the middle to the edge of the touchpad, and
    // slides on to the edge, so that each key press is a swipe.
    constexpr float FirstShare = 0.3f, SharePerSecond = 8;
    float share = FirstShare;
    if (wasTouched) {
        const float edgeDistance = std::max(m_fingerGoal.Length(), 1.0f);  // not 0, even without a goal
        const float lastShare = m_fingerPosition.Length() / edgeDistance;
        share = std::min(lastShare + SharePerSecond * Application::Get().clock.UnscaledFrameTime(), 1.0f);
    }
    m_fingerPosition = m_fingerGoal * share;
    input.SetAxis("TouchpadXRight", m_fingerPosition.x);
    input.SetAxis("TouchpadYRight", m_fingerPosition.y);

    if (isTouched == wasTouched) return;
    input.SetNamedButton("TouchpadTouchedRight", isTouched);
    input.SetNamedButton("TouchpadPressedRight", isTouched);
}

// ---- Hands

/// Reports the pose of a hand, relative to `rig`.
void SimulatedHeadset::PlaceHand(TrackedNode hand, Input& input, const Transform& rig) const {
    // The hands turn with the head, but don't move when it looks up or down.
    const Quaternion bodyRotation = Quaternion::Euler({0, m_look.y, 0});
    // `moved`: x to the right and y up, but z is the distance along the direction in which the hand points.
    const Vector3& moved = m_moved[Slot(hand)];
    const float side = hand == TrackedNode::LeftHand ? -1.0f : 1.0f;
    const Vector3 usualPosition{UsualHandPosition.x * side, UsualHandPosition.y, UsualHandPosition.z};
    const Vector3 position = m_head + bodyRotation * (usualPosition + Vector3{moved.x, moved.y, 0});

    // Without a position to point at, the hand points ahead and slightly down.
    const std::optional<Vector3>& aim = m_aims[Slot(hand)];
    const Vector3 forward = aim ? (rig.PointToLocal(*aim) - position).Normalised()
                                : bodyRotation * Vector3{0, -0.2f, 1}.Normalised();

    input.SetPose(hand, TrackedPose{position + forward * moved.z, Quaternion::LookRotation(forward)});
}

}  // namespace engine
