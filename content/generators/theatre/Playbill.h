#pragma once

#include <string>

namespace content {

/// Returns the texture of the material "Playbill" as a PNG picture with the format 16:9. It shows the moon
/// over the lake, and the theatre's name. The playbill hangs on the town square, and on the theatre's screen
/// between two shows.
std::string PaintPlaybill();

}  // namespace content
