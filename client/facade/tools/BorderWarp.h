#pragma once

#include <string>

#include "engine/render/Texture.h"

// Fits images to screens with another aspect ratio. The middle keeps its scale, and the borders are smoothly
// stretched or squeezed.

namespace Telvo::Tools {

/// Converts positions along one axis between the source image and the target image. Positions are fractions
/// of the image's length, from 0 to 1.
///
///     const BorderAxis across(1600, 1920, 1280);
///     across.ToSource(across.ToTarget(0.5f));    // 0.5
class BorderAxis {
public:
    /// Takes the lengths of the source image, the target image and the middle in pixels. The middle is the
    /// part that keeps its scale, and must be smaller than both images.
    BorderAxis(int source, int target, int middle);

    /// ToSource() converts a position in the target image to the source image. ToTarget() does the reverse.
    float ToSource(float inTarget) const;
    float ToTarget(float inSource) const;

private:
    /// The polynomial a t² + b t + c.
    struct Curve {
        double a, b, c;
        double At(double t) const { return (a * t + b) * t + c; }
        /// Returns the t between 0 and 1 for which At(t) is `value`.
        double Invert(double value) const;
    };

    /// Where the middle begins and ends: from `m_sourceStart` to `m_sourceEnd` in the source image, from
    /// `m_targetStart` to `m_targetEnd` in the target image.
    double m_sourceStart, m_sourceEnd, m_targetStart, m_targetEnd;
    /// Convert positions in the target image to the source image: in the first border, in the middle, and in
    /// the last border.
    Curve m_firstBorder, m_middle, m_lastBorder;
};

/// Resizes `source` to `width` x `height` pixels, but keeps the scale of its middle. Throws an
/// InvalidArgumentError if the middle isn't smaller than both the source and the result.
engine::Asset<engine::Texture> WarpBorders(const engine::Texture& source, int width, int height,
                                           int middleWidth, int middleHeight);
/// Reverses WarpBorders(). `width` and `height` are the size of the original image.
engine::Asset<engine::Texture> UnwarpBorders(const engine::Texture& warped, int width, int height,
                                             int middleWidth, int middleHeight);

/// Writes a PNG file. Creates the folder if necessary, and replaces an existing file. Adds ".png" to `name`
/// if it's missing.
void SavePng(const engine::Texture& picture, const std::string& folder, const std::string& name);

}  // namespace Telvo::Tools
