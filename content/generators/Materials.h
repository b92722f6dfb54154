#pragma once

#include <string>

#include "engine/base/Vector.h"

namespace content {

/// Writes the materials that the models use, "Materials/NAME.mat", and the textures of these materials,
/// "Pictures/NAME.png". Both folders are below `folder`.
void WriteMaterials(const std::string& folder);

/// Returns a material's base colour, in sRGB. Throws a std::out_of_range if the name is unknown.
engine::Colour ColourOf(const std::string& material);
/// Returns whether surfaces of this material cast shadows. Throws a std::out_of_range if the name is unknown.
bool ThrowsShadow(const std::string& material);

}  // namespace content
