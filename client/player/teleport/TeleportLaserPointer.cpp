#include "client/player/teleport/TeleportLaserPointer.h"

#include <optional>

#include "client/player/teleport/TeleportReflection.h"
#include "client/player/teleport/TeleportRules.h"
#include "engine/base/Log.h"

namespace Telvo::APPFramework::InputSDK {

using engine::Quaternion;
using engine::RayHit;
using engine::Vector3;

namespace {

bool IsIgnored(const RayHit& hit) { return bool(hit.Object().GetComponent<IgnoreTeleportTrace>()); }

/// Returns the point above the place where an arc has to end that hits `wall` at `hit`. Returns std::nullopt
/// if the wall lacks its `reflectPoint`.
std::optional<Vector3> FindReflectPoint(const TeleportReflection& wall, const RayHit& hit) {
    using Type = TeleportReflection::ReflectType;
    if (wall.reflectType == Type::Foot) return hit.point + hit.normal * wall.reflectDist;
    if (wall.reflectType == Type::Point && wall.reflectPoint) return wall.reflectPoint->Position();
    engine::LogWarning("cannot find reflect point!");
    return std::nullopt;
}

}  // namespace

// ---- The stick

engine::Maybe<ControllerStick> TeleportLaserPointer::Stick() {
    // Find the stick on first use, since Show() may be called before OnStarted().
    if (!m_controllerStick)
        m_controllerStick = Owner().GetComponentBelow<ControllerStick>(/*withInactive=*/true);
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
    if (!renderer) return;
    if (const auto stickMaterial = renderer->OwnMaterial()) stickMaterial->SetColour("_Color", color);
}

// ---- The path

bool TeleportLaserPointer::DrawArc(RayHit& hitInfo) {
    const bool hasHit = FindKeyPoints(hitInfo) != Never;
    if (!hasHit || arcInvalid) return hasHit;

    const auto wall = hitInfo.Object().GetComponent<TeleportReflection>();
    if (!wall) return true;
    return Reflect(*wall, hitInfo);
}

/// Fills `m_keyPoints` with the points of the arc, up to the first hit. Returns after how many seconds of
/// flight this hit is reached, or `Never`.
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
    const std::optional<Vector3> reflectPoint = FindReflectPoint(wall, hitInfo);
    if (!reflectPoint) return false;

    // Start the ray to the ground slightly higher. If the user aims at the foot of the wall, the ray would
    // otherwise start inside the floor's collider and miss it.
    const Vector3 lift{0, 0.1f, 0};
    const engine::Ray down{lift + *reflectPoint, -Vector3::Up()};
    const RayHit wallHit = hitInfo;
    hitInfo = {};
    const bool hasGround = Trace(down, engine::physics::Unbounded, hitInfo, &IsIgnored);
    if (!hasGround) return false;

    AddCurve(wallHit.point, wallHit.normal, hitInfo.point);
    return true;
}

/// Adds the points of a curve from a point on a wall to a point on the ground. `normal`: the wall's normal.
void TeleportLaserPointer::AddCurve(Vector3 wallPoint, Vector3 normal, Vector3 ground) {
    // The curve bends away from the wall, but never rises above the point where the arc hit the wall.
    const Vector3 sideways = Quaternion::AngleAxis(90, Vector3::Up()) * normal;
    const Vector3 away = engine::Cross(ground - wallPoint, sideways).Normalised();
    Vector3 middle = (wallPoint + ground) / 2 + away * m_curveCoefficient;
    middle.y = std::min(middle.y, wallPoint.y);
    m_bezier.m_ctrlPoints = {wallPoint, middle, ground};
    for (int32_t i = 1; i <= m_bezierKeyPointCount; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(m_bezierKeyPointCount);
        m_keyPoints.push_back(m_bezier.GetPos(share));
    }
}

}  // namespace Telvo::APPFramework::InputSDK
