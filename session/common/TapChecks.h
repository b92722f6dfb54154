#pragma once

#include "client/facade/events/Events.h"
#include "engine/scene/Task.h"

namespace Hotfix {

/// Returns whether `tapped` is in front of all other objects under the pointer that react to taps. If a
/// player stands in front of a board, for example, the tap is meant for the player and not for the board.
bool IsFrontmost(const engine::SceneObject& tapped, Teleport::GazeType pointer);

/// Returns whether the last press was meant for something that an earlier press had just closed, as in a
/// double click. Such a press has to be ignored.
bool IsPressStale();

/// Waits for the end of the press that has just begun, and returns whether it was a tap. Returns false as
/// soon as the pointer moves away, because the user is turning the view. Also returns false if
/// IsPressStale() is true.
engine::Task<bool> AwaitTap();

}  // namespace Hotfix
