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
/// Small lamps on a wire that sags between places.
Prop FairyLights(const std::string& name, const std::vector<Vector3>& poles, float sag);
/// A round basin with a column and two bowls, 5 m across.
Prop Fountain();
/// `count` steps of 15 x 34 cm and `width` metres along x, going up towards z > 0 from the origin.
Prop Stairs(const std::string& name, float width, int count);
/// A stone railing along x, its middle at the origin.
Prop Balustrade(const std::string& name, float length);

}  // namespace content
