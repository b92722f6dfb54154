#pragma once

#include "client/player/rig/InputEnums.h"
#include "client/player/rig/Teleport.h"
#include "engine/base/Event.h"

namespace Telvo::APPFramework::InputSDK {

class TouchPadListener;

/// Reports what fingers do on the controllers' touchpads: drags, and quick strokes, which are called skims.
///
///     pads->OnSkim += {this, [this](TouchPadEvent&, GazeType, TouchPadEvent::SkimDirection direction) {
///                          if (direction == TouchPadEvent::SkimDirection::RIGHT) NextPage();
///                      }};
class TouchPadEvent : public engine::Component {
public:
    using GazeType = Teleport::GazeType;

    enum class InteractiveState : int32_t { START, UPDATE, END, SKIM };
    BOOST_DESCRIBE_NESTED_ENUM(InteractiveState, START, UPDATE, END, SKIM)
    /// Direction in which a skim turns pages. It is opposite to the finger's movement: a stroke to the left
    /// means RIGHT. TIMEOUT is reported in every frame of a touch that lasts too long for a skim.
    enum class SkimDirection : int32_t { NONE, LEFT, RIGHT, UP, DOWN, TIMEOUT };
    BOOST_DESCRIBE_NESTED_ENUM(SkimDirection, NONE, LEFT, RIGHT, UP, DOWN, TIMEOUT)

    /// Raised when a finger moves on a touchpad, and when it leaves the touchpad. The Vector2 is the finger's
    /// movement since it went down, or zero for END.
    engine::Event<TouchPadEvent&, GazeType, InteractiveState, engine::Vector2> OnTouch;
    engine::Event<TouchPadEvent&, GazeType, SkimDirection> OnSkim;

    TouchPadEvent();
    ~TouchPadEvent() override;
    /// The next two functions return null before the first frame.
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

    /// Distances that the finger must move for a drag and for a skim. 1 is half the size of the touchpad.
    float TouchMoveThreshold = 0.05f, TouchSkimDistanceThreshold = 0.4f;
    /// Longest duration of a skim, in seconds.
    float TouchSkimTimeLimit = 0.5f;
    /// The hand whose touchpad is read. Can be changed at any time.
    GazeType HandListenFlag = GazeType::None;
    TouchPadEvent* EventReceiver = nullptr;

    /// Reads the touchpad, and reports drags and skims. Call this in each frame.
    void Update();
    bool IsTouched() const { return m_isTouched; }
    bool TouchMove() const { return m_isDragging; }
    /// Returns the seconds since the finger went down, or 0 if no finger is on the touchpad.
    float TouchDuration() const { return m_duration; }

private:
    bool UpdateTouchListen();
    void HandTouchStart(Vector2 position);
    void HandTouchUpdate(Vector2 position);
    void HandTouchEnd();
    void CheckSkimTimeOut();
    void CheckSkim(Vector2 position);
    void ReportTouch(TouchPadEvent::InteractiveState state, Vector2 path);

    /// `m_isTouched`: whether a finger is on the touchpad. `m_isDragging`: whether it drags.
    bool m_isTouched = false, m_isDragging = false;
    Vector2 m_startPosition, m_lastPosition;
    float m_duration = 0;
    /// The hand that is followed now; Update() sets it to HandListenFlag.
    GazeType m_hand = GazeType::None;
    VR::AxisEnums m_axes{};
};

}  // namespace Telvo::APPFramework::InputSDK
