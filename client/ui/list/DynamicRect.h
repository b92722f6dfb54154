#pragma once

#include <algorithm>
#include <string>

#include "engine/base/Text.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::UI {

/// The rectangle of an entry in a list. In a vertical list, the first line's upper edge is at y = 0, and y
/// decreases with each line. In a horizontal list, the first line's right edge is at x = 0, and x decreases
/// with each line, although the list is shown from left to right.
struct DynamicRect {
    engine::Rectangle mRect;
    /// Index of the entry in the data.
    int Index = 0;

    DynamicRect(float x, float y, float width, float height, int index)
        : mRect{x, y, width, height}, Index(index) {}

    /// Returns whether the rectangles overlap. Rectangles that only touch don't.
    bool Overlaps(const engine::Rectangle& other) const {
        return std::min(mRect.Right(), other.Right()) > std::max(mRect.x, other.x) &&
               std::min(mRect.Top(), other.Top()) > std::max(mRect.y, other.y);
    }
    bool Overlaps(const DynamicRect& other) const { return Overlaps(other.mRect); }

    std::string ToString() const {
        return engine::Format("index:{0},x:{1},y:{2},w:{3},h:{4}", Index, mRect.x, mRect.y, mRect.width,
                              mRect.height);
    }
};

}  // namespace Telvo::Zuzi::QEL::UI
