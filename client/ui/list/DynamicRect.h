#pragma once

#include <algorithm>
#include <string>

#include "engine/base/Text.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::UI {

/// The place of one entry in a list. Lines run downwards or to the left from 0, whatever shows them.
struct DynamicRect {
    engine::Rectangle mRect;
    /// Of the entry in the data.
    int Index = 0;

    DynamicRect(float x, float y, float width, float height, int index)
        : mRect{x, y, width, height}, Index(index) {}

    /// Touching edges don't count.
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
