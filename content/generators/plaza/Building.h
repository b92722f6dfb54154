#pragma once

#include "content/generators/plaza/Prop.h"

namespace content {

enum class Roof { Gable, Mansard };
enum class GroundFloor { Shop, Flat };

/// A town house. Its front looks towards z < 0 and stands at z = 0, its middle at x = 0.
struct BuildingPlan {
    std::string name;
    float width = 9, depth = 8;
    int floors = 3;  // with the ground floor
    int bays = 4;    // windows beside each other
    Roof roof = Roof::Gable;
    GroundFloor ground = GroundFloor::Shop;
    Colour wall{0.85f, 0.72f, 0.58f, 1};
    Colour trim{0.90f, 0.86f, 0.80f, 1};
    Colour wood{0.30f, 0.40f, 0.38f, 1};  // doors, shutters
    Colour awning{0.72f, 0.33f, 0.28f, 1};
    Colour tiles{0.55f, 0.32f, 0.26f, 1};
    bool shutters = true, balcony = false;
    uint32_t seed = 1;
};

Prop Building(const BuildingPlan& plan);

/// The landmark at the square's head: a hall with arches, steps up to its doors, and a clock tower.
Prop TownHall();

}  // namespace content
