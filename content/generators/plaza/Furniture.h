#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

/// Seat 45 cm high, along x; one sits looking towards z > 0.
Prop Bench();
/// An old street lamp, its light 3.2 m above the ground.
Prop StreetLamp();
constexpr float StreetLampHeight = 3.2f;
Prop CafeTable();
/// Looks towards z > 0.
Prop CafeChair();
Prop Parasol(const std::string& name, Colour colour);
/// On a wall, its middle at the origin, with places for pictures beside each other.
Prop PhotoFrame(const std::string& name, int pictures);

/// The picture of the big screen by the stairs: its size, and the height of its middle.
constexpr float ShowWidth = 3.2f, ShowHeight = 1.8f, ShowMiddle = 2.05f;
/// What holds it, and the theatre's playbill for as long as nothing is shown. The picture lies before both,
/// at z = 0.
Prop ShowFrame();
/// The theatre's playbill on both sides of a board: its middle on the front, at x = 0, and the back's z.
void AddPlaybill(Prop& board, Vector3 middle, float back, float width);
/// Paper around a candle, hanging on a short cord; its middle at the origin.
Prop PaperLantern(float radius, float halfHeight, Colour paper);
/// Small lamps on a wire that sags between places.
Prop FairyLights(const std::string& name, const std::vector<Vector3>& poles, float sag);
/// A round basin, 5 m across, and the two bowls on a column that stand in it.
Prop Fountain();
Prop FountainBowls();
/// `count` steps of 15 x 34 cm and `width` metres along x, going up towards z > 0 from the origin.
Prop Stairs(const std::string& name, float width, int count);
/// A stone railing along x, its middle at the origin.
Prop Balustrade(const std::string& name, float length);

}  // namespace content
