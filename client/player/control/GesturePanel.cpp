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

}  // namespace

void GesturePanel::OnStarted() {
    const auto rig = engine::Scenes::Get().FindFirst<APPFramework::InputSDK::Player>();
    if (rig) m_camera = rig->GetComponent<MetaCore::PlayerThirdCamera>();
    if (!m_camera) return LoggerUtils::LogError("[Vask] LookPanel or playerThirdCamera Missing");
    opSet = {Operation::MOVE, Operation::LOOK};
}

void GesturePanel::OnPointerDown(engine::ui::PointerData& data) {
    if (data.id != data.Mouse || data.button == FingerButton()) m_pressed.insert(data.id);
}

void GesturePanel::OnPointerUp(engine::ui::PointerData& data) {
    if (data.id != data.Mouse || data.button == FingerButton()) m_pressed.erase(data.id);
}

void GesturePanel::OnDisabled() { m_pressed.clear(); }

/// Returns whether a position is in the part of the screen that belongs to the joystick. Always false while
/// no joystick is shown.
bool GesturePanel::IsAtJoystick(Vector2 position) const {
    if (App::IsPC() || position.x >= 0.33f * engine::ui::ScreenSize().x) return false;
    const auto walk = m_camera->GetComponent<MetaCore::PlayerJoystickController>();
    return walk && walk->moveJoystick && walk->moveJoystick->ActiveAndEnabled();
}

void GesturePanel::ReadFingers() {
    const InputSource& input = InputSource::Current();
    m_former.swap(m_fingers);
    m_fingers.clear();
    for (const auto& touch : input.Touches())
        m_fingers.push_back({touch.finger, touch.phase, touch.position, {}, false});
    const int button = FingerButton();
    // Also read the mouse in the frame in which the button is released: if frames are slow, that frame can
    // contain most of the drag.
    if (m_fingers.empty() && (input.ButtonHeld(button) || input.ButtonWentUp(button))) {
        const TouchPhase phase = input.ButtonWentDown(button) ? TouchPhase::Began : TouchPhase::Moved;
        m_fingers.push_back({engine::ui::PointerData::Mouse, phase, input.MousePosition(), {}, false});
    }
    for (Finger& finger : m_fingers) {
        const auto former = std::find_if(m_former.begin(), m_former.end(),
                                         [&](const Finger& one) { return one.id == finger.id; });
        if (former == m_former.end() || finger.Began()) {
            finger.isIgnored = IsAtJoystick(finger.position) || !m_pressed.contains(finger.id);
        } else {
            finger.isIgnored = former->isIgnored;
            finger.movement = finger.position - former->position;
        }
    }
}

void GesturePanel::OnAfterFrame() {
    if (!m_camera) return;
    ReadFingers();
    const Finger *first = nullptr, *second = nullptr;
    for (const Finger& finger : m_fingers) {
        if (finger.isIgnored) continue;
        (first ? second : first) = &finger;
        if (second) break;
    }
    if (second) {
        if (opSet.contains(Operation::ZOOM)) Zoom(*first, *second);
        return;
    }
    if (!first || !opSet.contains(Operation::LOOK)) return;
    // Also check what PlayerJoystickController allows: when the beginner's guide forbids the user to look
    // around, it does so only there.
    const auto player = m_camera->GetComponent<MetaCore::PlayerJoystickController>();
    if (!player || player->IsContainOperationSet(Operation::LOOK)) Rotate(*first);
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

bool GestureArea::HitTest(Vector2 point) const {
    if (!Image::HitTest(point)) return false;
    engine::ui::PointerData pointer;
    const engine::Vector3 place = Rectangle().WorldMatrix().TransformPoint({point.x, point.y, 0});
    pointer.position = {place.x, place.y};
    std::vector<engine::ui::RaycastResult> hits;
    for (engine::ui::RayCaster* caster : engine::ui::RayCaster::All()) {
        const auto canvas = caster->GetComponent<engine::ui::Canvas>();
        if (canvas && canvas->Mode() == engine::ui::CanvasMode::World) caster->Cast(pointer, hits);
    }
    return std::ranges::none_of(hits, [](const engine::ui::RaycastResult& hit) {
        return hit.object->GetComponentAbove<engine::ui::DownHandler>() != nullptr;
    });
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
