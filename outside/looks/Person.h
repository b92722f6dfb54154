#pragma once

#include <map>
#include <string>
#include <vector>

#include "outside/looks/Models.h"

namespace outside::looks {

/// Parts of the body on which items are worn, as numbered in the table of items.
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

/// What a person looks like. Equipment() and Surface() return this as the two texts that the world server
/// stores for a role, which is a character in the world.
struct Person {
    struct Item {
        uint64_t id = 0;
        int part = 0;
        /// Id of the item's model for this person's gender.
        std::string model;
    };
    /// Position (in metres), rotation (in degrees) and scale of a bone, relative to its parent.
    struct Bone {
        Vector place{}, turn{}, size{1, 1, 1};
    };

    bool isWoman = false;
    std::vector<Item> items;
    /// The bones that the avatar editor can change, by name. All other bones are as in the body's model.
    std::map<std::string, Bone> bones;
    /// Distance in metres by which the whole body is lifted, so that its feet are on the ground.
    double lift = 0;
    /// Colours such as "#aabbcc", by material.
    std::map<std::string, std::string> colours;

    /// Returns `items` as the text `equipment`, which the world server stores for each character.
    std::string Equipment() const;
    /// Returns `bones`, `lift` and `colours` as the text `surface`, which the world server stores for each
    /// character.
    std::string Surface() const;
};

}  // namespace outside::looks
