#pragma once

#include "engine/scene/Layers.h"
#include "engine/ui/events/RayCaster.h"

namespace engine {

/// Lets pointers touch things with colliders, as the camera on its object sees them.
class PhysicsRayCaster : public ui::RayCaster {
public:
    /// A bit for each layer that takes pointers.
    uint32_t eventMask = layers::All;

    /// Nearest first; distances count from the camera's near plane, like those on canvases.
    void Cast(const ui::PointerData& pointer, std::vector<ui::RaycastResult>& results) override;
    Camera* EventCamera() const override;

    BOOST_DESCRIBE_CLASS(PhysicsRayCaster, (ui::RayCaster), (eventMask), (), ())
};

}  // namespace engine
