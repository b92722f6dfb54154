#include "client/core/session/KeyboardBinder.h"

#include "client/core/GlobalData.h"
#include "client/core/objects/NetworkPlayer.h"
#include "engine/input/Input.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::Vector3;
using engine::ui::KeyCode;

namespace {

/// How often the others hear of a walk.
constexpr double SendSeconds = 0.2;
/// Degrees a second.
constexpr float TurnSpeed = 600, ViewSpeed = 70;
constexpr Vector3 CameraPlace{0, 2.3f, -4.2f}, Sight{0, 1.35f, 0};

float Pressed(char letter, KeyCode arrow) {
    const engine::Input& input = engine::Input::Get();
    return input.KeyHeld(KeyCode(letter)) || input.KeyHeld(arrow) ? 1.0f : 0.0f;
}

/// To the right, and forward.
Vector3 Wish() {
    return {Pressed('d', KeyCode::RightArrow) - Pressed('a', KeyCode::LeftArrow), 0,
            Pressed('w', KeyCode::UpArrow) - Pressed('s', KeyCode::DownArrow)};
}

float TurnTowards(float from, float to, float most) {
    const float way = std::remainder(to - from, 360.0f);
    return from + std::clamp(way, -most, most);
}

}  // namespace

void KeyboardBinder::OnStarted() {
    m_view = Transform().Euler().y;
    const auto& me = GlobalData::Instance().Me;
    if (!me || !me->Avatar) return;
    engine::SceneObject& figure = me->Avatar->Owner();
    figure.SetParent(&Owner(), false);
    figure.Transform().SetLocalPosition({});
    figure.Transform().SetLocalRotation({});
}

void KeyboardBinder::OnFrame() {
    const double now = engine::Application::Get().clock.Time();
    const float seconds = engine::Application::Get().clock.FrameTime();
    const Vector3 wish = Wish();
    SetMoving(wish.SquaredLength() > 0);
    if (m_moving) {
        m_view += wish.x * ViewSpeed * seconds;
        const Vector3 way = engine::Quaternion::Euler({0, m_view, 0}) * wish.Normalised();
        const float heading = std::atan2(way.x, way.z) * engine::RadiansToDegrees;
        Transform().SetEuler({0, TurnTowards(Transform().Euler().y, heading, TurnSpeed * seconds), 0});
        Transform().SetPosition(Transform().Position() + way * (Speed * seconds));
        m_unsent = true;
    }
    if (m_unsent && (!m_moving || now - m_lastSent >= SendSeconds)) {
        m_lastSent = now;
        m_unsent = false;
        SendPlace();
    }
}

void KeyboardBinder::SetMoving(bool moving) {
    if (moving == m_moving) return;
    m_moving = moving;
    const auto& me = GlobalData::Instance().Me;
    if (!me || !me->Avatar) return;
    if (moving)
        me->Avatar->StartMove();
    else
        me->Avatar->StopMove();
}

void KeyboardBinder::SendPlace() {
    const auto& me = GlobalData::Instance().Me;
    if (!me) return;
    me->CurrentDirection = Transform().Euler();
    me->SendStartMove(Transform().Position(), EWalkAction::None);
    me->CurrentPosition = Transform().Position();
}

void KeyboardBinder::OnAfterFrame() {
    if (!m_camera) m_camera = Owner().GetComponentBelow<engine::Camera>();
    if (!m_camera) return;
    const engine::Quaternion view = engine::Quaternion::Euler({0, m_view, 0});
    m_camera->Transform().SetPosition(Transform().Position() + view * CameraPlace);
    m_camera->Transform().LookAt(Transform().Position() + Sight);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
