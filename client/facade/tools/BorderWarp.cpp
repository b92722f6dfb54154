#include "client/facade/tools/BorderWarp.h"

#include <cmath>
#include <vector>

#include "engine/base/Errors.h"
#include "engine/device/Files.h"

namespace Telvo::Tools {

using engine::Asset;
using engine::Texture;

BorderAxis::BorderAxis(int source, int target, int middle) {
    const double w = source, w2 = target, x0 = middle;
    const int c = (source - middle) / 2, f = (target - middle) / 2;
    m_u1 = c / w;
    m_u2 = (c + x0) / w;
    m_t1 = f / w2;
    m_t2 = (f + x0) / w2;
    const double slope = (m_u1 - m_u2) / (m_t1 - m_t2);
    m_middle = {0, slope, (m_u2 * m_t1 - m_u1 * m_t2) / (m_t1 - m_t2)};
    // The first border's curve begins at 0, the last border's curve ends at 1. Where they meet the straight
    // line of the middle, they have its value and slope. A border of width 0 needs no curve, so avoid the
    // division by zero.
    const double a = m_t1 > 0 ? (m_t1 * slope - m_u1) / (m_t1 * m_t1) : 0;
    m_first = {a, slope - 2 * m_t1 * a, 0};
    const double rest = m_t2 - 1;
    const double b = rest < 0 ? (rest * slope + 1 - m_u2) / (rest * rest) : 0;
    const double p = slope - 2 * m_t2 * b;
    m_last = {b, p, 1 - b - p};
}

double BorderAxis::Curve::Invert(double value) const {
    // If the borders are equally wide in both images, the curve is a straight line: `a` is nearly 0, so don't
    // divide by it.
    constexpr double Straight = 1e-9;
    if (std::abs(a) < Straight) return (value - c) / b;
    return (std::sqrt(std::max(b * b + 4 * a * (value - c), 0.0)) - b) / (2 * a);
}

float BorderAxis::ToSource(float t) const {
    const Curve& curve = t < m_t1 ? m_first : t > m_t2 ? m_last : m_middle;
    return static_cast<float>(curve.At(t));
}

float BorderAxis::ToTarget(float u) const {
    const Curve& curve = u < m_u1 ? m_first : u > m_u2 ? m_last : m_middle;
    return static_cast<float>(curve.Invert(u));
}

namespace {

using Way = float (BorderAxis::*)(float) const;

Asset<Texture> Remap(const Texture& source, int width, int height, const BorderAxis& across,
                     const BorderAxis& up, Way way) {
    std::vector<float> columns(static_cast<size_t>(width));
    for (int i = 0; i < width; ++i)
        columns[static_cast<size_t>(i)] = (across.*way)(static_cast<float>(i) / static_cast<float>(width));
    std::vector<engine::Colour> row(columns.size());
    auto target = Asset<Texture>::Make(width, height);
    for (int j = 0; j < height; ++j) {
        const float v = (up.*way)(static_cast<float>(j) / static_cast<float>(height));
        for (size_t i = 0; i < row.size(); ++i) row[i] = source.GetPixelBilinear(columns[i], v);
        target->SetPixels(0, j, width, 1, row);
    }
    return target;
}

void RequireSmallerMiddle(const Texture& a, int width, int height, int middleWidth, int middleHeight) {
    if (middleWidth <= 0 || middleHeight <= 0 || std::min(a.Width(), width) <= middleWidth ||
        std::min(a.Height(), height) <= middleHeight)
        throw engine::InvalidArgumentError(
            "Both pictures have to be larger than the middle that keeps its scale");
}

}  // namespace

Asset<Texture> WarpBorders(const Texture& source, int width, int height, int middleWidth, int middleHeight) {
    RequireSmallerMiddle(source, width, height, middleWidth, middleHeight);
    return Remap(source, width, height, {source.Width(), width, middleWidth},
                 {source.Height(), height, middleHeight}, &BorderAxis::ToSource);
}

Asset<Texture> UnwarpBorders(const Texture& warped, int width, int height, int middleWidth,
                             int middleHeight) {
    RequireSmallerMiddle(warped, width, height, middleWidth, middleHeight);
    return Remap(warped, width, height, {width, warped.Width(), middleWidth},
                 {height, warped.Height(), middleHeight}, &BorderAxis::ToTarget);
}

void SavePng(const Texture& picture, const std::string& folder, const std::string& name) {
    engine::files::Write(folder + "/" + name + (name.ends_with(".png") ? "" : ".png"), picture.EncodePng());
}

}  // namespace Telvo::Tools
