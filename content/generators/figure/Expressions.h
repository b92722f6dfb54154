#pragma once

#include <array>

#include "content/generators/figure/HeadShape.h"

namespace content {

constexpr int ExpressionCount = 51;

/// Skin covers lids, lips, lashes and brows too.
enum class FaceMatter { Skin, Eyeball, UpperTeeth, LowerTeeth };

/// By position: whoever drives a face goes by the number, not by the name.
const char* ExpressionName(int expression);

/// Where a place of the face at rest goes when an expression is shown in full.
Vector3 Expression(const HeadShape& head, int expression, FaceMatter matter, Vector3 rest);

}  // namespace content
