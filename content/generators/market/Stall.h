#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// What an evening market consists of. Everything looks towards z < 0, where its customers stand.

/// Counter, posts and shelves of a stall, 2.6 m wide.
Prop StallFrame();
/// Its awning in two parts, so that one can be dyed: every other stripe is white and takes any colour.
Prop StallAwning();
Prop StallStripes();
/// What lies on the counter and behind it. The number of a ware is what descriptions call it.
constexpr int StallWares = 6;
Prop StallGoods(int ware);
/// Where the board with the stall's name hangs, and how large it is.
constexpr Vector3 StallBoard{0, 2.47f, -1.16f};
constexpr Vector2 StallBoardSize{1.9f, 0.36f};

/// A pole with an arm on each side, 3 m high, and a lantern that hangs from the origin.
Prop LanternPole();
Prop MarketLantern();

/// A stage 6 m wide, its back wall a cloth. That, the posts at its front and their beam fade by themselves;
/// the lamps hang apart, since they change their colours.
Prop Stage();
Prop StageLamp();
constexpr float StageHeight = 0.45f, StageHalf = 3.0f, StageDepth = 2.6f;

}  // namespace content
