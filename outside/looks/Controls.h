#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace outside::looks {

/// Something that the client's avatar editor changes on a person: one bone's place, turn or size.
struct Control {
    enum Kind { Place, Turn, Size };
    /// How far it goes in one direction, from how the bone rests: metres, degrees, shares of the size.
    struct Limit {
        int axis;  // 0 x, 1 y, 2 z
        double least, most;
    };

    /// Of a pair the left one, "left_x"; the right one is its mirror image.
    std::string bone;
    bool isPair = false, isFace = false;
    Kind kind = Place;
    std::vector<Limit> limits;
};

/// From the client's table, "cfg/CustomizationAvatarControlData.json". None when it can't be read.
std::vector<Control> ReadControls(const std::filesystem::path& table);

}  // namespace outside::looks
