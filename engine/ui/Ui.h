#pragma once

#include "engine/base/Event.h"

namespace engine {
class Application;
}

namespace engine::ui {

/// Registers all components of the UI toolkit, so that scene data can use them.
void RegisterUiTypes();

/// Starts the UI toolkit: registers its components, loads theme and fonts, and adds its work to each frame.
/// In a frame, UI events are sent before the frame callbacks; the layout and the canvases are updated after
/// them. Missing fonts are logged.
void Start(Application& application);

/// Updates the layout and all canvases. Start() makes this run once per frame.
void UpdateCanvases();
/// Raised at the start of UpdateCanvases(), when all cameras are in their final position for this frame. Use
/// it to place objects that depend on a camera.
Event<>& OnBeforeCanvases();

}  // namespace engine::ui
