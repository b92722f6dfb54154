#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonMapping.h"

/// An animation in a sprite sheet.
struct FrameRange {
    std::string name;
    /// Indices of the animation's first and last cell.
    int32_t start = 0, end = 0;
    /// What happens at the end: 0 repeats the animation, 1 goes on with the second animation of the sheet, 2
    /// holds the last cell.
    int32_t wrap = 0;
    /// Duration in seconds.
    float length = 0;
};
BOOST_DESCRIBE_STRUCT(FrameRange, (), (name, start, end, wrap, length))

/// Description of a sprite sheet with pictures of one person, seen from one direction. The cells are cropped
/// to `rect` plus a border of one pixel.
struct Atlas {
    std::string atlas;
    /// Width and height of a cell before it was cropped to `rect`, in pixels.
    int32_t size = 0;
    /// Number of cells in each row of the sheet.
    int32_t nCol = 1;
    /// The part of a cell that shows the person: left, top, right and bottom edge, in pixels from the upper
    /// left corner of the uncropped cell.
    std::vector<int32_t> rect{0, 0, 0, 0};
    /// Direction from the person to the camera.
    std::vector<int32_t> position{0, 0, 0};
    std::vector<FrameRange> animations;

    /// Reads the description from JSON. Throws a JsonError if it's invalid.
    static Atlas CreateAtlas(std::string_view jsonStr) {
        Atlas atlas = engine::FromJson<Atlas>(engine::JsonData::Parse(jsonStr));
        if (atlas.rect.size() != 4 || atlas.position.size() != 3 || atlas.size < 1 || atlas.nCol < 1)
            throw engine::JsonError("a sprite sheet needs a size, columns, a rectangle and a direction");
        return atlas;
    }
};
BOOST_DESCRIBE_STRUCT(Atlas, (), (atlas, size, nCol, rect, position, animations))
