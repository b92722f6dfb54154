#pragma once

#include <vector>

#include "engine/physics/Physics.h"
#include "engine/render/LineRenderer.h"

namespace Telvo::APPFramework::InputSDK {

/// The way of a thing that is thrown from the hand: where it first meets something, drawn as dashes that
/// crawl along.
class TeleportArc : public engine::Component {
public:
    /// Steps in time, each a dash at most.
    int32_t segmentCount = 60;
    float thickness = 0.01f;
    /// Seconds of flight, and of the gaps between dashes.
    float arcDuration = 3, segmentBreak = 0.025f;
    /// Seconds of flight that the dashes crawl in a second.
    float arcSpeed = 0.2f;
    engine::Asset<engine::Material> material;
    /// A bit for each layer that stops it.
    uint32_t traceLayerMask = 0;

    void SetArcData(engine::Vector3 position, engine::Vector3 velocity, bool gravity, bool pointerAtBadAngle);
    engine::Vector3 GetArcPositionAtTime(float time) const;

    virtual void Show();
    virtual void Hide();
    /// Whether it meets something, and what.
    virtual bool DrawArc(engine::RayHit& hitInfo);
    virtual void SetColor(engine::Colour color);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TeleportArc, (engine::Component),
                         (segmentCount, thickness, arcDuration, segmentBreak, arcSpeed, material,
                          traceLayerMask),
                         (), ())

protected:
    /// What a hit time says when nothing is met.
    static constexpr float Never = engine::physics::Unbounded;

    /// The first thing on the ray that `passes` doesn't let through. It looks a little beyond the end: nothing
    /// may lie hidden between two pieces of the way.
    template <typename Passes>
    bool Trace(const engine::Ray& ray, float length, engine::RayHit& hit, Passes&& passes) const;
    float StepTime() const { return arcDuration / static_cast<float>(segmentCount); }

    bool showArc = true, arcInvalid = false;

private:
    void CreateLineRendererObjects();
    float FindProjectileCollision(engine::RayHit& hitInfo) const;
    void DrawArcSegment(size_t index, float startTime, float endTime);
    void HideLineSegments(size_t first);

    std::vector<engine::Ref<engine::LineRenderer>> lineRenderers;
    double arcTimeOffset = 0;
    float prevThickness = 0;
    int32_t prevSegmentCount = 0;
    engine::Vector3 startPos, projectileVelocity;
    bool useGravity = true;
    engine::Ref<engine::SceneObject> arcObjectsTransfrom;
};

template <typename Passes>
bool TeleportArc::Trace(const engine::Ray& ray, float length, engine::RayHit& hit, Passes&& passes) const {
    constexpr float Beyond = 1e-3f;  // metres
    for (const engine::RayHit& met : engine::physics::RaycastAll(ray, length + Beyond, traceLayerMask)) {
        if (passes(met)) continue;
        hit = met;
        return true;
    }
    return false;
}

}  // namespace Telvo::APPFramework::InputSDK
