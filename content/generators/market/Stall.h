#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

// The parts of an evening market. All of them face z < 0, where the customers stand.

/// Returns the counter, the posts and the shelves of a stall, 2.6 m wide.
Prop StallFrame();
/// The next two functions return the awning of a stall. StallAwning(): the cream stripes. StallStripes(): the
/// stripes between them, which are white, so that a stall can tint them in any colour.
Prop StallAwning();
Prop StallStripes();
/// StallGoods() returns the goods of one kind, for the counter and for the shelves behind it. `ware` is the
/// kind, from 0 to StallWares - 1. The server uses the same numbers to say what a stall sells.
constexpr int StallWares = 6;
Prop StallGoods(int ware);
/// Position and size of the board with the stall's name.
constexpr Vector3 StallBoard{0, 2.47f, -1.16f};
constexpr Vector2 StallBoardSize{1.9f, 0.36f};

/// The next two functions return a pole with an arm on each side, 3 m high, and a lantern that hangs from the
/// origin.
Prop LanternPole();
Prop MarketLantern();

/// Returns a stage, 6 m wide, with a curtain as its back wall. The curtain, the front posts and the beam
/// between them are separate parts, so that each fades alone when it hides the player. The lamps aren't
/// included, since they change their colours: see StageLamp().
Prop Stage();
Prop StageLamp();
constexpr float StageHeight = 0.45f, StageHalfWidth = 3.0f, StageDepth = 2.6f;

}  // namespace content
