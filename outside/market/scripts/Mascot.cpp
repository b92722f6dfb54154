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
    const Vector3 way = a.Transform().Position() - b.Transform().Position();
    return std::hypot(way.x, way.z);
}

}  // namespace

void Mascot::SmoothedValue::MoveTowards(Vector3 goal, float pace, float seconds) {
    speed = speed + ((goal - value) * (pace * pace) - speed * (2 * pace)) * seconds;
    value = value + speed * seconds;
}

void Mascot::OnStarted() {
    m_robot = Owner().GetComponentBelow<nollo_jiqiren_controller>(true);
    m_robot->Owner().SetActive(false);
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(AssistantMessages::AssistantIsHere,
                  {this,
                   [this](const engine::Ref<engine::SceneObject>& assistant) {
                       if (assistant) FollowAssistant(*assistant);
                   }},
                  true);
    bus.Subscribe(AssistantMessages::AssistantPointsAt, {this, &Mascot::PointAt}, true);
}

void Mascot::FollowAssistant(engine::SceneObject& assistant) {
    // Offset from the assistant: to her left, and below the text over her head.
    constexpr Vector3 Beside{-0.85f, 1.22f, 0.25f};
    m_assistant = &assistant;
    m_assistantSeen = engine::Now();
    if (m_robot->Owner().Active()) return;
    const engine::Transform& her = assistant.Transform();
    m_beside = her.Rotation() * Beside;
    m_place = {her.Position() + m_beside, {}};
    m_heading = {her.Euler(), {}};
    m_size = {};
    m_robot->Owner().SetActive(true);
}

void Mascot::PointAt(const Vector3& position) {
    // How long the robot points, in seconds. That's a little longer than the assistant's own gesture.
    constexpr double Seconds = 5;
    m_target = position;
    m_pointsUntil = m_nextUntil = engine::Now() + Seconds;
    m_next = &nollo_jiqiren_controller::Zhishifangxiang;
}

void Mascot::OnFrame() {
    if (!m_robot->Owner().Active()) return;
    LookAround();
    Move();
    PlayNextGesture();
}

/// Finds the nearest visitor, and greets them if they have just arrived or returned.
void Mascot::LookAround() {
    // In seconds. `GreetingTimeout`: how long a greeting may wait for the end of the current gesture.
    constexpr double Interval = 0.25, GreetingTimeout = 4;
    if (engine::Now() - m_looked < Interval) return;
    m_looked = engine::Now();
    std::erase_if(
        m_known, [this](const auto& person) { return !person || HorizontalDistance(*this, *person) > Away; });
    FindNearestVisitor();
    if (!m_nearest || engine::Now() < m_pointsUntil || std::ranges::find(m_known, m_nearest) != m_known.end())
        return;
    m_known.push_back(m_nearest);
    m_next = &nollo_jiqiren_controller::Dazhaohu;
    m_nextUntil = engine::Now() + GreetingTimeout;
}

void Mascot::FindNearestVisitor() {
    // Prefer the local player to other visitors.
    const auto& me = GlobalData::Instance().Me;
    m_nearest = me ? me->Avatar : nullptr;
    if (m_nearest && HorizontalDistance(*this, *m_nearest) < Near) return;
    m_nearest = nullptr;
    float nearest = Near;
    for (NetworkAvatar* person : engine::Scenes::Get().FindAll<NetworkAvatar>()) {
        const float apart = HorizontalDistance(*this, *person);
        if (apart >= nearest) continue;
        nearest = apart;
        m_nearest = person;
    }
}

void Mascot::Move() {
    constexpr float Calm = 3.5f, Lively = 7, LongestStep = 0.05f, Ahead = 0.25f;
    /// Seconds after the assistant's last report until she counts as gone.
    constexpr double AssistantTimeout = 3;
    const float seconds = std::min(engine::FrameTime(), LongestStep);
    const bool stays = m_assistant && engine::Now() - m_assistantSeen < AssistantTimeout,
               points = engine::Now() < m_pointsUntil;

    Vector3 way = points      ? m_target - m_place.value
                  : m_nearest ? m_nearest->Transform().Position() - m_place.value
                  : stays     ? m_assistant->Transform().Forward()
                              : Vector3{};
    way.y = 0;
    if (way.Length() > 0.1f) {
        const float turn = std::atan2(way.x, way.z) * engine::RadiansToDegrees - m_heading.value.y;
        m_heading.MoveTowards({0, m_heading.value.y + std::remainder(turn, 360.0f), 0}, Calm, seconds);
    }
    const Vector3 home = stays ? m_assistant->Transform().Position() + m_beside : m_place.value;
    m_place.MoveTowards(points ? home + way.Normalised() * Ahead : home, Calm, seconds);
    m_size.MoveTowards(stays ? Vector3::One() : Vector3{}, Lively, seconds);

    // Gestures also turn the robot. Subtract that rotation, so that the robot ends up facing `m_heading`.
    const float own = m_robot->Transform().LocalRotation().EulerAngles().y;
    Transform().SetPosition(m_place.value);
    Transform().SetEuler({0, m_heading.value.y - own, 0});
    Transform().SetLocalScale(Vector3::One() * std::max(m_size.value.x, 0.01f));
    if (!stays && m_size.value.x < 0.02f) m_robot->Owner().SetActive(false);
}

void Mascot::PlayNextGesture() {
    if (!m_next || m_robot->isWaitAnimator) return;
    const Gesture gesture = std::exchange(m_next, nullptr);
    if (engine::Now() < m_nextUntil) (m_robot.Get()->*gesture)();
}

}  // namespace Market
