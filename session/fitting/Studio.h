#pragma once

#include "engine/render/Camera.h"

namespace Hotfix {

/// A place with lamps and a camera, where a figure can be shown without its surroundings. It's far away from
/// everything else.
///
/// The caller of Build() has to destroy the object `set`. Everything that stands on it is destroyed as well.
struct Studio {
    engine::Ref<engine::SceneObject> set;
    /// Sees only this studio. Build() leaves the camera on the floor in the middle of the studio: move it up
    /// and back to look at a figure there.
    engine::Ref<engine::Camera> camera;

    /// Builds a studio far below the spaces. Use a different `number` for each studio, so that they stand in
    /// different places.
    static Studio Build(int number);
};

}  // namespace Hotfix
