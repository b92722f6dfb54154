#pragma once

#include "engine/base/Vector.h"
#include "engine/scene/SceneObject.h"

namespace engine::ui::eyes {

// What somebody who looks at the screen would see of an object on a canvas, and of all below it. The picture
// itself tells: it is drawn with the object and without it.

/// The part of the main camera's view that somebody sees, in pixels of the screen. Where each eye has a
/// picture of its own, that is half as wide.
Rectangle View();
/// On a canvas that lies over the picture of the world.
bool LiesOnScreen(const SceneObject& object);
/// Costs two small pictures, which show canvases only: solid things before it don't count.
bool See(const SceneObject& object);
/// An area that only takes fingers: there is nothing to be seen.
bool IsBare(const SceneObject& object);
/// What is in the way of one that can't be seen; none when nothing on a canvas is.
Maybe<SceneObject> WhatHides(const SceneObject& object);

}  // namespace engine::ui::eyes
