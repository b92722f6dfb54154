#pragma once

#include <string>

namespace content {

/// Makes the people, "Models/People/NAME.glb", and the atlas with their portraits below `assets`. The same
/// portraits as single pictures, which the server has, go to `portraits`.
void WritePeople(const std::string& assets, const std::string& portraits);

}  // namespace content
