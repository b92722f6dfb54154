#pragma once

#include "engine/render/Texture.h"

namespace engine {

/// What the window shows, or would show, as a texture; none while nothing is drawn.
const Asset<RenderTexture>& Screen();

}  // namespace engine
