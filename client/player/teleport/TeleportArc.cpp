#include "client/player/teleport/TeleportArc.h"

#include "client/player/teleport/TeleportRules.h"
#include "engine/scene/Application.h"

namespace Telvo::APPFramework::InputSDK {

using engine::RayHit;
using engine::SceneObject;
using engine::Vector3;

// ---- The path

void TeleportArc::SetArcData(Vector3 position, Vector3 velocity, bool gravity, bool pointerAtBadAngle) {
    startPos = position;
    projectileVelocity = velocity;
    useGravity = gravity;
    if (arcInvalid && !pointerAtBadAngle) arcTimeOffset = engine::Now();
    arcInvalid = pointerAtBadAngle;
}

Vector3 TeleportArc::GetArcPositionAtTime(float time) const {
    const Vector3 fall = useGravity ? engine::physics::Gravity : Vector3();
    return startPos + projectileVelocity * time + fall * (0.5f * time * time);
}

float TeleportArc::FindProjectileCollision(RayHit& hitInfo) const {
    hitInfo = {};
    const float step = StepTime();
    Vector3 from = startPos;
    for (int32_t i = 0; i < segmentCount; ++i) {
        const float time = step * static_cast<float>(i);
        const Vector3 to = GetArcPositionAtTime(time + step);
        const float length = engine::Distance(from, to);
        const bool met = Trace({from, (to - from).Normalised()}, length, hitInfo, [](const RayHit& hit) {
            const auto mark = hit.Object().GetComponent<IgnoreTeleportTrace>();
            return mark && mark->IgnoreTeleport(hit);
        });
        if (met) return time + step * (hitInfo.distance / length);
        from = to;
    }
    return Never;
}

// ---- The dashes

void TeleportArc::OnStarted() { arcTimeOffset = engine::Now(); }

void TeleportArc::OnFrame() {
    if (thickness == prevThickness && segmentCount == prevSegmentCount) return;
    CreateLineRendererObjects();
    prevThickness = thickness;
    prevSegmentCount = segmentCount;
}

void TeleportArc::CreateLineRendererObjects() {
    if (arcObjectsTransfrom) arcObjectsTransfrom->Destroy();
    arcObjectsTransfrom = SceneObject::Create("ArcObjects", &Owner());
    lineRenderers.clear();
    for (int32_t i = 0; i < segmentCount; ++i) {
        SceneObject* object =
            SceneObject::Create("LineRenderer_" + engine::ToText(i), arcObjectsTransfrom.Get());
        const auto line = object->AddComponent<engine::LineRenderer>();
        line->SetReceivesShadows(false);
        line->SetCastsShadows(false);
        line->SetSharedMaterial(material);
        line->startWidth = line->endWidth = thickness;
        line->SetEnabled(false);
        lineRenderers.emplace_back(line);
    }
}

void TeleportArc::Show() {
    showArc = true;
    if (lineRenderers.empty()) CreateLineRendererObjects();
}

void TeleportArc::Hide() {
    if (showArc) HideLineSegments(0);
    showArc = false;
}

void TeleportArc::SetColor(engine::Colour color) {
    for (const auto& line : lineRenderers) {
        if (line) line->startColour = line->endColour = color;
    }
}

bool TeleportArc::DrawArc(RayHit& hitInfo) {
    const float step = StepTime();
    float start = static_cast<float>(engine::Now() - arcTimeOffset) * arcSpeed;
    if (start > step + segmentBreak) {
        arcTimeOffset = engine::Now();
        start = 0;
    }
    const float hitTime = FindProjectileCollision(hitInfo);
    if (arcInvalid) {
        DrawArcSegment(0, 0, std::min(hitTime, step));
        HideLineSegments(1);
        return hitTime != Never;
    }
    size_t line = 0;
    if (start >= hitTime) {
        HideLineSegments(0);
        return true;
    }
    // Draw the visible part of the dash that is just leaving the hand.
    if (start > segmentBreak) DrawArcSegment(line++, 0, std::min(start - segmentBreak, hitTime));
    while (line < lineRenderers.size()) {
        const float end = start + step, last = std::min({end, arcDuration, hitTime});
        DrawArcSegment(line++, start, last);
        if (end >= arcDuration || last >= hitTime) break;
        start = end + segmentBreak;
        if (start >= hitTime || start >= arcDuration) break;
    }
    HideLineSegments(line);
    return hitTime != Never;
}

void TeleportArc::DrawArcSegment(size_t index, float startTime, float endTime) {
    if (index >= lineRenderers.size() || !lineRenderers[index]) return;
    lineRenderers[index]->SetEnabled(true);
    lineRenderers[index]->SetPoints({GetArcPositionAtTime(startTime), GetArcPositionAtTime(endTime)});
}

void TeleportArc::HideLineSegments(size_t first) {
    for (size_t i = first; i < lineRenderers.size(); ++i) {
        if (lineRenderers[i]) lineRenderers[i]->SetEnabled(false);
    }
}

}  // namespace Telvo::APPFramework::InputSDK
