#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/JsonMapping.h"

/// An animation among a sheet's pictures.
struct FrameRange {
    std::string name;
    int32_t start = 0, end = 0;
    /// 0 repeats, 1 plays once, 2 holds the last picture.
    int32_t wrap = 0;
    /// Seconds.
    float length = 0;
};
BOOST_DESCRIBE_STRUCT(FrameRange, (), (name, start, end, wrap, length))

/// A sheet with pictures of a person who was seen from one direction. The cells are cropped to `rect` and a
/// pixel around it.
struct Atlas {
    std::string atlas;
    /// Pixels a side of a whole cell.
    int32_t size = 0;
    /// Cells in a row of the sheet.
    int32_t nCol = 1;
    /// Where the person is in the cell: left, bottom, right, top.
    std::vector<int32_t> rect{0, 0, 0, 0};
    /// From the person to the camera.
    std::vector<int32_t> position{0, 0, 0};
    std::vector<FrameRange> animations;

    /// Throws a JsonError.
    static Atlas CreateAtlas(std::string_view jsonStr) {
        Atlas atlas = engine::FromJson<Atlas>(engine::JsonData::Parse(jsonStr));
        if (atlas.rect.size() != 4 || atlas.position.size() != 3 || atlas.size < 1 || atlas.nCol < 1)
            throw engine::JsonError("a sheet needs a size, columns, a rectangle and a direction");
        return atlas;
    }
};
BOOST_DESCRIBE_STRUCT(Atlas, (), (atlas, size, nCol, rect, position, animations))
