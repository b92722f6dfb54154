#pragma once

#include "content/generators/shape/Surface.h"

namespace content {

struct SimplifyOptions {
    /// Stops at this number of triangles.
    size_t triangles = 1000;
    /// No edge grows longer than this many metres at a place; keeps joints bendable. None: no limit.
    std::function<float(Vector3)> longestEdge;
    /// How much more an error costs at a place; 1 everywhere without it.
    std::function<float(Vector3)> importance;
    /// Only the right half of something: what lies at x = 0 stays there, where the reflection goes on.
    bool half = false;
};

/// Fewer triangles for nearly the same shape. Only places and triangles remain; borders stay where they are.
void Simplify(Surface& surface, const SimplifyOptions& options);

}  // namespace content
