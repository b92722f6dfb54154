#include "client/player/gestures/TouchPadEvent.h"

#include <cmath>

#include "client/player/rig/MotionController.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Vector2;
using State = TouchPadEvent::InteractiveState;
using Skim = TouchPadEvent::SkimDirection;

TouchPadEvent::TouchPadEvent() = default;
TouchPadEvent::~TouchPadEvent() = default;

void TouchPadEvent::OnStarted() {
    const auto listen = [this](std::unique_ptr<TouchPadListener>& listener, GazeType hand) {
        if (!listener) listener = std::make_unique<TouchPadListener>();
        listener->EventReceiver = this;
        listener->HandListenFlag = hand;
    };
    listen(left, GazeType::LeftHand);
    listen(right, GazeType::RightHand);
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
    if (HandListenFlag != HandFlag) UpdateTouchListen();
    if (HandFlag != GazeType::LeftHand && HandFlag != GazeType::RightHand) return;
    const Vector2 place = MotionController::Instance()->GetAxisEx(AxisEnum);
    const bool touched = !(place == Vector2());
    if (!touched && !bIsTouched) return;
    if (bIsTouched) {
        m_duration += engine::FrameTime();
        CheckSkimTimeOut();
        if (!touched) {
            CheckSkim(lastTouchPos);
            return HandTouchEnd();
        }
    }
    if (bTouchMove)
        HandTouchUpdate(place);
    else
        HandTouchStart(place);
    lastTouchPos = place;
}

bool TouchPadListener::UpdateTouchListen() {
    if (HandListenFlag != GazeType::None && HandListenFlag != GazeType::LeftHand &&
        HandListenFlag != GazeType::RightHand) {
        HandListenFlag = HandFlag;
        return false;
    }
    if (HandListenFlag == HandFlag) return true;
    HandTouchEnd();
    HandFlag = HandListenFlag;
    if (HandFlag == GazeType::LeftHand) AxisEnum = VR::AxisEnums::TouchpadLeft;
    if (HandFlag == GazeType::RightHand) AxisEnum = VR::AxisEnums::TouchpadRight;
    return true;
}

void TouchPadListener::ReportTouch(State state, Vector2 path) {
    if (EventReceiver) EventReceiver->OnTouchFunc(HandFlag, state, path);
}

void TouchPadListener::HandTouchStart(Vector2 TouchPos) {
    if (!bIsTouched) {
        bIsTouched = true;
        m_duration = 0;
        startTouchPos = TouchPos;
        if (TouchMoveThreshold > 0) return;
    }
    if ((TouchPos - startTouchPos).Length() < TouchMoveThreshold) return;
    bTouchMove = true;
    ReportTouch(State::START, TouchPos - startTouchPos);
}

void TouchPadListener::HandTouchUpdate(Vector2 TouchPos) {
    if (!(TouchPos == lastTouchPos)) ReportTouch(State::UPDATE, TouchPos - startTouchPos);
}

void TouchPadListener::HandTouchEnd() {
    if (!std::exchange(bIsTouched, false)) return;
    m_duration = 0;
    if (std::exchange(bTouchMove, false)) ReportTouch(State::END, {});
}

void TouchPadListener::CheckSkimTimeOut() {
    if (m_duration > TouchSkimTimeLimit && EventReceiver) EventReceiver->OnSkimFunc(HandFlag, Skim::TIMEOUT);
}

void TouchPadListener::CheckSkim(Vector2 TouchPos) {
    if (m_duration > TouchSkimTimeLimit) return;
    const Vector2 way = TouchPos - startTouchPos;
    if (way.Length() < TouchSkimDistanceThreshold) return;
    ReportTouch(State::SKIM, way);
    const float across = std::abs(way.x), along = std::abs(way.y);
    if (across == along || !EventReceiver) return;
    const Skim direction =
        across > along ? (way.x > 0 ? Skim::LEFT : Skim::RIGHT) : (way.y > 0 ? Skim::DOWN : Skim::UP);
    EventReceiver->OnSkimFunc(HandFlag, direction);
}

}  // namespace Telvo::APPFramework::InputSDK
