#pragma once

#include <functional>
#include <vector>

#include "content/generators/figure/HeadShape.h"

namespace content {

/// A bone that changes the shape of a face, not its expression: animation clips don't move it. Positions are
/// in head space. If `pair` is true, there are two such bones, and the members describe the right one
/// (x > 0).
struct FaceBone {
    const char* name;  // for a pair, without "left_" or "right_"
    const char* parent;
    bool pair;
    Vector3 joint;
    /// Returns which share of its parent's weight the bone takes over at a position, from 0 to 1. If several
    /// bones have the same parent, those that come first in the list of FaceBones() take their share first.
    std::function<float(Vector3)> share;
};

/// Returns all bones of the face, parents first. "head01" moves the whole head with everything on it.
///
/// The bones of the eyelids turn around the centre of the eyeball, so that the lids slide over it. The bones
/// of the lips move only the outline of the mouth. The teeth and the line between the lips move with the bone
/// "whole_mouth".
std::vector<FaceBone> FaceBones(const HeadShape& shape);

}  // namespace content
