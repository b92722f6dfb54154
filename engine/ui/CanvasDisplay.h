#pragma once

#include "engine/render/CommandBuffer.h"
#include "engine/ui/CanvasDrawing.h"

namespace engine::ui {

/// Passes canvases to the renderer. Overlays are drawn over the finished frame. All other canvases are drawn
/// by the cameras that see them, like objects in the world.
class CanvasDisplay {
public:
    /// Updates the meshes of a canvas and of all canvases nested in it, if anything there has changed. Don't
    /// call this for a nested canvas.
    static void UploadMeshes(Canvas& canvas);
    /// Draws all overlays to the screen or to a texture. They are scaled to the size of the texture.
    static void DrawOverlays(const TargetHandle& target);
};

}  // namespace engine::ui
