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

bool LetsArcPass(const RayHit& hit) { return bool(hit.Object().GetComponent<IgnoreTeleportTrace>()); }

/// An arc that hits `wall` bends to the ground. Returns a point above the place where it ends there, or
/// std::nullopt if the wall's `reflectPoint` is missing.
std::optional<Vector3> FindPointAboveEnd(const TeleportReflection& wall, const RayHit& hit) {
    using Type = TeleportReflection::ReflectType;
    if (wall.reflectType == Type::Foot) return hit.point + hit.normal * wall.reflectDist;
    if (wall.reflectType == Type::Point && wall.reflectPoint) return wall.reflectPoint->Position();
    engine::LogWarning("cannot find reflect point!");
    return std::nullopt;
}

}  // namespace

// ---- The stick, which draws the arc

/// Returns the ControllerStick that draws the arc, or null if there is none.
engine::Maybe<ControllerStick> TeleportLaserPointer::FindArcStick() {
    // Find the stick on first use, since Show() may be called before OnStarted().
    if (!m_controllerStick)
        m_controllerStick = Owner().GetComponentBelow<ControllerStick>(/*withInactive=*/true);
    return m_controllerStick.Get();
}

void TeleportLaserPointer::OnStarted() {
    if (const auto stick = FindArcStick()) stick->useLocalPos = false;
}

void TeleportLaserPointer::Show() {
    showArc = true;
    if (const auto stick = FindArcStick()) stick->Owner().SetActive(true);
}

void TeleportLaserPointer::Hide() {
    const auto stick = FindArcStick();
    if (showArc && stick) stick->Owner().SetActive(false);
    showArc = false;
}

void TeleportLaserPointer::SetColor(engine::Colour color) {
    const auto stick = FindArcStick();
    const auto renderer = stick ? stick->GetComponent<engine::Renderer>() : nullptr;
    if (!renderer) return;
    if (const auto stickMaterial = renderer->OwnMaterial()) stickMaterial->SetColour("_Color", color);
}

// ---- The path

/// Finds the arc's path, which the ControllerStick then draws. A TeleportReflection bends it back to the
/// ground. Returns whether the arc ends at a hit, which is then in `hitInfo`.
bool TeleportLaserPointer::DrawArc(RayHit& hitInfo) {
    const bool hasHit = FindKeyPoints(hitInfo) != Never;
    // A wall doesn't bend the arc of a hand that points too high.
    if (!hasHit || arcInvalid) return hasHit;

    const auto wall = hitInfo.Object().GetComponent<TeleportReflection>();
    if (!wall) return true;
    return BendToGround(*wall, hitInfo);
}

/// Fills `m_keyPoints`, through which the ControllerStick draws the arc, up to the first hit. Returns after
/// how many seconds of flight this hit is reached, or `Never`.
float TeleportLaserPointer::FindKeyPoints(RayHit& hitInfo) {
    hitInfo = {};
    const float step = StepTime();
    m_keyPoints.assign(1, GetArcPositionAtTime(0));
    for (int32_t i = 0; i < segmentCount; ++i) {
        const float time = step * static_cast<float>(i);
        const Vector3 from = m_keyPoints.back(), to = GetArcPositionAtTime(time + step);
        const float length = engine::Distance(from, to);
        if (Trace({from, (to - from).Normalised()}, length, hitInfo, &LetsArcPass)) {
            m_keyPoints.push_back(hitInfo.point);
            return time + step * (hitInfo.distance / length);
        }
        m_keyPoints.push_back(to);
    }
    return Never;
}

/// Continues the arc from `wall` to the ground, and replaces the hit on the wall in `hitInfo` by that on the
/// ground. Returns false if there's no ground, or if the wall's `reflectPoint` is missing.
bool TeleportLaserPointer::BendToGround(const TeleportReflection& wall, RayHit& hitInfo) {
    const std::optional<Vector3> pointAboveEnd = FindPointAboveEnd(wall, hitInfo);
    if (!pointAboveEnd) return false;

    // Start the ray to the ground slightly higher. If the user aims at the foot of the wall, the ray would
    // otherwise start inside the floor's collider and miss it.
    const Vector3 lift{0, 0.1f, 0};
    const engine::Ray down{lift + *pointAboveEnd, -Vector3::Up()};
    const RayHit wallHit = hitInfo;
    hitInfo = {};
    const bool hasGround = Trace(down, engine::physics::Unbounded, hitInfo, &LetsArcPass);
    if (!hasGround) return false;

    AddCurve(wallHit.point, wallHit.normal, hitInfo.point);
    return true;
}

/// Adds a curve from a point on a wall, the last of the key points, to a point on the ground.
void TeleportLaserPointer::AddCurve(Vector3 wallPoint, Vector3 wallNormal, Vector3 ground) {
    // The curve bulges away from the wall, but never rises above the point where the arc hit the wall.
    const Vector3 alongWall = Quaternion::AngleAxis(90, Vector3::Up()) * wallNormal;
    const Vector3 away = engine::Cross(ground - wallPoint, alongWall).Normalised();
    Vector3 middle = (wallPoint + ground) / 2 + away * m_curveCoefficient;
    middle.y = std::min(middle.y, wallPoint.y);
    m_bezier.m_ctrlPoints = {wallPoint, middle, ground};
    for (int32_t i = 1; i <= m_bezierKeyPointCount; ++i) {
        const float share = static_cast<float>(i) / static_cast<float>(m_bezierKeyPointCount);
        m_keyPoints.push_back(m_bezier.GetPos(share));
    }
}

}  // namespace Telvo::APPFramework::InputSDK
