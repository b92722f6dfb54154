#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Returns a bench along x. Its seat is 45 cm high. People on it look towards z > 0.
Prop Bench();
/// Returns an old street lamp. Its light is 3.2 m above the ground.
Prop StreetLamp();
constexpr float StreetLampHeight = 3.2f;
Prop CafeTable();
/// Returns a café chair. People on it look towards z > 0.
Prop CafeChair();
Prop Parasol(const std::string& name, Colour colour);
/// Returns a frame that hangs on a wall and shows `pictures` pictures side by side. Its middle is at the
/// origin.
Prop PhotoFrame(const std::string& name, int pictures);

/// Width and height of the picture on the big screen by the stairs, and height of its middle above the
/// ground, in metres.
constexpr float BigScreenWidth = 3.2f, BigScreenHeight = 1.8f, BigScreenMiddle = 2.05f;
/// Returns the frame of the big screen, with the theatre's playbill on it. The screen's picture is in front
/// of the playbill, at z = 0, so the playbill is visible only while nothing is shown.
Prop BigScreenFrame();
/// Adds the theatre's playbill to both sides of a board. `middle` is the playbill's middle on the front; its
/// x must be 0. `backZ` is the playbill's z on the back.
void AddPlaybill(Prop& board, Vector3 middle, float backZ, float width);
/// Returns a paper lantern with its middle at the origin. The cord from which it hangs isn't included.
Prop PaperLantern(float radius, float halfHeight, Colour paper);
/// Returns a wire with small lamps and lanterns. It runs from pole to pole, and sags by `sag` metres in
/// between.
Prop FairyLights(const std::string& name, const std::vector<Vector3>& poles, float sag);
/// The next two functions return the parts of the fountain: a round basin, 5 m across, and two bowls on a
/// column in its middle.
Prop Fountain();
Prop FountainBowls();
/// Returns `count` steps, each 15 cm high and 34 cm deep. They are `width` metres wide along x, and rise from
/// the origin towards z > 0.
Prop Stairs(const std::string& name, float width, int count);
/// Returns a stone railing along x, with its middle at the origin.
Prop Balustrade(const std::string& name, float length);

}  // namespace content
