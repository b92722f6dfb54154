#pragma once

#include <string>

namespace content {

/// Writes the materials that the models name, "Materials/NAME.mat", and their pictures below `folder`.
void WriteMaterials(const std::string& folder);

}  // namespace content
