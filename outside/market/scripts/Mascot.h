#pragma once

#include "client/facade/NetworkAvatar.h"
#include "client/facade/scene/Mascot.h"

namespace Market {

/// The assistant's little robot. It floats beside her, looks at the nearest visitor and greets newcomers.
/// When she points at something, it turns and points there, too. It's only visible while the assistant is in
/// the space.
class Mascot final : public engine::Component {
public:
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Mascot, (engine::Component), (), (), ())

private:
    using Person = engine::Ref<Telvo::VR::Vask::NetworkAvatar>;
    using Gesture = void (nollo_jiqiren_controller::*)();

    /// A value that moves smoothly towards its goal, without a jerk when the goal changes.
    struct SmoothedValue {
        engine::Vector3 value, speed;
        void MoveTowards(engine::Vector3 goal, float pace, float seconds);
    };

    void FollowAssistant(engine::SceneObject& assistant);
    void PointAt(const engine::Vector3& position);
    void LookAround();
    void FindNearestVisitor();
    void Move();
    void ApplyPose();
    engine::Vector3 DirectionToFace(bool isAssistantHere, bool isPointing) const;
    void PlayNextGesture();

    engine::Ref<nollo_jiqiren_controller> m_robot;
    engine::Ref<engine::SceneObject> m_assistant;
    /// Offset from the assistant to the robot. It's set when the robot appears, and doesn't change when she
    /// turns.
    engine::Vector3 m_offsetFromAssistant;
    /// Times in seconds. `m_assistantSeen`: when the assistant last reported that she is here.
    /// `m_lastSearch`: when the robot last looked for visitors. `m_pointsUntil`: when the robot stops
    /// pointing.
    double m_assistantSeen = -1e9, m_lastSearch = 0, m_pointsUntil = 0;
    /// The position at which the robot points.
    engine::Vector3 m_target;
    /// The visitor at whom the robot looks. Null if nobody is near.
    Person m_nearestVisitor;
    /// Visitors who have been greeted and are still near.
    std::vector<Person> m_greeted;
    /// `m_nextGesture`: the gesture to play once the current one has ended, or null. `m_latestGestureStart`:
    /// time in seconds after which `m_nextGesture` is dropped.
    Gesture m_nextGesture = nullptr;
    double m_latestGestureStart = 0;
    /// Position, rotation and scale of the robot. The rotation is in degrees, and only its y is used.
    SmoothedValue m_place, m_heading, m_size;
};

}  // namespace Market
