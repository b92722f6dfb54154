#pragma once

#include "engine/render/CommandBuffer.h"
#include "engine/ui/CanvasDrawing.h"

namespace engine::ui {

/// Hands canvases to the drawing half of the engine: overlays are drawn over the finished picture, all others
/// stand among the things that cameras see.
class CanvasDisplay {
public:
    /// Brings what is shown of a canvas that stands alone up to date.
    static void Refresh(Canvas& canvas);
    /// All overlays, onto the screen or a picture of it in any size.
    static void DrawOverlays(const TargetHandle& target);
};

}  // namespace engine::ui
