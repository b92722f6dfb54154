#pragma once

#include "client/facade/events/Events.h"
#include "engine/scene/Task.h"

namespace Hotfix {

/// Whether a pointer meets the object before all others that hear taps: who stands before a board is meant,
/// and not the board.
bool IsInFront(const engine::SceneObject& tapped, Teleport::GazeType pointer);

/// Whether the last press was the second of two quick ones, and meant for what the first one has taken away.
bool CameLate();

/// Whether the finger or mouse button that has just come down is let go where it is. One that moves on before
/// turns the view instead, and the second of two clicks was meant for the window that the first one closed.
engine::Task<bool> LiftsInPlace();

}  // namespace Hotfix
