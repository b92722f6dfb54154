#pragma once

#include "client/facade/NetworkAvatar.h"
#include "client/facade/scene/Mascot.h"

namespace Market {

/// The assistant's little robot. It floats beside her, looks at whoever is near and greets those who come,
/// and turns and points where she points. Where she isn't, it isn't either.
class Mascot final : public engine::Component {
public:
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(Mascot, (engine::Component), (), (), ())

private:
    using Person = engine::Ref<Telvo::VR::Vask::NetworkAvatar>;
    using Gesture = void (nollo_jiqiren_controller::*)();

    /// Something that gets to its goal in a soft curve, without a jerk when the goal changes.
    struct Glide {
        engine::Vector3 value, speed;
        void Step(engine::Vector3 goal, float pace, float seconds);
    };

    void Meet(engine::SceneObject& assistant);
    void PointAt(const engine::Vector3& place);
    void LookAround();
    void FindNearest();
    void Move();
    void Gesticulate();

    engine::Ref<nollo_jiqiren_controller> m_robot;
    engine::Ref<engine::SceneObject> m_assistant;
    /// Beside her, as she stood when it came.
    engine::Vector3 m_beside;
    /// When she was last heard of, when it last looked around, and until when it points.
    double m_met = -1e9, m_looked = 0, m_pointsUntil = 0;
    engine::Vector3 m_target;
    Person m_nearest;
    /// Those who have been greeted and are still there.
    std::vector<Person> m_known;
    /// What it does next, once it has time, and when that is no longer fitting.
    Gesture m_next = nullptr;
    double m_nextUntil = 0;
    /// Where it floats; its heading in degrees, around y; and its size.
    Glide m_place, m_heading, m_size;
};

}  // namespace Market
