#pragma once

#include <vector>

#include "engine/physics/Physics.h"
#include "engine/render/LineRenderer.h"

namespace Telvo::APPFramework::InputSDK {

/// The arc with which the user aims a teleport: the path of an object thrown from the hand, up to the first
/// thing that it hits. The arc is drawn as dashes that move along it.
class TeleportArc : public engine::Component {
public:
    /// Number of time steps in which the path is traced. Also the maximum number of dashes.
    int32_t segmentCount = 60;
    float thickness = 0.01f;
    /// Lengths in seconds of flight, since the arc is the path of a thrown object. `arcDuration`: length of
    /// the whole arc. `segmentBreak`: length of the gap between two dashes.
    float arcDuration = 3, segmentBreak = 0.025f;
    /// Speed of the dashes along the arc. 1 is the speed of the thrown object whose path the arc shows.
    float arcSpeed = 0.2f;
    engine::Asset<engine::Material> material;
    /// Bit mask of the layers that stop the arc.
    uint32_t traceLayerMask = 0;

    /// Sets the path: that of an object thrown from `position`. If the hand points too high for a teleport,
    /// DrawArc() draws only the beginning of the arc.
    void SetArcData(engine::Vector3 position, engine::Vector3 velocity, bool gravity, bool pointsTooHigh);
    engine::Vector3 GetArcPositionAtTime(float time) const;

    virtual void Show();
    virtual void Hide();
    /// Draws the arc. Returns whether it hits something, and stores the hit in `hitInfo`.
    virtual bool DrawArc(engine::RayHit& hitInfo);
    virtual void SetColor(engine::Colour color);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(TeleportArc, (engine::Component),
                         (segmentCount, thickness, arcDuration, segmentBreak, arcSpeed, material,
                          traceLayerMask),
                         (), ())

protected:
    /// Hit time of an arc that hits nothing.
    static constexpr float Never = engine::physics::Unbounded;

    /// Finds the first hit that stops the arc. `passes` returns whether the arc passes through a hit.
    template <typename Passes>
    bool Trace(const engine::Ray& ray, float length, engine::RayHit& hit, Passes&& passes) const;
    float StepTime() const { return arcDuration / static_cast<float>(segmentCount); }

    /// `arcInvalid`: whether the hand points so high that the user can't teleport.
    bool showArc = true, arcInvalid = false;

private:
    void CreateLineRendererObjects();
    float FindProjectileCollision(engine::RayHit& hitInfo) const;
    void DrawDashes(float dashStart, float hitTime);
    void DrawArcSegment(size_t index, float startTime, float endTime);
    void HideLineSegments(size_t first);

    std::vector<engine::Ref<engine::LineRenderer>> m_lines;
    /// When the dashes last started at the hand.
    double m_dashStartTime = 0;
    /// The values for which `m_lines` was created.
    float m_builtThickness = 0;
    int32_t m_builtSegmentCount = 0;
    engine::Vector3 m_start, m_startVelocity;
    bool m_hasGravity = true;
    engine::Ref<engine::SceneObject> m_lineParent;
};

/// Finds the nearest hit that stops a straight piece of the arc. `passes` returns whether the arc passes
/// through a hit.
template <typename Passes>
bool TeleportArc::Trace(const engine::Ray& ray, float length, engine::RayHit& hit, Passes&& passes) const {
    // Search slightly further, so that no collider is missed between two pieces of the arc.
    constexpr float Beyond = 1e-3f;  // metres
    for (const engine::RayHit& candidate :
         engine::physics::RaycastAll(ray, length + Beyond, traceLayerMask)) {
        if (passes(candidate)) continue;
        hit = candidate;
        return true;
    }
    return false;
}

}  // namespace Telvo::APPFramework::InputSDK
