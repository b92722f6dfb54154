#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"
#include "engine/ui/events/PointerData.h"

namespace engine::ui {

/// Finds what lies under a pointer: the base of the casters for canvases and for things with colliders.
class RayCaster : public Component {
public:
    /// Appends what is hit, nearest or topmost first.
    virtual void Cast(const PointerData& pointer, std::vector<RaycastResult>& results) = 0;
    /// None for what lies on the screen itself.
    virtual Camera* EventCamera() const { return nullptr; }
    /// Whose results come first, whatever their distance: overlays lie over everything, and what is in front,
    /// over all else in the world.
    virtual int Priority() const { return 0; }

    /// Enabled ones, in the order enabled.
    static const std::vector<RayCaster*>& All();

    BOOST_DESCRIBE_CLASS(RayCaster, (Component), (), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

/// Finds the graphics of the canvas on its object. Those that are clipped away, that aren't ray-cast targets,
/// or that a group lets pointers through are left out, and so is what is seen from behind.
class GraphicRayCaster : public RayCaster {
public:
    void Cast(const PointerData& pointer, std::vector<RaycastResult>& results) override;
    /// For a pointer that looks through a camera of its own; none means that of the screen.
    void CastFrom(Camera* eye, const PointerData& pointer, std::vector<RaycastResult>& results);
    Camera* EventCamera() const override;
    int Priority() const override;

    BOOST_DESCRIBE_CLASS(GraphicRayCaster, (RayCaster), (), (), ())
};

}  // namespace engine::ui
