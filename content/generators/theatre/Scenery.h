#pragma once

#include "content/generators/shape/Solids.h"
#include "content/generators/theatre/SeatingPlan.h"

namespace content {

// The theatre's props. Unless a comment says that a prop is at the origin, its vertices are already where
// they belong in the theatre.

/// Returns a grid of triangles with a vertex at each `place(column, row)`. Seen from the front, columns run
/// to the left and rows run downwards.
Surface MakeGrid(int columns, int rows, const std::function<Vector3(int column, int row)>& place);

/// Returns the stage: a platform below five hoops, each smaller than the one in front of it. People see the
/// lake through the hoops.
Prop StageHouse();
constexpr float StageHeight = 1.1f, StageRadius = 10.8f;
/// `HoopMiddle`: height of the middle of all hoops. `HoopRadius`, `HoopFront`: radius and z of the first
/// hoop.
constexpr float HoopMiddle = 5.2f, HoopRadius = 12.4f, HoopFront = -7.4f;
/// Middle and size of the screen for films on the stage. It is as wide as the hoops allow, and faces z < 0.
constexpr Vector3 ScreenMiddle{0, 5.95f, 0}, ScreenSize{15.6f, 8.775f, 1};
/// Returns vines that climb the first hoop from both ends. Their texture coordinates say how far along the
/// hoop a vertex is, so that the shader can let the vines grow.
Prop Vines();
/// Returns a gong at the origin: a bronze disc in a frame, which faces z < 0.
Prop Gong();
constexpr float GongMiddle = 1.25f, GongRadius = 0.72f;
/// Returns the beams of the show lights above the stage.
Prop LightBeams();
/// Returns a gate with a board, at the origin. It faces z < 0.
Prop Gate();
constexpr float GateWidth = 4.2f, BoardMiddle = 3.62f, BoardWidth = 3.0f, BoardHeight = 0.78f;
/// Returns a chair for the audience, at the origin. People on it look towards z < 0.
Prop Chair();

/// Distance from the middle of the stage to the water behind it, in metres.
constexpr float QuayRadius = 21;
/// Returns the parterre (the area with chairs in front of the stage), the stands, and the ground around them.
Prop Grounds(const SeatingPlan& plan);
/// Returns the lamps above the audience: lanterns on posts around the parterre, strings of lamps from there
/// to the stage, and masts on the high stands.
Prop Lanterns(const SeatingPlan& plan);
/// Returns the lake with floating lanterns, and the hills and villages around it.
Prop Shore();

}  // namespace content
