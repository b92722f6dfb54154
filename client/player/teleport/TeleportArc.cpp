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

    // Start the dashes at the hand again as soon as the whole arc is drawn.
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

void TeleportArc::OnFrame() {
    const bool isUpToDate = thickness == m_builtThickness && segmentCount == m_builtSegmentCount;
    if (isUpToDate) return;
    CreateLineRendererObjects();
    m_builtThickness = thickness;
    m_builtSegmentCount = segmentCount;
}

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
    const float step = StepTime();
    // Where the first whole dash begins.
    float start = static_cast<float>(engine::Now() - m_dashStartTime) * arcSpeed;
    // When the dashes have moved on by one dash and one gap, the picture is the same as at the beginning.
    if (start > step + segmentBreak) {
        m_dashStartTime = engine::Now();
        start = 0;
    }

    const float hitTime = FindProjectileCollision(hitInfo);
    const bool hasHit = hitTime != Never;
    if (arcInvalid) {
        // Draw only a short line at the hand.
        DrawArcSegment(0, 0, std::min(hitTime, step));
        HideLineSegments(1);
    } else if (start >= hitTime) {
        HideLineSegments(0);
    } else {
        DrawDashes(start, hitTime);
    }
    return hasHit;
}

/// Draws the arc as dashes, up to `hitTime` or to the end of the arc. The first whole dash begins at `start`.
void TeleportArc::DrawDashes(float start, float hitTime) {
    const float step = StepTime();
    size_t line = 0;

    // Draw the visible part of the dash that is just leaving the hand.
    if (start > segmentBreak) {
        DrawArcSegment(line, 0, std::min(start - segmentBreak, hitTime));
        ++line;
    }

    while (line < m_lines.size()) {
        const float end = start + step;
        const float visibleEnd = std::min({end, arcDuration, hitTime});
        DrawArcSegment(line, start, visibleEnd);
        ++line;
        const bool isLastDash = end >= arcDuration || visibleEnd >= hitTime;
        if (isLastDash) break;

        start = end + segmentBreak;
        const bool isBehindEnd = start >= hitTime || start >= arcDuration;
        if (isBehindEnd) break;
    }
    HideLineSegments(line);
}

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
