#pragma once

#include <string>

namespace content {

/// Where the bones of the standard figures stand, for whatever hangs on them: "BoneIndex.json" as a list, and
/// "BoneIndex.bytes" in the binary form of the authoring tools' platform.
void WriteBoneIndex(const std::string& folder);

}  // namespace content
