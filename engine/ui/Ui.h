#pragma once

#include "engine/base/Event.h"

namespace engine {
class Application;
}

namespace engine::ui {

/// Makes all widgets, layouts, canvases and event parts known to scene data.
void RegisterUiTypes();

/// Adds the toolkit's work to each frame: events before the frame callbacks, layout and canvases after them.
/// Reads the theme of the shipped data, and says which fonts are missing.
void Start(Application& application);

/// One frame's layout and canvases; Start() sees to it.
void UpdateCanvases();
/// Raised each frame right before that, when all cameras stand where they look from: for what stands by them.
Event<>& OnBeforeCanvases();

}  // namespace engine::ui
