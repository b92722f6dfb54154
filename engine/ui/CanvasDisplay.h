#pragma once

#include "engine/ui/CanvasDrawing.h"

namespace engine::ui {

/// Hands canvases to the drawing half of the engine: overlays are drawn over the finished picture, all others
/// stand among the things that cameras see.
class CanvasDisplay {
public:
    /// After the canvas's chunks changed, for one that cameras see.
    static void ShowInWorld(Canvas& canvas);
    /// A canvas that became an overlay or was disabled.
    static void HideInWorld(Canvas& canvas);
    /// All overlays, onto the screen.
    static void DrawOverlays();
};

}  // namespace engine::ui
