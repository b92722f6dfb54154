#pragma once

#include "engine/ui/Canvas.h"

// A headset has no screen to draw a UI on. These functions place canvases in the world instead, like a wall
// in front of the user.

namespace Telvo::Zuzi::QEL::UI::headset {

/// Turns a screen canvas into one in the world, sized so that all of it is in view from three metres away. It
/// gets fewer canvas units than on a screen, so that texts are large enough to read. Doesn't move the canvas.
void MakeWorldCanvas(engine::ui::Canvas& canvas);
/// Returns the point `distance` metres in front of the head, at eye height.
engine::Vector3 PointInFrontOf(const engine::Transform& head, float distance);
/// Places `ui`, which is a canvas or its parent, in front of the head: upright, at eye height, `distance`
/// metres away and facing the user. Returns its new position.
engine::Vector3 PlaceInFrontOf(engine::Transform& ui, const engine::Transform& head, float distance);
/// Places the layer of the toasts in front of the user, nearer than all windows and the keyboard, which could
/// hide it otherwise. Scales the layer so that it looks as large as it would `distance` metres away.
void PlaceToasts(engine::Transform& layer, const engine::Transform& head, float distance);
/// Creates the on-screen keyboard, whose keys the user presses with the lasers of the controllers. It's
/// hidden until a text field needs it. Does nothing if there already is a keyboard.
void MakeKeyboard();
/// Places the keyboard below the UI, which is `distance` metres in front of the head. The keyboard is nearer
/// to the user than the UI, and tilted towards the eyes. Does nothing if there is no keyboard.
void PlaceKeyboard(const engine::Transform& head, float distance);

}  // namespace Telvo::Zuzi::QEL::UI::headset
