#include "client/player/gestures/TouchPadEvent.h"

#include <cmath>

#include "client/player/rig/MotionController.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Vector2;
using State = TouchPadEvent::InteractiveState;
using Skim = TouchPadEvent::SkimDirection;

namespace {

/// Returns the direction in which a stroke turns pages. It is opposite to the finger's movement.
Skim SkimDirectionOf(Vector2 stroke) {
    const bool isHorizontal = std::abs(stroke.x) > std::abs(stroke.y);
    if (isHorizontal) return stroke.x > 0 ? Skim::LEFT : Skim::RIGHT;
    return stroke.y > 0 ? Skim::DOWN : Skim::UP;
}

}  // namespace

TouchPadEvent::TouchPadEvent() = default;
TouchPadEvent::~TouchPadEvent() = default;

/// Creates a listener for the touchpad of each hand.
void TouchPadEvent::OnStarted() {
    const auto listenTo = [this](GazeType hand, std::unique_ptr<TouchPadListener>& listener) {
        if (!listener) listener = std::make_unique<TouchPadListener>();
        listener->EventReceiver = this;
        listener->HandListenFlag = hand;
    };
    listenTo(GazeType::LeftHand, left);
    listenTo(GazeType::RightHand, right);
}

void TouchPadEvent::OnFrame() {
    left->Update();
    right->Update();
}

void TouchPadEvent::OnTouchFunc(GazeType type, InteractiveState state, Vector2 path) {
    OnTouch.Raise(*this, type, state, path);
}
void TouchPadEvent::OnSkimFunc(GazeType type, SkimDirection direction) {
    OnSkim.Raise(*this, type, direction);
}

// ---- TouchPadListener

void TouchPadListener::Update() {
    // Other code may have chosen another hand.
    UpdateTouchListen();
    const bool hasHand = m_hand == GazeType::LeftHand || m_hand == GazeType::RightHand;
    if (!hasHand) return;

    // While no finger is on the touchpad, its position is zero.
    const Vector2 position = MotionController::Instance()->GetAxisEx(m_axes);
    const bool isTouchedNow = position != Vector2();
    const bool wasTouched = m_isTouched;
    if (wasTouched) {
        m_duration += engine::FrameTime();
        CheckSkimTimeOut();  // reports a touch that lasts too long for a skim
    }
    if (!isTouchedNow) {
        if (wasTouched) {
            CheckSkim(m_lastPosition);
            HandTouchEnd();
        }
        return;
    }

    if (m_isDragging)
        HandTouchUpdate(position);
    else
        HandTouchStart(position);
    m_lastPosition = position;
}

/// Switches to the touchpad of the hand in `HandListenFlag`, which other code can change. If the flag is
/// neither a hand nor None, restores it and returns false.
bool TouchPadListener::UpdateTouchListen() {
    const bool isValid = HandListenFlag == GazeType::None || HandListenFlag == GazeType::LeftHand ||
                         HandListenFlag == GazeType::RightHand;
    if (!isValid) {
        HandListenFlag = m_hand;
        return false;
    }
    if (HandListenFlag == m_hand) return true;

    HandTouchEnd();  // on the former hand's touchpad
    m_hand = HandListenFlag;
    if (m_hand == GazeType::LeftHand) m_axes = VR::AxisEnums::TouchpadLeft;
    if (m_hand == GazeType::RightHand) m_axes = VR::AxisEnums::TouchpadRight;
    return true;
}

void TouchPadListener::ReportTouch(State state, Vector2 path) {
    if (EventReceiver) EventReceiver->OnTouchFunc(m_hand, state, path);
}

/// Handles a finger that is on the touchpad, but doesn't drag yet. Starts the drag once the finger has moved
/// far enough.
void TouchPadListener::HandTouchStart(Vector2 position) {
    if (!m_isTouched) {
        m_isTouched = true;
        m_duration = 0;
        m_startPosition = position;
        // Without a threshold, the drag starts at once.
        if (TouchMoveThreshold > 0) return;
    }

    if ((position - m_startPosition).Length() < TouchMoveThreshold) return;
    m_isDragging = true;
    ReportTouch(State::START, position - m_startPosition);
}

void TouchPadListener::HandTouchUpdate(Vector2 position) {
    if (position != m_lastPosition) ReportTouch(State::UPDATE, position - m_startPosition);
}

/// Ends the touch, if there is one.
void TouchPadListener::HandTouchEnd() {
    if (!m_isTouched) return;
    m_isTouched = false;
    m_duration = 0;

    // Only a drag that was reported can end.
    if (!m_isDragging) return;
    m_isDragging = false;
    ReportTouch(State::END, {});
}

void TouchPadListener::CheckSkimTimeOut() {
    if (m_duration > TouchSkimTimeLimit && EventReceiver) EventReceiver->OnSkimFunc(m_hand, Skim::TIMEOUT);
}

/// Reports a skim if the touch that ends at `position` was a quick, long stroke.
void TouchPadListener::CheckSkim(Vector2 position) {
    if (m_duration > TouchSkimTimeLimit) return;
    const Vector2 stroke = position - m_startPosition;
    if (stroke.Length() < TouchSkimDistanceThreshold) return;
    ReportTouch(State::SKIM, stroke);

    // An exactly diagonal stroke has no direction.
    const bool isDiagonal = std::abs(stroke.x) == std::abs(stroke.y);
    if (isDiagonal || !EventReceiver) return;
    EventReceiver->OnSkimFunc(m_hand, SkimDirectionOf(stroke));
}

}  // namespace Telvo::APPFramework::InputSDK
