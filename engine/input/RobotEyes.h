#pragma once

#include "engine/base/Vector.h"
#include "engine/scene/SceneObject.h"

namespace engine::ui::eyes {

// These functions find out whether a user can really see an object on a canvas, or any of its children.
// IsVisible() draws the canvas with the object and without it, and compares the two pictures.

/// Returns the part of the main camera's view that the user sees, in pixels of the screen. A StereoView draws
/// an image for each eye side by side, each half as wide as the screen. So with a StereoView, the user only
/// sees the middle half.
Rectangle VisibleArea();
/// Returns whether the object is on an overlay canvas, which is drawn over the world.
bool IsOnOverlay(const SceneObject& object);
/// Returns whether the user can see the object. This is slow, because it draws two small pictures. The
/// pictures only show canvases, so an object in the world never counts as covering anything.
bool IsVisible(const SceneObject& object);
/// Returns whether the object has no visible graphics, for example because it only receives touches.
bool HasNoGraphics(const SceneObject& object);
/// Returns what hides `object`, or null if nothing on a canvas does.
Maybe<SceneObject> WhatHides(const SceneObject& object);

}  // namespace engine::ui::eyes
