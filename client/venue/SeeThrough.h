#pragma once

#include "engine/render/Material.h"

/// Makes a material let see through by its picture's opacity: drawn after all that is solid, and behind
/// nothing but that.
void SeeThrough(engine::Material& material);
