#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace outside::looks {

/// A control of the client's avatar editor: it changes the position, rotation or size of one bone.
struct Control {
    enum Kind { Place, Turn, Size };
    /// Range along one axis, relative to the bone at rest. In metres for positions, degrees for rotations,
    /// and as a fraction for sizes.
    struct Limit {
        int axis;  // 0 x, 1 y, 2 z
        double least, most;
    };

    /// Name of the bone. If `isPair` is true, this is the left one ("left_x"), and the right one mirrors it.
    std::string bone;
    bool isPair = false, isFace = false;
    Kind kind = Place;
    std::vector<Limit> limits;
};

/// Reads the controls from the client's table "cfg/CustomizationAvatarControlData.json". Returns an empty
/// list if the file can't be read.
std::vector<Control> ReadControls(const std::filesystem::path& table);

}  // namespace outside::looks
