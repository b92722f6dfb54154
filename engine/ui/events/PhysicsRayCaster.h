#pragma once

#include "engine/scene/Layers.h"
#include "engine/ui/events/RayCaster.h"

namespace engine {

/// Finds the objects with colliders that are under a pointer. The camera on the same object as this component
/// turns the pointer's position into a ray.
class PhysicsRayCaster : public ui::RayCaster {
public:
    /// Bit mask of the layers that pointers can hit.
    uint32_t eventMask = layers::All;

    /// Adds all hits, nearest first. Distances are measured from the camera's near plane, like those of
    /// widgets, so that both can be compared.
    void Cast(const ui::PointerData& pointer, std::vector<ui::RaycastResult>& results) override;
    Camera* EventCamera() const override;

    BOOST_DESCRIBE_CLASS(PhysicsRayCaster, (ui::RayCaster), (eventMask), (), ())
};

}  // namespace engine
