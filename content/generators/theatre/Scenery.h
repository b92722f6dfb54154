#pragma once

#include "content/generators/shape/Solids.h"
#include "content/generators/theatre/House.h"

namespace content {

// What the theatre is made of. Everything stands in its place already, except what says otherwise.

/// A grid of triangles: column after column, front to the side from which columns run to the left while rows
/// run downwards.
Surface Sheet(int columns, int rows, const std::function<Vector3(int column, int row)>& place);

/// A platform below five hoops, each smaller than the one before it, through which one sees the lake.
Prop StageHouse();
constexpr float StageHeight = 1.1f, StageRadius = 10.8f;
/// The hoops' middle, and of the first one its radius and where it stands.
constexpr float HoopMiddle = 5.2f, HoopRadius = 12.4f, HoopFront = -7.4f;
/// The picture on the stage, as wide as the hoops around it allow; it is seen from z < 0.
constexpr Vector3 ScreenMiddle{0, 5.95f, 0}, ScreenSize{15.6f, 8.775f, 1};
/// Climbs the first hoop from both feet. Its texture coordinates say how far along it a place is.
Prop Vines();
/// A bronze disc in its frame; it stands at the origin and is seen from z < 0.
Prop Gong();
constexpr float GongMiddle = 1.25f, GongRadius = 0.72f;
/// Beams of light over the stage.
Prop ShowBeams();
/// A gate with a board, seen from z < 0; it stands at the origin.
Prop Gate();
constexpr float GateWidth = 4.2f, BoardMiddle = 3.62f, BoardWidth = 3.0f, BoardHeight = 0.78f;
/// For the audience; it stands at the origin, and whoever sits on it looks to z < 0.
Prop Chair();

/// Behind the stage the ground ends at the water, so far from the middle.
constexpr float QuayRadius = 21;
/// The parterre, the stands, and the ground around them.
Prop Grounds(const House& house);
/// Strings of lamps over the parterre, and lanterns on posts around it.
Prop Lanterns(const House& house);
/// Water, floating lanterns, hills and villages.
Prop Shore();

}  // namespace content
