#pragma once

#include <string>

namespace content {

/// Makes the people, "Models/People/NAME.glb", below `assets`.
void WritePeople(const std::string& assets);

}  // namespace content
