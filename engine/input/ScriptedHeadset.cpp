#include "engine/input/ScriptedHeadset.h"

#include <algorithm>

#include "engine/device/Platform.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/scene/Application.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/events/RayCaster.h"

namespace engine {

namespace {

/// Of the hands, from the head: to the side, down and ahead.
constexpr Vector3 Rest{0.2f, -0.4f, 0.35f};
/// Degrees for a pixel of the mouse, metres for a step of the wheel.
constexpr float Turn = 0.2f, Reach = 0.05f;
/// Degrees up and down.
constexpr float Steepest = 80;

std::unique_ptr<ScriptedHeadset>& Device() {
    static std::unique_ptr<ScriptedHeadset> device;
    return device;
}

}  // namespace

ScriptedHeadset* ScriptedHeadset::Current() { return Device().get(); }

void ScriptedHeadset::Start(Application& application) {
    Device() = std::make_unique<ScriptedHeadset>();
    application.AddStep(FrameMoment::Devices, [] { Device()->Step(Input::Get()); });
}

void ScriptedHeadset::TurnHead(Vector2 degrees) {
    m_look = {std::clamp(m_look.x + degrees.y, -Steepest, Steepest), FoldDegrees(m_look.y + degrees.x)};
}

void ScriptedHeadset::Move(TrackedNode node, Vector3 way) {
    if (node == TrackedNode::Head)
        m_head += Quaternion::Euler({0, m_look.y, 0}) * way;
    else
        m_moved[Slot(node)] += way;
}

void ScriptedHeadset::Aim(TrackedNode hand, Vector3 place) {
    m_aims[Slot(hand)] = place;
    if (hand == TrackedNode::RightHand) m_followsMouse = false;
}

/// The device's own axes: it lies on its back when it has no attitude.
void ScriptedHeadset::TurnPhone(Input& input) const {
    const Quaternion upright = Quaternion::Euler({90, 0, 0}) * Quaternion::Euler({0, 180, 0});
    const Quaternion turned = upright.Inverse() * Quaternion::Euler({m_look.x, m_look.y, 0});
    input.gyroscope.present = true;
    input.gyroscope.attitude = {-turned.x, -turned.y, turned.z, turned.w};
}

void ScriptedHeadset::Step(Input& input) {
    ReadMouse(input);
    if (GetBuildProfile() != BuildProfile::Headset) return TurnPhone(input);
    ReadTouchpad(input);
    const Quaternion look = Quaternion::Euler({m_look.x, m_look.y, 0});
    input.SetTracked(TrackedNode::Head, TrackedPose{m_head, look});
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
            input.SetTracked(hand, std::nullopt);
    }
}

// ---- The mouse

void ScriptedHeadset::ReadMouse(Input& input) {
    const Vector2 mouse = input.MousePosition();
    const Vector2 way = mouse - std::exchange(m_mouse, mouse);
    // The way to the place of a press turns nothing; that to the place of its release does.
    const bool drags = input.ButtonHeld(1) || input.ButtonWentUp(1);
    if (drags && !input.ButtonWentDown(1)) TurnHead({way.x * Turn, -way.y * Turn});
    if (GetBuildProfile() != BuildProfile::Headset) return;
    if (input.ButtonWentDown(0)) input.SetNamed("SelectRight", true);
    if (input.ButtonWentUp(0)) input.SetNamed("SelectRight", false);
    float& ahead = m_moved[Slot(TrackedNode::RightHand)].z;
    ahead = std::clamp(ahead + input.Scroll().y * Reach, -0.2f, 0.5f);

    const Camera* eye = Camera::Main();
    if (!eye || mouse.x < 0 || mouse.y < 0) return;
    m_followsMouse |= !(way == Vector2());
    if (m_followsMouse) m_aims[Slot(TrackedNode::RightHand)] = PlaceUnder(mouse, *eye);
}

Vector3 ScriptedHeadset::PlaceUnder(Vector2 pixel, const Camera& eye) {
    /// Metres: beyond, the hand and the eye look the same way.
    constexpr float Far = 20;
    const Ray ray = eye.ScreenPointToRay(pixel);
    float nearest = Far;
    RayHit hit;
    if (physics::Raycast(ray, hit, Far)) nearest = hit.distance;
    ui::PointerData pointer;
    pointer.position = pixel;
    if (const auto system = ui::EventSystem::Current()) system->CastAll(pointer, m_results);
    for (const ui::RaycastResult& result : m_results) {
        if (!result.camera) continue;
        const float away = Distance(result.worldPosition, ray.origin);
        nearest = std::min(nearest, away);
        // Those in front come first, and nothing hides them.
        if (result.caster->Priority() == 0) continue;
        nearest = away;
        break;
    }
    return ray.origin + ray.direction * nearest;
}

// ---- The touchpad

void ScriptedHeadset::ReadTouchpad(Input& input) {
    using ui::KeyCode;
    const auto system = ui::EventSystem::Current();
    SceneObject* typing = system ? system->Selected() : nullptr;
    const bool free = !typing || !ui::Handles<ui::UpdateSelectedHandler>(*typing);
    const auto held = [&](char key) { return free && input.KeyHeld(KeyCode(key)) ? 1.0f : 0.0f; };
    const Vector2 wanted{held('d') - held('a'), held('w') - held('s')};
    const bool touched = !(m_goal == Vector2());
    // Untouched, it leaves the axes to a game pad.
    if (!touched && wanted == Vector2()) return;
    // A key may be up again before the next frame, and another one down: the finger lifts in between, but
    // only after it has reached the edge.
    if (!touched || wanted.x * m_goal.x + wanted.y * m_goal.y > 0)
        m_goal = wanted;
    else if (m_finger == m_goal)
        m_goal = {};
    const bool touches = !(m_goal == Vector2());
    // The finger comes down near the middle and slides out, so that a short press is also a stroke.
    constexpr float First = 0.3f, Speed = 8;
    const float slid = m_finger.Length() / std::max(m_goal.Length(), 1.0f),
                more = Speed * Application::Get().clock.UnscaledFrameTime();
    m_finger = m_goal * (touched ? std::min(slid + more, 1.0f) : First);
    input.SetAxis("TouchpadXRight", m_finger.x);
    input.SetAxis("TouchpadYRight", m_finger.y);
    if (touched == touches) return;
    for (const char* button : {"TouchpadTouchedRight", "TouchpadPressedRight"})
        input.SetNamed(button, touches);
}

// ---- Hands

void ScriptedHeadset::PlaceHand(TrackedNode hand, Input& input, const Transform& space) const {
    const Quaternion body = Quaternion::Euler({0, m_look.y, 0});
    const Vector3& moved = m_moved[Slot(hand)];
    const float side = hand == TrackedNode::LeftHand ? -1.0f : 1.0f;
    const Vector3 place =
        m_head + body * (Vector3{Rest.x * side, Rest.y, Rest.z} + Vector3{moved.x, moved.y, 0});
    const auto& aim = m_aims[Slot(hand)];
    const Vector3 forward =
        aim ? (space.PointToLocal(*aim) - place).Normalised() : body * Vector3{0, -0.2f, 1}.Normalised();
    input.SetTracked(hand, TrackedPose{place + forward * moved.z, Quaternion::LookRotation(forward)});
}

}  // namespace engine
