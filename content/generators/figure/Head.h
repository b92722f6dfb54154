#pragma once

#include "content/generators/figure/HeadShape.h"

namespace content {

/// The meshes of a head, in head space. The skin is one surface, cut into parts: `face` and `lips` move with
/// the expressions, `skull` is the rest with ears and neck. The irises are grey, so that their material can
/// give them any colour.
struct Head {
    Surface face, lips, skull;
    Surface eyes, irises, lashes, brows, teeth;
};

Head MakeHead(const HeadShape& shape);

}  // namespace content
