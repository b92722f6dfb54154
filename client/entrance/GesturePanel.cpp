#include "client/entrance/GesturePanel.h"

#include <algorithm>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/ui/ScreenSpace.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using engine::Vector2;
using engine::ui::InputSource;
using engine::ui::TouchPhase;
using Operation = UserInteractionOperationSet;

namespace {

/// The button that stands for a finger.
int MouseFinger() { return App::IsPC() ? 1 : 0; }

/// In the part of the screen where the joystick is.
bool IsAtJoystick(Vector2 position) {
    return !App::IsPC() && position.x < 0.33f * engine::ui::ScreenSize().x;
}

}  // namespace

void GesturePanel::OnStarted() {
    const auto rig = engine::Scenes::Get().FindFirst<APPFramework::InputSDK::Player>();
    if (rig) m_camera = rig->GetComponent<MetaCore::PlayerThirdCamera>();
    if (!m_camera) return LoggerUtils::LogError("[Vask] LookPanel or playerThirdCamera Missing");
    opSet = {Operation::MOVE, Operation::LOOK};
}

void GesturePanel::OnPointerDown(engine::ui::PointerData& data) {
    if (data.id == data.Mouse && data.button != MouseFinger()) return;
    pointerDown = pointerDownFirstFrame = true;
}

void GesturePanel::OnPointerUp(engine::ui::PointerData& data) {
    if (data.id == data.Mouse && data.button != MouseFinger()) return;
    pointerDown = false;
    joyStickDraggingTouch = Dragging::NoTouch;
}

void GesturePanel::ReadFingers() {
    const InputSource& input = InputSource::Current();
    m_former.swap(m_fingers);
    m_fingers.clear();
    for (const auto& touch : input.Touches())
        m_fingers.push_back({touch.finger, touch.phase, touch.position, {}});
    const int button = MouseFinger();
    if (m_fingers.empty() && (input.ButtonHeld(button) || input.ButtonWentUp(button))) {
        const TouchPhase phase = input.ButtonWentDown(button) ? TouchPhase::Began
                                 : input.ButtonHeld(button)   ? TouchPhase::Moved
                                                              : TouchPhase::Ended;
        m_fingers.push_back({engine::ui::PointerData::Mouse, phase, input.MousePosition(), {}});
    }
    for (Finger& finger : m_fingers) {
        const auto former = std::find_if(m_former.begin(), m_former.end(),
                                         [&](const Finger& one) { return one.id == finger.id; });
        if (former != m_former.end() && !finger.Began()) finger.movement = finger.position - former->position;
    }
}

void GesturePanel::OnAfterFrame() {
    if (!pointerDown || !m_camera) return m_fingers.clear();
    ReadFingers();
    const bool isFirstFrame = std::exchange(pointerDownFirstFrame, false);
    if (m_fingers.empty()) return;
    if (m_fingers.size() == 1) return OneFinger(m_fingers[0]);
    if (m_fingers.size() == 2) return TwoFingers(m_fingers[0], m_fingers[1], isFirstFrame);
    LoggerUtils::LogWarning("[Vask] unKnown touchCount #: " + engine::ToText(m_fingers.size()));
}

void GesturePanel::OneFinger(const Finger& finger) {
    if (finger.Ended())
        joyStickDraggingTouch = Dragging::NoTouch;
    else if (finger.Began() && IsAtJoystick(finger.position))
        joyStickDraggingTouch = Dragging::Touch0;
    if (joyStickDraggingTouch == Dragging::NoTouch) Rotate(finger);
}

void GesturePanel::TwoFingers(const Finger& first, const Finger& second, bool isFirstFrame) {
    const auto claims = [&](const Finger& finger) {
        return (finger.Began() || isFirstFrame) && IsAtJoystick(finger.position);
    };
    const bool firstClaims = claims(first), secondClaims = claims(second);
    if (firstClaims || secondClaims || (first.Ended() && second.Ended()))
        joyStickDraggingTouch = firstClaims    ? Dragging::Touch0
                                : secondClaims ? Dragging::Touch1
                                               : Dragging::NoTouch;
    if (opSet.contains(Operation::ZOOM) && joyStickDraggingTouch == Dragging::NoTouch)
        return Zoom(first, second);
    if (opSet.contains(Operation::LOOK) && joyStickDraggingTouch == Dragging::Touch0) return Rotate(second);
    if (opSet.contains(Operation::LOOK) && joyStickDraggingTouch == Dragging::Touch1) return Rotate(first);
    LoggerUtils::LogWarning("[Vask] unKnown JoyStickDraggingTouch #: " +
                            std::string(engine::EnumName(joyStickDraggingTouch)));
}

void GesturePanel::Rotate(const Finger& finger) {
    m_camera->rotationX = std::clamp(m_camera->rotationX - finger.movement.y * RotationFactor, -45.f, 80.f);
    m_camera->rotationY += finger.movement.x * RotationFactor;
}

void GesturePanel::Zoom(const Finger& first, const Finger& second) {
    if (!second.Began()) {
        const float offset = (first.position - second.position).Length() - (oldTouch1 - oldTouch2).Length();
        LoggerUtils::Log("[Vask] TouchZoomOffset " + engine::ToText(offset));
        m_camera->SetDistance(m_camera->Distance() - offset * PixelScalingFactor);
    }
    oldTouch1 = first.position;
    oldTouch2 = second.position;
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
