#include "outside/market/scripts/Mascot.h"

#include <cmath>

#include "client/facade/AssistantMessages.h"
#include "client/facade/GlobalData.h"
#include "engine/scene/Application.h"

namespace Market {

using engine::Vector3;
using Telvo::VR::Vask::AssistantMessages;
using Telvo::VR::Vask::GlobalData;
using Telvo::VR::Vask::NetworkAvatar;

namespace {

/// Distances in metres. Visitors are greeted when they come closer than `Near`, and forgotten when they are
/// farther away than `Away`.
constexpr float Near = 4.5f, Away = 8;

float HorizontalDistance(const engine::Component& a, const engine::Component& b) {
    const Vector3 offset = a.Transform().Position() - b.Transform().Position();
    return std::hypot(offset.x, offset.z);
}

}  // namespace

/// Moves like a critically damped spring, which doesn't swing past its goal. `pace`: how fast it moves.
void Mascot::SmoothedValue::MoveTowards(Vector3 goal, float pace, float seconds) {
    speed = speed + ((goal - value) * (pace * pace) - speed * (2 * pace)) * seconds;
    value = value + speed * seconds;
}

void Mascot::OnStarted() {
    m_robot = Owner().GetComponentBelow<nollo_jiqiren_controller>(/*withInactive=*/true);
    // The robot belongs to the assistant, the character who answers visitors' questions. It appears when she
    // reports that she is here.
    m_robot->Owner().SetActive(false);

    engine::MessageBus& bus = engine::MessageBus::Get();
    const auto onAssistant = [this](const engine::Ref<engine::SceneObject>& assistant) {
        if (assistant) FollowAssistant(*assistant);
    };
    bus.Subscribe(AssistantMessages::AssistantIsHere, {this, onAssistant}, engine::Immediately);
    bus.Subscribe(AssistantMessages::AssistantPointsAt, {this, &Mascot::PointAt}, engine::Immediately);
}

// Called once a second while the assistant is in the space.
void Mascot::FollowAssistant(engine::SceneObject& assistant) {
    // Offset from the assistant: to her left, and below the text over her head.
    constexpr Vector3 Beside{-0.85f, 1.22f, 0.25f};
    m_assistant = &assistant;
    m_assistantSeen = engine::Now();
    const bool isRobotVisible = m_robot->Owner().Active();
    if (isRobotVisible) return;

    // Let the robot appear beside her. It's at rest, and grows from nothing.
    const engine::Transform& her = assistant.Transform();
    m_offsetFromAssistant = her.Rotation() * Beside;
    m_place = {.value = her.Position() + m_offsetFromAssistant, .speed = {}};
    m_heading = {.value = her.Euler(), .speed = {}};
    m_size = {};
    m_robot->Owner().SetActive(true);
}

void Mascot::PointAt(const Vector3& position) {
    // How long the robot points, in seconds. That's a little longer than the assistant's own gesture.
    constexpr double Seconds = 5;
    m_target = position;
    m_pointsUntil = engine::Now() + Seconds;
    m_latestGestureStart = m_pointsUntil;
    m_nextGesture = &nollo_jiqiren_controller::Zhishifangxiang;  // pointing ahead
}

void Mascot::OnFrame() {
    if (!m_robot->Owner().Active()) return;
    LookAround();
    Move();
    PlayNextGesture();
}

/// Finds the nearest visitor, and greets them if they have just arrived or returned.
void Mascot::LookAround() {
    // In seconds. `Interval`: time between two searches for visitors. `GreetingTimeout`: how long a greeting
    // may wait for the end of the current gesture.
    constexpr double Interval = 0.25, GreetingTimeout = 4;
    if (engine::Now() - m_lastSearch < Interval) return;
    m_lastSearch = engine::Now();

    const auto hasLeft = [this](const Person& person) {
        return !person || HorizontalDistance(*this, *person) > Away;
    };
    std::erase_if(m_greeted, hasLeft);
    FindNearestVisitor();

    const bool isPointing = engine::Now() < m_pointsUntil;
    if (!m_nearestVisitor || isPointing) return;
    const bool isGreeted = std::ranges::find(m_greeted, m_nearestVisitor) != m_greeted.end();
    if (isGreeted) return;
    m_greeted.push_back(m_nearestVisitor);
    m_nextGesture = &nollo_jiqiren_controller::Dazhaohu;  // greeting
    m_latestGestureStart = engine::Now() + GreetingTimeout;
}

/// Sets `m_nearestVisitor`, to null if no visitor is closer than `Near`.
void Mascot::FindNearestVisitor() {
    // Prefer the local player to other visitors.
    const auto& me = GlobalData::Instance().Me;
    m_nearestVisitor = me ? me->Avatar : nullptr;
    if (m_nearestVisitor && HorizontalDistance(*this, *m_nearestVisitor) < Near) return;

    m_nearestVisitor = nullptr;
    float shortestDistance = Near;
    for (NetworkAvatar* person : engine::Scenes::Get().FindAll<NetworkAvatar>()) {
        const float distance = HorizontalDistance(*this, *person);
        if (distance >= shortestDistance) continue;
        shortestDistance = distance;
        m_nearestVisitor = person;
    }
}

void Mascot::Move() {
    // `Calm` and `Lively`: paces for MoveTowards(). `LongestStep`: seconds by which the robot moves at most
    // in a frame. `PointingDistance`: metres by which it flies ahead while it points.
    constexpr float Calm = 3.5f, Lively = 7, LongestStep = 0.05f, PointingDistance = 0.25f;
    // Seconds after the assistant's last report until she counts as gone.
    constexpr double AssistantTimeout = 3;
    const float seconds = std::min(engine::FrameTime(), LongestStep);
    const bool isAssistantHere = m_assistant && engine::Now() - m_assistantSeen < AssistantTimeout;
    const bool isPointing = engine::Now() < m_pointsUntil;

    // Turn, the shorter way round.
    Vector3 direction = DirectionToFace(isAssistantHere, isPointing);
    direction.y = 0;
    const bool hasDirection = direction.Length() > 0.1f;
    if (hasDirection) {
        const float goalAngle = std::atan2(direction.x, direction.z) * engine::RadiansToDegrees;
        const float turn = std::remainder(goalAngle - m_heading.value.y, 360.0f);
        m_heading.MoveTowards({0, m_heading.value.y + turn, 0}, Calm, seconds);
    }

    // Stay beside the assistant. If she is gone, stay in place and shrink.
    Vector3 goalPosition =
        isAssistantHere ? m_assistant->Transform().Position() + m_offsetFromAssistant : m_place.value;
    if (isPointing) goalPosition = goalPosition + direction.Normalised() * PointingDistance;
    m_place.MoveTowards(goalPosition, Calm, seconds);
    m_size.MoveTowards(isAssistantHere ? Vector3::One() : Vector3{}, Lively, seconds);
    ApplyPose();

    const bool hasVanished = !isAssistantHere && m_size.value.x < 0.02f;
    if (hasVanished) m_robot->Owner().SetActive(false);
}

/// Places the robot according to `m_place`, `m_heading` and `m_size`.
void Mascot::ApplyPose() {
    // Gestures also turn the robot. Subtract that rotation, so that the robot ends up facing `m_heading`.
    const float gestureRotation = m_robot->Transform().LocalRotation().EulerAngles().y;
    Transform().SetPosition(m_place.value);
    Transform().SetEuler({0, m_heading.value.y - gestureRotation, 0});
    constexpr float SmallestScale = 0.01f;
    Transform().SetLocalScale(Vector3::One() * std::max(m_size.value.x, SmallestScale));
}

/// Returns the direction in which the robot should look. Returns a zero vector if it doesn't matter.
Vector3 Mascot::DirectionToFace(bool isAssistantHere, bool isPointing) const {
    if (isPointing) return m_target - m_place.value;
    if (m_nearestVisitor) return m_nearestVisitor->Transform().Position() - m_place.value;
    if (isAssistantHere) return m_assistant->Transform().Forward();
    return {};
}

void Mascot::PlayNextGesture() {
    if (!m_nextGesture) return;
    const bool isPlayingGesture = m_robot->isWaitAnimator;
    if (isPlayingGesture) return;

    const Gesture gesture = std::exchange(m_nextGesture, nullptr);
    const bool isInTime = engine::Now() < m_latestGestureStart;
    if (isInTime) (m_robot.Get()->*gesture)();
}

}  // namespace Market
