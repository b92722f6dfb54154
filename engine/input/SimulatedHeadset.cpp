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
constexpr Vector3 Rest{0.2f, -0.4f, 0.35f};
/// `Turn`: degrees that the head turns when the mouse moves by one pixel. `Reach`: metres that the hand moves
/// for each step of the wheel.
constexpr float Turn = 0.2f, Reach = 0.05f;
/// How far the head can look up and down, in degrees.
constexpr float Steepest = 80;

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
    m_look = {std::clamp(m_look.x + degrees.y, -Steepest, Steepest), WrapDegrees(m_look.y + degrees.x)};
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
    const Quaternion upright = Quaternion::Euler({90, 0, 0}) * Quaternion::Euler({0, 180, 0});
    const Quaternion turned = upright.Inverse() * Quaternion::Euler({m_look.x, m_look.y, 0});
    input.gyroscope.present = true;
    input.gyroscope.attitude = {-turned.x, -turned.y, turned.z, turned.w};
}

void SimulatedHeadset::Update(Input& input) {
    ReadMouse(input);
    if (GetBuildProfile() != BuildProfile::Headset) return UpdateGyroscope(input);
    SimulateTouchpad(input);
    const Quaternion look = Quaternion::Euler({m_look.x, m_look.y, 0});
    input.SetPose(TrackedNode::Head, TrackedPose{m_head, look});
    if (m_hands != !input.Controllers().empty()) {
        using Names = std::vector<std::string>;
        input.SetControllers(m_hands ? Names{"Scripted Left", "Scripted Right"} : Names{});
    }
    const Camera* eye = Camera::Main();
    const Transform* space = eye ? eye->Transform().Parent() : nullptr;
    for (const TrackedNode hand : {TrackedNode::LeftHand, TrackedNode::RightHand}) {
        if (m_hands && space)
            PlaceHand(hand, input, *space);
        else
            input.SetPose(hand, std::nullopt);
    }
}

// ---- The mouse

void SimulatedHeadset::ReadMouse(Input& input) {
    const Vector2 mouse = input.MousePosition();
    const Vector2 way = mouse - std::exchange(m_mouse, mouse);
    // In each frame, the mouse moves first, then its buttons change. So the movement in the frame of the
    // press comes before the drag, but the movement in the frame of the release still belongs to it.
    const bool drags = input.ButtonHeld(1) || input.ButtonWentUp(1);
    if (drags && !input.ButtonWentDown(1)) TurnHead({way.x * Turn, -way.y * Turn});
    if (GetBuildProfile() != BuildProfile::Headset) return;
    if (input.ButtonWentDown(0)) input.SetNamedButton("SelectRight", true);
    if (input.ButtonWentUp(0)) input.SetNamedButton("SelectRight", false);
    float& ahead = m_moved[Slot(TrackedNode::RightHand)].z;
    ahead = std::clamp(ahead + input.Scroll().y * Reach, -0.2f, 0.5f);

    const Camera* eye = Camera::Main();
    if (!eye || mouse.x < 0 || mouse.y < 0) return;
    m_followsMouse |= !(way == Vector2());
    if (m_followsMouse) m_aims[Slot(TrackedNode::RightHand)] = PointUnder(mouse, *eye);
}

Vector3 SimulatedHeadset::PointUnder(Vector2 pixel, const Camera& eye) {
    // Distance in metres at which the hand aims if nothing nearer is under the mouse. At this distance, the
    // hand and the eye look in nearly the same direction.
    constexpr float Far = 20;
    const Ray ray = eye.ScreenPointToRay(pixel);
    float nearest = Far;
    RayHit hit;
    if (physics::Raycast(ray, hit, Far)) nearest = hit.distance;
    ui::PointerData pointer;
    pointer.position = pixel;
    if (const auto system = ui::EventSystem::Current()) system->RaycastAll(pointer, m_results);
    for (const ui::RaycastResult& result : m_results) {
        if (!result.camera) continue;
        const float away = Distance(result.worldPosition, ray.origin);
        nearest = std::min(nearest, away);
        // A priority above 0 means that the canvas is drawn in front of the world. Nothing in the world can
        // cover it, so aim at it even if something else is nearer.
        if (result.caster->Priority() == 0) continue;
        nearest = away;
        break;
    }
    return ray.origin + ray.direction * nearest;
}

// ---- The touchpad

void SimulatedHeadset::SimulateTouchpad(Input& input) {
    using ui::KeyCode;
    const auto system = ui::EventSystem::Current();
    SceneObject* typing = system ? system->Selected() : nullptr;
    const bool free = !typing || !ui::Handles<ui::UpdateSelectedHandler>(*typing);
    const auto held = [&](char key) { return free && input.KeyHeld(KeyCode(key)) ? 1.0f : 0.0f; };
    const Vector2 wanted{held('d') - held('a'), held('w') - held('s')};
    const bool touched = !(m_goal == Vector2());
    // Don't set the axes of the touchpad while no key presses it: a game pad may be using them.
    if (!touched && wanted == Vector2()) return;
    // When the keys are released or change direction, lift the simulated finger, but only after it has
    // reached the edge of the touchpad. So even a key press of a single frame is a whole swipe.
    if (!touched || wanted.x * m_goal.x + wanted.y * m_goal.y > 0)
        m_goal = wanted;
    else if (m_finger == m_goal)
        m_goal = {};
    const bool touches = !(m_goal == Vector2());
    // The simulated finger lands at `First` and slides to the edge of the touchpad with `Speed` per second,
    // so that each key press is a swipe. Both are shares of the way from the middle to the edge.
    constexpr float First = 0.3f, Speed = 8;
    const float slid = m_finger.Length() / std::max(m_goal.Length(), 1.0f),
                more = Speed * Application::Get().clock.UnscaledFrameTime();
    m_finger = m_goal * (touched ? std::min(slid + more, 1.0f) : First);
    input.SetAxis("TouchpadXRight", m_finger.x);
    input.SetAxis("TouchpadYRight", m_finger.y);
    if (touched == touches) return;
    for (const char* button : {"TouchpadTouchedRight", "TouchpadPressedRight"})
        input.SetNamedButton(button, touches);
}

// ---- Hands

void SimulatedHeadset::PlaceHand(TrackedNode hand, Input& input, const Transform& space) const {
    const Quaternion body = Quaternion::Euler({0, m_look.y, 0});
    const Vector3& moved = m_moved[Slot(hand)];
    const float side = hand == TrackedNode::LeftHand ? -1.0f : 1.0f;
    const Vector3 position =
        m_head + body * (Vector3{Rest.x * side, Rest.y, Rest.z} + Vector3{moved.x, moved.y, 0});
    const auto& aim = m_aims[Slot(hand)];
    const Vector3 forward =
        aim ? (space.PointToLocal(*aim) - position).Normalised() : body * Vector3{0, -0.2f, 1}.Normalised();
    input.SetPose(hand, TrackedPose{position + forward * moved.z, Quaternion::LookRotation(forward)});
}

}  // namespace engine
