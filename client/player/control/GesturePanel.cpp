#include "client/player/control/GesturePanel.h"

#include <algorithm>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/events/RayCaster.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using engine::Vector2;
using engine::ui::InputSource;
using engine::ui::TouchPhase;
using Operation = UserInteractionOperationSet;

namespace {

/// Returns the mouse button that acts as a finger: the right one on desktops, otherwise the left one.
int FingerButton() { return App::IsPC() ? 1 : 0; }

/// Returns whether a pointer is a finger, or the mouse with the button that acts as a finger.
bool IsFinger(const engine::ui::PointerData& data) {
    const bool isMouse = data.id == data.Mouse;
    return !isMouse || data.button == FingerButton();
}

}  // namespace

void GesturePanel::OnStarted() {
    const auto rig = engine::Scenes::Get().FindFirst<APPFramework::InputSDK::Player>();
    if (rig) m_camera = rig->GetComponent<MetaCore::PlayerThirdCamera>();
    if (!m_camera) return LoggerUtils::LogError("[Vask] LookPanel or playerThirdCamera Missing");
    // Gestures can't zoom until other code adds ZOOM.
    opSet = {Operation::MOVE, Operation::LOOK};
}

void GesturePanel::OnPointerDown(engine::ui::PointerData& data) {
    if (IsFinger(data)) m_pressed.insert(data.id);
}

void GesturePanel::OnPointerUp(engine::ui::PointerData& data) {
    if (IsFinger(data)) m_pressed.erase(data.id);
}

void GesturePanel::OnDisabled() { m_pressed.clear(); }

/// Returns whether a position is in the left third of the screen, which belongs to the joystick. Always false
/// while no joystick is shown.
bool GesturePanel::IsAtJoystick(Vector2 position) const {
    const bool isRightOfJoystick = position.x >= 0.33f * engine::ui::ScreenSize().x;
    if (App::IsPC() || isRightOfJoystick) return false;
    const auto controller = m_camera->GetComponent<MetaCore::PlayerJoystickController>();
    return controller && controller->moveJoystick && controller->moveJoystick->ActiveAndEnabled();
}

/// Updates `m_fingers`. Fills in each finger's movement since the last frame, and whether to ignore the
/// finger.
void GesturePanel::ReadFingers() {
    m_lastFingers.swap(m_fingers);
    m_fingers.clear();
    ReadTouchesOrMouse();

    for (Finger& finger : m_fingers) {
        const auto former = std::find_if(m_lastFingers.begin(), m_lastFingers.end(),
                                         [&](const Finger& one) { return one.id == finger.id; });
        const bool isNew = former == m_lastFingers.end() || finger.Began();
        if (isNew) {
            // `m_pressed` contains only fingers that went down on the panel, not on a control in front of it.
            finger.isIgnored = IsAtJoystick(finger.position) || !m_pressed.contains(finger.id);
        } else {
            finger.isIgnored = former->isIgnored;
            finger.movement = finger.position - former->position;
        }
    }
}

/// Adds the fingers on the screen to `m_fingers`, or else the mouse. ReadFingers() fills in `movement` and
/// `isIgnored`.
void GesturePanel::ReadTouchesOrMouse() {
    const InputSource& input = InputSource::Current();
    for (const auto& touch : input.Touches()) {
        m_fingers.push_back({.id = touch.finger,
                             .phase = touch.phase,
                             .position = touch.position,
                             .movement = {},
                             .isIgnored = false});
    }
    if (!m_fingers.empty()) return;

    // Also read the mouse in the frame in which the button is released: if frames are slow, that frame can
    // contain most of the drag.
    const int button = FingerButton();
    const bool isDragging = input.ButtonHeld(button) || input.ButtonWentUp(button);
    if (!isDragging) return;
    m_fingers.push_back({.id = engine::ui::PointerData::Mouse,
                         .phase = input.ButtonWentDown(button) ? TouchPhase::Began : TouchPhase::Moved,
                         .position = input.MousePosition(),
                         .movement = {},
                         .isIgnored = false});
}

void GesturePanel::OnAfterFrame() {
    if (!m_camera) return;
    ReadFingers();

    const auto isUsed = [](const Finger& finger) { return !finger.isIgnored; };
    const auto first = std::find_if(m_fingers.begin(), m_fingers.end(), isUsed);
    if (first == m_fingers.end()) return;
    const auto second = std::find_if(std::next(first), m_fingers.end(), isUsed);

    // Two fingers zoom, a single one turns the camera.
    const bool hasTwoFingers = second != m_fingers.end();
    if (hasTwoFingers) {
        if (opSet.contains(Operation::ZOOM)) Zoom(*first, *second);
    } else if (CanLookAround()) {
        Rotate(*first);
    }
}

/// Returns whether the user may turn the camera now.
bool GesturePanel::CanLookAround() const {
    if (!opSet.contains(Operation::LOOK)) return false;
    // The beginner's guide changes only the `opSet` of PlayerJoystickController, so check that one, too.
    const auto controller = m_camera->GetComponent<MetaCore::PlayerJoystickController>();
    return !controller || controller->IsContainOperationSet(Operation::LOOK);
}

void GesturePanel::Rotate(const Finger& finger) {
    // `rotationX` grows while the camera turns down, `rotationY` while it turns to the right.
    m_camera->rotationX = std::clamp(m_camera->rotationX - finger.movement.y * RotationFactor, -45.f, 80.f);
    m_camera->rotationY += finger.movement.x * RotationFactor;
}

void GesturePanel::Zoom(const Finger& first, const Finger& second) {
    // A pinch that has just begun has no former positions to compare with.
    if (!second.Began()) {
        const float distance = (first.position - second.position).Length();
        const float formerDistance = (m_lastFirstPosition - m_lastSecondPosition).Length();
        const float spread = distance - formerDistance;  // positive while the fingers move apart
        LoggerUtils::Log("[Vask] TouchZoomOffset " + engine::ToText(spread));
        m_camera->SetDistance(m_camera->Distance() - spread * PixelScalingFactor);
    }
    m_lastFirstPosition = first.position;
    m_lastSecondPosition = second.position;
}

/// Returns whether the area receives a finger at this point. It doesn't if the finger can press something on
/// a canvas in the world there.
bool GestureArea::HitTest(Vector2 point) const {
    if (!Image::HitTest(point)) return false;

    // The panel is on an overlay, where positions in the world are positions on the screen.
    const engine::Vector3 screen = Rectangle().WorldMatrix().TransformPoint({point.x, point.y, 0});
    engine::ui::PointerData pointer;
    pointer.position = {screen.x, screen.y};

    // Find everything on canvases in the world that is at this point.
    std::vector<engine::ui::RaycastResult> hits;
    for (engine::ui::RayCaster* caster : engine::ui::RayCaster::All()) {
        const auto canvas = caster->GetComponent<engine::ui::Canvas>();
        if (canvas && canvas->Mode() == engine::ui::CanvasMode::World) caster->Cast(pointer, hits);
    }

    const auto canBePressed = [](const engine::ui::RaycastResult& hit) {
        return hit.object->GetComponentAbove<engine::ui::DownHandler>() != nullptr;
    };
    return std::ranges::none_of(hits, canBePressed);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
