#pragma once

#include <string>

namespace content {

/// The picture of the material "Playbill", 16 to 9: the moon over the stage, and the theatre's name. It hangs
/// on the square, and on the theatre's screen between two shows.
std::string PaintPlaybill();

}  // namespace content
