#pragma once

#include "content/generators/plaza/Facade.h"

namespace content {

enum class Roof { Gable, Mansard };

/// A town house. Its front looks towards z < 0 and stands at z = 0, its middle at x = 0.
struct BuildingPlan {
    std::string name;
    float width = 9, depth = 8;
    int floors = 3;  // with the ground floor
    int bays = 4;    // windows beside each other
    Roof roof = Roof::Gable;
    /// Without a trade people live on the ground floor, too.
    Trade trade = Trade::None;
    float door = -1;
    Colour wall{0.85f, 0.72f, 0.58f, 1};
    Colour trim{0.90f, 0.86f, 0.80f, 1};
    Colour wood{0.30f, 0.40f, 0.38f, 1};  // doors, shutters
    Colour awning{0, 0, 0, 0};            // none when clear
    Colour tiles{0.55f, 0.32f, 0.26f, 1};
    bool shutters = true, balcony = false;
    /// Sides that stand free and have windows of their own.
    bool left = false, right = false, back = false;
    uint32_t seed = 1;
};

Prop Building(const BuildingPlan& plan);

/// The landmark at the square's head: a hall with arches, and a clock tower.
Prop TownHall();

}  // namespace content
