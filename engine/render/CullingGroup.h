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

/// Watches spheres for somebody who draws coarser what is far away: which of them a camera has in view, and
/// in which band of distances from a place each one lies. Tells only what changed.
class CullingGroup {
public:
    struct Change {
        size_t sphere;
        bool visible;
        /// 0 below the first limit.
        int band;
    };
    std::function<void(const Change&)> changed;

    Ref<Camera> camera;
    Ref<Transform> reference;
    /// Where one band ends and the next begins, in rising order.
    std::vector<float> limits;

    /// Looks at all spheres, once a frame. Without the camera nothing is told.
    void Update(std::span<const Sphere> spheres);
    /// All are news again: the numbers mean other spheres now.
    void Forget() { m_states.clear(); }

private:
    struct State {
        bool visible = false;
        int band = -1;
        bool operator==(const State&) const = default;
    };
    std::vector<State> m_states;
};

}  // namespace engine
