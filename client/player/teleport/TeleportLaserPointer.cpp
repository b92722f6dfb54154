#include "client/player/teleport/TeleportLaserPointer.h"

#include "client/player/teleport/TeleportReflection.h"
#include "client/player/teleport/TeleportRules.h"
#include "engine/base/Log.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Quaternion;
using engine::RayHit;
using engine::Vector3;

namespace {

bool IsIgnored(const RayHit& hit) { return bool(hit.Object().GetComponent<IgnoreTeleportTrace>()); }

}  // namespace

// ---- The stick

engine::Maybe<ControllerStick> TeleportLaserPointer::Stick() {
    // Find the stick on first use, since Show() may be called before OnStarted().
    if (!m_controllerStick) m_controllerStick = Owner().GetComponentBelow<ControllerStick>(true);
    return m_controllerStick.Get();
}

void TeleportLaserPointer::OnStarted() {
    if (const auto stick = Stick()) stick->useLocalPos = false;
}

void TeleportLaserPointer::Show() {
    showArc = true;
    if (const auto stick = Stick()) stick->Owner().SetActive(true);
}

void TeleportLaserPointer::Hide() {
    const auto stick = Stick();
    if (showArc && stick) stick->Owner().SetActive(false);
    showArc = false;
}

void TeleportLaserPointer::SetColor(engine::Colour color) {
    const auto stick = Stick();
    const auto renderer = stick ? stick->GetComponent<engine::Renderer>() : nullptr;
    if (const auto own = renderer ? renderer->OwnMaterial() : nullptr) own->SetColour("_Color", color);
}

// ---- The path

bool TeleportLaserPointer::DrawArc(RayHit& hitInfo) {
    const float hitTime = FindKeyPoints(hitInfo);
    const auto wall =
        !arcInvalid && hitTime != Never ? hitInfo.Object().GetComponent<TeleportReflection>() : nullptr;
    return wall ? Reflect(*wall, hitInfo) : hitTime != Never;
}

float TeleportLaserPointer::FindKeyPoints(RayHit& hitInfo) {
    hitInfo = {};
    const float step = StepTime();
    m_keyPoints.assign(1, GetArcPositionAtTime(0));
    for (int32_t i = 0; i < segmentCount; ++i) {
        const float time = step * static_cast<float>(i);
        const Vector3 from = m_keyPoints.back(), to = GetArcPositionAtTime(time + step);
        const float length = engine::Distance(from, to);
        if (Trace({from, (to - from).Normalised()}, length, hitInfo, &IsIgnored)) {
            m_keyPoints.push_back(hitInfo.point);
            return time + step * (hitInfo.distance / length);
        }
        m_keyPoints.push_back(to);
    }
    return Never;
}

bool TeleportLaserPointer::Reflect(const TeleportReflection& wall, RayHit& hitInfo) {
    using Type = TeleportReflection::ReflectType;
    const Vector3 met = hitInfo.point, normal = hitInfo.normal;
    const bool foot = wall.reflectType == Type::Foot;
    if (!foot && (wall.reflectType != Type::Point || !wall.reflectPoint)) {
        engine::LogWarning("cannot find reflect point!");
        return false;
    }
    // Start the ray to the ground slightly higher. If the user aims at the foot of the wall, the ray would
    // otherwise start inside the floor's collider and miss it.
    const Vector3 lift{0, 0.1f, 0};
    const Vector3 above = lift + (foot ? met + normal * wall.reflectDist : wall.reflectPoint->Position());
    hitInfo = {};
    if (!Trace({above, -Vector3::Up()}, engine::physics::Unbounded, hitInfo, &IsIgnored)) return false;

    // The curve bends away from the wall, but never rises above the point where the arc hit the wall.
    const Vector3 ground = hitInfo.point;
    const Vector3 sideways = Quaternion::AngleAxis(90, Vector3::Up()) * normal;
    const Vector3 away = engine::Cross(ground - met, sideways).Normalised();
    Vector3 middle = (met + ground) / 2 + away * m_curveCoefficient;
    middle.y = std::min(middle.y, met.y);
    m_bezier.m_ctrlPoints = {met, middle, ground};
    for (int32_t i = 1; i <= m_bezierKeyPointCount; ++i) {
        m_keyPoints.push_back(
            m_bezier.GetPos(static_cast<float>(i) / static_cast<float>(m_bezierKeyPointCount)));
    }
    return true;
}

}  // namespace Telvo::APPFramework::InputSDK
