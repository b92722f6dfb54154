#pragma once

#include "engine/render/Camera.h"

namespace engine {

/// Draws what the camera on its object sees once for each eye, side by side, in place of the one picture.
class StereoView : public Component {
public:
    /// Their places and their image hooks count; all else they take over from the camera. They stay disabled.
    Ref<Camera> left, right;

    void Draw(const Camera& camera) const;

    BOOST_DESCRIBE_CLASS(StereoView, (Component), (left, right), (), ())
};

}  // namespace engine
