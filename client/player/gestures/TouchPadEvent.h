#pragma once

#include "client/player/rig/InputVocabulary.h"
#include "client/player/rig/Teleport.h"
#include "engine/base/Event.h"

namespace Telvo::APPFramework::InputSDK {

class TouchPadListener;

/// Tells what fingers do on the controllers' touchpads: drags, and quick strokes, which are called skims.
///
///     pads->OnSkim += {this, [this](TouchPadEvent&, GazeType, TouchPadEvent::SkimDirection direction) {
///                          if (direction == TouchPadEvent::SkimDirection::LEFT) NextPage();
///                      }};
class TouchPadEvent : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    enum class InteractiveState : int32_t { START, UPDATE, END, SKIM };
    BOOST_DESCRIBE_NESTED_ENUM(InteractiveState, START, UPDATE, END, SKIM)
    /// As pages go, against the finger: a stroke to the right says LEFT. A touch that lasts says TIMEOUT in
    /// every frame.
    enum class SkimDirection : int32_t { NONE, LEFT, RIGHT, UP, DOWN, TIMEOUT };
    BOOST_DESCRIBE_NESTED_ENUM(SkimDirection, NONE, LEFT, RIGHT, UP, DOWN, TIMEOUT)

    /// With the way since the finger came down.
    engine::Event<TouchPadEvent&, GazeType, InteractiveState, engine::Vector2> OnTouch;
    engine::Event<TouchPadEvent&, GazeType, SkimDirection> OnSkim;

    TouchPadEvent();
    ~TouchPadEvent() override;
    /// None before the first frame.
    TouchPadListener* Left() const { return left.get(); }
    TouchPadListener* Right() const { return right.get(); }

    void OnTouchFunc(GazeType type, InteractiveState state, engine::Vector2 path);
    void OnSkimFunc(GazeType type, SkimDirection direction);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TouchPadEvent, (engine::Component), (), (), ())

private:
    std::unique_ptr<TouchPadListener> left, right;
};

/// Follows the finger on one touchpad.
class TouchPadListener {
public:
    using GazeType = Teleport::GazeType;
    using Vector2 = engine::Vector2;

    /// In parts of the touchpad's half: how far a finger moves until it drags, and the length of a skim.
    float TouchMoveThreshold = 0.05f, TouchSkimDistanceThreshold = 0.4f;
    /// Seconds in which a skim has to be over.
    float TouchSkimTimeLimit = 0.5f;
    /// The hand to listen to; may be changed.
    GazeType HandListenFlag = GazeType::None;
    TouchPadEvent* EventReceiver = nullptr;

    void Update();
    bool IsTouched() const { return bIsTouched; }
    bool TouchMove() const { return bTouchMove; }
    /// Seconds since the finger came down.
    float TouchDuration() const { return m_duration; }

private:
    bool UpdateTouchListen();
    void HandTouchStart(Vector2 TouchPos);
    void HandTouchUpdate(Vector2 TouchPos);
    void HandTouchEnd();
    void CheckSkimTimeOut();
    void CheckSkim(Vector2 TouchPos);
    void Tell(TouchPadEvent::InteractiveState state, Vector2 path);

    bool bIsTouched = false, bTouchMove = false;
    Vector2 startTouchPos, lastTouchPos;
    float m_duration = 0;
    GazeType HandFlag = GazeType::None;
    VR::AxisEnums AxisEnum{};
};

}  // namespace Telvo::APPFramework::InputSDK
