#pragma once

#include <functional>
#include <span>
#include <vector>

#include "engine/render/Camera.h"

namespace engine {

struct Sphere {
    Vector3 centre;
    float radius = 0;
};

/// Calls `changed` for each sphere that enters or leaves the camera's view, or that moves into another band
/// of distances from `reference`. Use it to draw distant objects in less detail, for example.
class CullingGroup {
public:
    struct Change {
        size_t sphere;
        bool visible;
        /// Index of the band of distances in which the sphere lies; band 0 ends at the first of the `limits`.
        int band;
    };
    std::function<void(const Change&)> changed;

    Ref<Camera> camera;
    Ref<Transform> reference;
    /// Distances at which one band ends and the next begins, in ascending order.
    std::vector<float> limits;

    /// Checks all spheres. Call this once a frame. Does nothing while `camera` or `reference` is null.
    void Update(std::span<const Sphere> spheres);
    /// Makes the next Update() report all spheres. Call this when their indices have changed.
    void Reset() { m_states.clear(); }

private:
    struct State {
        bool visible = false;
        int band = -1;
        bool operator==(const State&) const = default;
    };
    std::vector<State> m_states;
};

}  // namespace engine
