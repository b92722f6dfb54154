#pragma once

#include <map>
#include <string>
#include <vector>

#include "outside/looks/Models.h"

namespace outside::looks {

/// Parts of the item table on which something is worn.
enum Part : int {
    Hair = 30,
    Beard = 40,
    Hat = 101,
    Top = 102,
    Coat = 103,
    Bottom = 104,
    Shoes = 106,
    Glasses = 2003,
    Scarf = 2005,
    Bag = 2008
};

/// What somebody looks like, ready for a role's record.
struct Person {
    struct Item {
        uint64_t id = 0;
        int part = 0;
        /// The model for this person's gender.
        std::string model;
    };
    /// As the bone stands within its parent: metres, degrees, factors.
    struct Bone {
        Vector place{}, turn{}, size{1, 1, 1};
    };

    bool isWoman = false;
    std::vector<Item> items;
    /// Those that are not as the body's model has them.
    std::map<std::string, Bone> bones;
    /// How far the whole body is lifted, so that its feet stand on the ground.
    double height = 0;
    /// By material: "#aabbcc".
    std::map<std::string, std::string> colours;

    /// A role's texts, as clients write and read them.
    std::string Equipment() const;
    std::string Surface() const;
};

}  // namespace outside::looks
