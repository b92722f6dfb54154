#pragma once

#include "engine/ui/Canvas.h"

// In a headset nothing lies over the screen: what is made for one stands in the world, as a wall before the
// user.

namespace Telvo::Zuzi::QEL::UI::headset {

/// Turns a canvas made for the screen into a wall that the eye takes in from three metres away. It has less
/// room than a screen, so that its texts can be read. It stays where it is.
void StandInWorld(engine::ui::Canvas& canvas);
/// At the height of the eyes, so many metres to where the head faces.
engine::Vector3 PointBefore(const engine::Transform& head, float distance);
/// Upright at that point, which it answers.
engine::Vector3 PlaceBefore(engine::Transform& wall, const engine::Transform& head, float distance);
/// Moves a layer of a wall before the head and all else that opens. It looks as large as on the wall from this
/// far away.
void BringForward(engine::Transform& layer, const engine::Transform& head, float distance);
/// Lasers have nothing else to type on. Stays hidden until a text field wants it; nothing happens when there
/// is one already.
void MakeKeyboard();
/// Puts it below a wall that was placed like this, nearer and tilted to the eyes. Without a
/// keyboard nothing happens.
void PlaceKeyboard(const engine::Transform& head, float distance);

}  // namespace Telvo::Zuzi::QEL::UI::headset
