#pragma once

#include <vector>

#include "engine/scene/SceneObject.h"
#include "engine/ui/events/PointerData.h"

namespace engine::ui {

/// Base class of components that find what is under a pointer, on canvases or among objects with colliders.
class RayCaster : public Component {
public:
    /// Adds everything under the pointer to `results`, from front to back.
    virtual void Cast(const PointerData& pointer, std::vector<RaycastResult>& results) = 0;
    /// Returns the camera that turns pointer positions into rays; null for an overlay.
    virtual Camera* EventCamera() const { return nullptr; }
    /// Results of ray casters with a higher priority come first, whatever their distance. Overlays have the
    /// highest, then canvases that are drawn in front of the world.
    virtual int Priority() const { return 0; }

    /// Returns all enabled ray casters, in the order in which they were enabled.
    static const std::vector<RayCaster*>& All();

    BOOST_DESCRIBE_CLASS(RayCaster, (Component), (), (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

/// Finds the widgets under a pointer, on one canvas and on those nested in it. This component must be on the
/// object of the outermost canvas. Ignores widgets that are clipped away or seen from behind, that aren't
/// raycast targets, or that are in a group that lets pointers through.
class GraphicRayCaster : public RayCaster {
public:
    void Cast(const PointerData& pointer, std::vector<RaycastResult>& results) override;
    /// Like Cast(), but for a pointer with its own camera `eye`, such as a laser. If `eye` is null, the
    /// pointer is on the screen and only hits overlays.
    void CastFrom(Camera* eye, const PointerData& pointer, std::vector<RaycastResult>& results);
    Camera* EventCamera() const override;
    int Priority() const override;

    BOOST_DESCRIBE_CLASS(GraphicRayCaster, (RayCaster), (), (), ())
};

}  // namespace engine::ui
