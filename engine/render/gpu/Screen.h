#pragma once

#include "engine/render/Texture.h"

namespace engine {

/// Returns the screen's texture: what the window shows, or would show if there were one. Null while drawing
/// is stopped.
///
/// If GpuContext::DrawsUiSeparately() is true, the texture may contain only the UI, without the world behind
/// it. Its colours are then premultiplied by their opacity.
const Asset<RenderTexture>& Screen();
/// Calls GpuContext::FinishShowing(), which sends the previous frame to the window.
void FinishShowingScreen();

}  // namespace engine
