#pragma once

#include "engine/render/Camera.h"

namespace Hotfix {

/// A place far from everything else, where lamps and a camera wait for a figure.
///
/// Whoever builds one destroys the set, and all that stands on it goes along.
struct Studio {
    engine::Ref<engine::SceneObject> set;
    /// Before the middle of the set, on its floor. It sees nothing but the set.
    engine::Ref<engine::Camera> camera;

    /// Each `number` has a place of its own.
    static Studio Build(int number);
};

}  // namespace Hotfix
