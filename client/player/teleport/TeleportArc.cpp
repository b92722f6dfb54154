#include "client/player/teleport/TeleportArc.h"

#include "client/player/teleport/TeleportRules.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::RayHit;
using engine::SceneObject;
using engine::Vector3;

// ---- The path

void TeleportArc::SetArcData(Vector3 position, Vector3 velocity, bool gravity, bool pointsTooHigh) {
    m_start = position;
    m_startVelocity = velocity;
    m_hasGravity = gravity;

    // When the whole arc appears again, let its dashes start at the hand.
    const bool becomesValid = arcInvalid && !pointsTooHigh;
    if (becomesValid) m_dashStartTime = engine::Now();
    arcInvalid = pointsTooHigh;
}

Vector3 TeleportArc::GetArcPositionAtTime(float time) const {
    const Vector3 fall = m_hasGravity ? engine::physics::Gravity : Vector3();
    return m_start + m_startVelocity * time + fall * (0.5f * time * time);
}

/// Finds the first hit along the arc. Returns after how many seconds of flight it is reached, or `Never`.
float TeleportArc::FindProjectileCollision(RayHit& hitInfo) const {
    const auto passes = [](const RayHit& hit) {
        const auto ignore = hit.Object().GetComponent<IgnoreTeleportTrace>();
        return ignore && ignore->IgnoreTeleport(hit);
    };

    hitInfo = {};
    const float step = StepTime();
    Vector3 from = m_start;
    for (int32_t i = 0; i < segmentCount; ++i) {
        const float time = step * static_cast<float>(i);
        const Vector3 to = GetArcPositionAtTime(time + step);
        const float length = engine::Distance(from, to);
        const engine::Ray ray{from, (to - from).Normalised()};
        if (Trace(ray, length, hitInfo, passes)) return time + step * (hitInfo.distance / length);
        from = to;
    }
    return Never;
}

// ---- The dashes

// All lengths along the arc are seconds of flight. A dash is StepTime() long, a gap `segmentBreak`. Dashes
// start at the hand and move along the arc `arcSpeed` times as fast as the thrown object would.

void TeleportArc::OnStarted() { m_dashStartTime = engine::Now(); }

/// Creates the lines again if their settings have changed.
void TeleportArc::OnFrame() {
    const bool isUpToDate = thickness == m_builtThickness && segmentCount == m_builtSegmentCount;
    if (isUpToDate) return;
    CreateLineRendererObjects();
    m_builtThickness = thickness;
    m_builtSegmentCount = segmentCount;
}

/// Creates a line for each dash that can be visible.
void TeleportArc::CreateLineRendererObjects() {
    if (m_lineParent) m_lineParent->Destroy();
    m_lineParent = SceneObject::Create("ArcObjects", &Owner());
    m_lines.clear();
    for (int32_t i = 0; i < segmentCount; ++i) {
        SceneObject* object = SceneObject::Create("LineRenderer_" + engine::ToText(i), m_lineParent.Get());
        const auto line = object->AddComponent<engine::LineRenderer>();
        line->SetReceivesShadows(false);
        line->SetCastsShadows(false);
        line->SetSharedMaterial(material);
        line->startWidth = line->endWidth = thickness;
        line->SetEnabled(false);
        m_lines.emplace_back(line);
    }
}

void TeleportArc::Show() {
    showArc = true;
    if (m_lines.empty()) CreateLineRendererObjects();
}

void TeleportArc::Hide() {
    if (showArc) HideLineSegments(0);
    showArc = false;
}

void TeleportArc::SetColor(engine::Colour color) {
    for (const auto& line : m_lines) {
        if (line) line->startColour = line->endColour = color;
    }
}

bool TeleportArc::DrawArc(RayHit& hitInfo) {
    const float dashLength = StepTime();
    // Where the first whole dash begins, in seconds of flight, like all positions and lengths on the arc.
    float dashStart = static_cast<float>(engine::Now() - m_dashStartTime) * arcSpeed;
    // When the dashes have moved on by one dash and one gap (`segmentBreak`), they look the same as at the
    // beginning.
    if (dashStart > dashLength + segmentBreak) {
        m_dashStartTime = engine::Now();
        dashStart = 0;
    }

    const float hitTime = FindProjectileCollision(hitInfo);
    const bool hasHit = hitTime != Never;
    if (arcInvalid) {
        // Draw only a short line at the hand.
        DrawArcSegment(/*index=*/0, /*startTime=*/0, std::min(hitTime, dashLength));
        HideLineSegments(1);
    } else if (dashStart >= hitTime) {
        // The arc ends before its first whole dash.
        HideLineSegments(0);
    } else {
        DrawDashes(dashStart, hitTime);
    }
    return hasHit;
}

/// Draws the arc as dashes, up to `hitTime` or to the end of the arc. The first whole dash begins at
/// `dashStart`.
void TeleportArc::DrawDashes(float dashStart, float hitTime) {
    const float dashLength = StepTime();
    size_t index = 0;

    // Draw what is visible of the dash before, which is just leaving the hand. It ends one gap earlier.
    if (dashStart > segmentBreak) {
        DrawArcSegment(index, /*startTime=*/0, std::min(dashStart - segmentBreak, hitTime));
        ++index;
    }

    while (index < m_lines.size()) {
        const float dashEnd = dashStart + dashLength;
        const float visibleEnd = std::min({dashEnd, arcDuration, hitTime});
        DrawArcSegment(index, dashStart, visibleEnd);
        ++index;
        const bool isLastDash = dashEnd >= arcDuration || visibleEnd >= hitTime;
        if (isLastDash) break;

        dashStart = dashEnd + segmentBreak;
        const bool isBehindArc = dashStart >= hitTime || dashStart >= arcDuration;
        if (isBehindArc) break;
    }
    HideLineSegments(/*first=*/index);
}

/// Draws the arc between two times as a straight line, with the line renderer `index`.
void TeleportArc::DrawArcSegment(size_t index, float startTime, float endTime) {
    if (index >= m_lines.size() || !m_lines[index]) return;
    m_lines[index]->SetEnabled(true);
    m_lines[index]->SetPoints({GetArcPositionAtTime(startTime), GetArcPositionAtTime(endTime)});
}

void TeleportArc::HideLineSegments(size_t first) {
    for (size_t i = first; i < m_lines.size(); ++i) {
        if (m_lines[i]) m_lines[i]->SetEnabled(false);
    }
}

}  // namespace Telvo::APPFramework::InputSDK
