#pragma once

#include "content/generators/figure/HeadShape.h"

namespace content {

/// The pieces of a head, in the head's own space. All skin is one surface cut in two: `face` is what moves
/// with the expressions, `skull` holds the rest with ears and neck.
struct Head {
    Surface face, skull;
    Surface eyes, lashes, brows, teeth;
};

Head MakeHead(const HeadShape& shape);

}  // namespace content
