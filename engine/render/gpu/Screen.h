#pragma once

#include "engine/render/Texture.h"

namespace engine {

/// What the window shows, or would show, as a texture; none while nothing is drawn. Where another thread
/// shows it, this is only what stands before the world, in colours that are multiplied by their opacity.
const Asset<RenderTexture>& Screen();
/// See GpuContext::PassOn().
void PassScreenOn();

}  // namespace engine
