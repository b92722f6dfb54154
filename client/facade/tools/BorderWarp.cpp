#include "client/facade/tools/BorderWarp.h"

#include <cmath>
#include <functional>
#include <vector>

#include "engine/base/Errors.h"
#include "engine/device/Files.h"

namespace Telvo::Tools {

using engine::Asset;
using engine::Texture;

BorderAxis::BorderAxis(int source, int target, int middle) {
    const double sourceLength = source, targetLength = target;
    const int sourceBorder = (source - middle) / 2, targetBorder = (target - middle) / 2;
    // Where the middle begins and ends in both images.
    m_sourceStart = sourceBorder / sourceLength;
    m_sourceEnd = (sourceBorder + middle) / sourceLength;
    m_targetStart = targetBorder / targetLength;
    m_targetEnd = (targetBorder + middle) / targetLength;

    // Three curves a t² + b t + c convert a position `t` in the target image to the one in the source image.
    // The middle keeps its scale, so its curve is a straight line.
    const double slope = (m_sourceStart - m_sourceEnd) / (m_targetStart - m_targetEnd);
    m_middle = {0, slope,
                (m_sourceEnd * m_targetStart - m_sourceStart * m_targetEnd) / (m_targetStart - m_targetEnd)};

    // The first border's curve begins at 0. It meets the middle's line at t = m_targetStart, and has the same
    // value and slope there: a t² + b t = m_sourceStart and 2 a t + b = slope.
    // A border of width 0 needs no curve, so avoid the division by zero.
    const double firstA =
        m_targetStart > 0 ? (m_targetStart * slope - m_sourceStart) / (m_targetStart * m_targetStart) : 0;
    m_firstBorder = {firstA, slope - 2 * m_targetStart * firstA, 0};

    // The last border's curve meets the middle's line at t = m_targetEnd in the same way. It ends at 1, which
    // means a + b + c = 1.
    const double fromEnd = m_targetEnd - 1;
    const double lastA = fromEnd < 0 ? (fromEnd * slope + 1 - m_sourceEnd) / (fromEnd * fromEnd) : 0;
    const double lastB = slope - 2 * m_targetEnd * lastA;
    m_lastBorder = {lastA, lastB, 1 - lastA - lastB};
}

/// Solves the quadratic equation At(t) = `value`.
double BorderAxis::Curve::Invert(double value) const {
    // If the borders are equally wide in both images, the curve is a straight line: `a` is nearly 0, so don't
    // divide by it.
    constexpr double Straight = 1e-9;
    if (std::abs(a) < Straight) return (value - c) / b;
    return (std::sqrt(std::max(b * b + 4 * a * (value - c), 0.0)) - b) / (2 * a);
}

float BorderAxis::ToSource(float inTarget) const {
    if (inTarget < m_targetStart) return static_cast<float>(m_firstBorder.At(inTarget));
    if (inTarget > m_targetEnd) return static_cast<float>(m_lastBorder.At(inTarget));
    return static_cast<float>(m_middle.At(inTarget));
}

float BorderAxis::ToTarget(float inSource) const {
    if (inSource < m_sourceStart) return static_cast<float>(m_firstBorder.Invert(inSource));
    if (inSource > m_sourceEnd) return static_cast<float>(m_lastBorder.Invert(inSource));
    return static_cast<float>(m_middle.Invert(inSource));
}

namespace {

/// Converts a position in the new image to the position in the original image, both from 0 to 1.
using ConvertPosition = std::function<float(float)>;

/// Creates an image of this size. The two functions tell where in `source` each column and row comes from.
Asset<Texture> Remap(const Texture& source, int width, int height, const ConvertPosition& toSourceX,
                     const ConvertPosition& toSourceY) {
    std::vector<float> sourceX(static_cast<size_t>(width));
    for (int x = 0; x < width; ++x)
        sourceX[static_cast<size_t>(x)] = toSourceX(static_cast<float>(x) / static_cast<float>(width));

    std::vector<engine::Colour> row(sourceX.size());
    auto target = Asset<Texture>::Make(width, height);
    for (int y = 0; y < height; ++y) {
        const float sourceY = toSourceY(static_cast<float>(y) / static_cast<float>(height));
        for (size_t x = 0; x < row.size(); ++x) row[x] = source.GetPixelBilinear(sourceX[x], sourceY);
        target->SetPixels(0, y, width, 1, row);
    }
    return target;
}

/// Throws an exception if the middle isn't smaller than both the image and the size of the new image.
void RequireSmallerMiddle(const Texture& image, int newWidth, int newHeight, int middleWidth,
                          int middleHeight) {
    const int smallerWidth = std::min(image.Width(), newWidth);
    const int smallerHeight = std::min(image.Height(), newHeight);
    const bool isValid =
        middleWidth > 0 && middleHeight > 0 && smallerWidth > middleWidth && smallerHeight > middleHeight;
    if (!isValid)
        throw engine::InvalidArgumentError(
            "Both pictures have to be larger than the middle that keeps its scale");
}

}  // namespace

Asset<Texture> WarpBorders(const Texture& source, int width, int height, int middleWidth, int middleHeight) {
    RequireSmallerMiddle(source, width, height, middleWidth, middleHeight);
    const BorderAxis horizontal(source.Width(), width, middleWidth);
    const BorderAxis vertical(source.Height(), height, middleHeight);
    return Remap(
        source, width, height, [&](float x) { return horizontal.ToSource(x); },
        [&](float y) { return vertical.ToSource(y); });
}

Asset<Texture> UnwarpBorders(const Texture& warped, int width, int height, int middleWidth,
                             int middleHeight) {
    RequireSmallerMiddle(warped, width, height, middleWidth, middleHeight);
    // These axes lead from the original image to the warped one, so ToTarget() finds the warped position.
    const BorderAxis horizontal(width, warped.Width(), middleWidth);
    const BorderAxis vertical(height, warped.Height(), middleHeight);
    return Remap(
        warped, width, height, [&](float x) { return horizontal.ToTarget(x); },
        [&](float y) { return vertical.ToTarget(y); });
}

void SavePng(const Texture& picture, const std::string& folder, const std::string& name) {
    const std::string extension = name.ends_with(".png") ? "" : ".png";
    engine::files::Write(folder + "/" + name + extension, picture.EncodePng());
}

}  // namespace Telvo::Tools
