#pragma once

#include <string>

#include "engine/render/Texture.h"

// Pictures for screens of another shape: the middle keeps its scale, the borders are stretched or squeezed
// smoothly.

namespace Telvo::Tools {

/// One direction of the picture, in parts of its length.
///
///     const BorderAxis across(1600, 1920, 1280);
///     across.Source(across.Target(0.5f));    // 0.5
class BorderAxis {
public:
    /// All in pixels; the middle has to be smaller than both.
    BorderAxis(int source, int target, int middle);

    /// Where in the source a place of the target comes from, and back.
    float Source(float t) const;
    float Target(float u) const;

private:
    /// a t² + b t + c.
    struct Curve {
        double a, b, c;
        double At(double t) const { return (a * t + b) * t + c; }
        /// The place that is between 0 and 1.
        double Invert(double value) const;
    };

    double m_u1, m_u2, m_t1, m_t2;
    Curve m_first, m_middle, m_last;
};

/// Throws an InvalidArgumentError when the middle isn't smaller than both pictures.
engine::Asset<engine::Texture> WarpBorders(const engine::Texture& source, int width, int height,
                                           int middleWidth, int middleHeight);
/// Back into the size that it had.
engine::Asset<engine::Texture> UnwarpBorders(const engine::Texture& warped, int width, int height,
                                             int middleWidth, int middleHeight);

/// Makes the folder when it is missing, and replaces a file of that name. ".png" is added unless it is there.
void SavePng(const engine::Texture& picture, const std::string& folder, const std::string& name);

}  // namespace Telvo::Tools
