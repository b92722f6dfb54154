#pragma once

#include "content/generators/figure/HeadShape.h"

namespace content {

/// The pieces of a head, in the head's own space. All skin is one surface cut in two: `face` is what moves
/// with the expressions, the lips among it, and `skull` holds the rest with ears and neck. The irises are
/// grey, for any colour.
struct Head {
    Surface face, lips, skull;
    Surface eyes, irises, lashes, brows, teeth;
};

Head MakeHead(const HeadShape& shape);

}  // namespace content
