#pragma once

#include <array>

#include "content/generators/figure/HeadShape.h"

namespace content {

constexpr int ExpressionCount = 51;

/// The parts of a face that expressions move differently. `Skin` includes eyelids, lips, lashes and brows.
enum class FaceMatter { Skin, Eyeball, UpperTeeth, LowerTeeth };

/// Returns the name of the expression with this index. Never change the order of the expressions: clients
/// identify them by their indices.
const char* ExpressionName(int expression);

/// Returns the position of a point of the face while the expression is shown at full strength. `rest`: the
/// point's position on the neutral face.
Vector3 ApplyExpression(const HeadShape& head, int expression, FaceMatter matter, Vector3 rest);

}  // namespace content
