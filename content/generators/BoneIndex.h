#pragma once

#include <string>

namespace content {

/// Writes the names and numbers of the bones of the man's and the woman's body. The client needs them to
/// attach equipment to a bone. "BoneIndex.json" contains them as lists, "BoneIndex.bytes" in the authoring
/// tools' binary format (MS-NRBF).
void WriteBoneIndex(const std::string& folder);

}  // namespace content
