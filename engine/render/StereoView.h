#pragma once

#include "engine/render/Camera.h"

namespace engine {

/// Makes the camera on its object draw two views side by side, one for each eye.
class StereoView : public Component {
public:
    /// The cameras of the two eyes. They keep their own positions and ImageHooks; all other settings are
    /// copied from the camera on this object. Leave them disabled.
    Ref<Camera> left, right;

    /// Draws with the cameras of the two eyes instead of `camera`.
    void Draw(const Camera& camera) const;

    BOOST_DESCRIBE_CLASS(StereoView, (Component), (left, right), (), ())
};

}  // namespace engine
