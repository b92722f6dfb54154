#pragma once

#include <string>

#include "engine/base/Vector.h"

namespace content {

/// Writes the materials that the models name, "Materials/NAME.mat", and their pictures below `folder`.
void WriteMaterials(const std::string& folder);

/// A material's own colour as it appears on screen. Throws an out_of_range for an unknown name.
engine::Colour ColourOf(const std::string& material);
/// Whether what is made of it throws a shadow. Throws the same.
bool ThrowsShadow(const std::string& material);

}  // namespace content
