#pragma once

#include "content/generators/plaza/Facade.h"

namespace content {

enum class Roof { Gable, Mansard };

/// The plan of a town house. The front is at z = 0 and faces z < 0. Its middle is at x = 0.
struct BuildingPlan {
    std::string name;
    float width = 9, depth = 8;
    int floors = 3;  // including the ground floor
    int bays = 4;    // windows side by side on each floor
    Roof roof = Roof::Gable;
    /// Trade of the shop on the ground floor. With Trade::None, the ground floor has no shop, only a front
    /// door and windows.
    Trade trade = Trade::None;
    /// Position of the shop's door, from -1 at the left end of the front to 1 at the right end.
    float doorPosition = -1;
    Colour wall{0.85f, 0.72f, 0.58f, 1};
    Colour trim{0.90f, 0.86f, 0.80f, 1};
    Colour wood{0.30f, 0.40f, 0.38f, 1};  // doors, shutters
    Colour awning{0, 0, 0, 0};            // no awning if transparent
    Colour tiles{0.55f, 0.32f, 0.26f, 1};
    bool hasShutters = true, hasBalconies = false;
    /// Whether people can see these sides of the house, because no other house hides them. Visible sides have
    /// windows, hidden ones are plain walls.
    bool showsLeft = false, showsRight = false, showsBack = false;
    uint32_t seed = 1;
};

Prop Building(const BuildingPlan& plan);

/// Returns the town hall, the landmark at the north end of the town square: a hall with arches, and a clock
/// tower.
Prop TownHall();

}  // namespace content
