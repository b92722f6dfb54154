#include "engine/render/Pixels.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace engine {

/// A half has 1 bit for the sign, 5 for the exponent, which is stored with this number added, and 10 for the
/// fraction.
constexpr int HalfExponentBias = 15;

float FromHalf(uint16_t half) {
    // Exponents with a meaning of their own: very small numbers, and infinity or NaN.
    constexpr int Subnormal = 0, Special = 31;
    const bool isNegative = (half & 0x8000) != 0;
    const int exponent = half >> 10 & 31;
    const float fraction = static_cast<float>(half & 1023) / 1024;

    float size = 0;
    if (exponent == Special)
        size = fraction == 0 ? INFINITY : NAN;
    else if (exponent == Subnormal)
        size = std::ldexp(fraction, 1 - HalfExponentBias);
    else
        size = std::ldexp(1 + fraction, exponent - HalfExponentBias);
    return isNegative ? -size : size;
}

uint16_t ToHalf(float value) {
    constexpr uint16_t NotANumber = 0x7e00, Infinity = 0x7c00;
    constexpr float RoundsToInfinity = 65520, SmallestNormal = 6.1035156e-5f;
    // Numbers below `SmallestNormal` are stored as multiples of 1 / SubnormalSteps.
    constexpr float SubnormalSteps = 16777216;
    const auto sign = static_cast<uint16_t>(std::signbit(value) ? 0x8000 : 0);
    const float size = std::abs(value);
    if (std::isnan(value)) return NotANumber;
    if (size >= RoundsToInfinity) return sign | Infinity;
    if (size < SmallestNormal) return sign | static_cast<uint16_t>(std::nearbyint(size * SubnormalSteps));

    int exponent = 0;
    const float fraction = std::frexp(size, &exponent);  // at least 0.5, less than 1
    // `rounded` goes from 1024 to 2048. A half doesn't store the highest bit. Added below, it increases the
    // exponent by one instead, or by two if the fraction was rounded up to 1.
    const auto rounded = static_cast<int>(std::nearbyint(fraction * 2048));
    // Subtract one for that bit, and one because the fraction begins at 0.5, not at 1.
    const int storedExponent = exponent + HalfExponentBias - 2;
    return sign | static_cast<uint16_t>(storedExponent * 1024 + rounded);
}

namespace {

template <typename T>
T ReadValue(const std::byte* from, size_t index = 0) {
    T value;
    std::memcpy(&value, from + index * sizeof(T), sizeof(T));
    return value;
}
template <typename T>
void WriteValue(std::byte* to, T value, size_t index = 0) {
    std::memcpy(to + index * sizeof(T), &value, sizeof(T));
}

uint8_t ToByte(float value) { return static_cast<uint8_t>(std::lround(Clamp01(value) * 255)); }

}  // namespace

size_t PixelSize(TextureFormat format) {
    constexpr size_t Sizes[] = {4, 8, 2, 4, 16, 4, 16};  // in the order of TextureFormat
    return Sizes[static_cast<size_t>(format)];
}

Colour ReadPixel(TextureFormat format, const std::byte* pixel) {
    const auto byte = [&](size_t i) { return static_cast<float>(ReadValue<uint8_t>(pixel, i)) / 255; };
    const auto half = [&](size_t i) { return FromHalf(ReadValue<uint16_t>(pixel, i)); };
    switch (format) {
        case TextureFormat::Rgba8:
            return {byte(0), byte(1), byte(2), byte(3)};
        case TextureFormat::RgbaHalf:
            return {half(0), half(1), half(2), half(3)};
        case TextureFormat::RHalf:
            return {half(0), 0, 0, 1};
        case TextureFormat::RgbaFloat:
            return ReadValue<Colour>(pixel);
        default:
            // Not supported for R11G11B10, Depth and Numbers.
            return Colour::Clear();
    }
}

void WritePixel(TextureFormat format, std::byte* pixel, Colour colour) {
    const float parts[] = {colour.r, colour.g, colour.b, colour.a};
    switch (format) {
        case TextureFormat::Rgba8:
            for (size_t i = 0; i < 4; ++i) WriteValue(pixel, ToByte(parts[i]), i);
            break;
        case TextureFormat::RgbaHalf:
            for (size_t i = 0; i < 4; ++i) WriteValue(pixel, ToHalf(parts[i]), i);
            break;
        case TextureFormat::RHalf:
            WriteValue(pixel, ToHalf(colour.r));
            break;
        case TextureFormat::RgbaFloat:
            WriteValue(pixel, colour);
            break;
        default:
            // Not supported for R11G11B10, Depth and Numbers.
            break;
    }
}

void CopyUpright(const std::byte* from, int width, int height, size_t stride,
                 const PictureOrientation& orientation, std::byte* to) {
    // `swapped` exchanges rows and columns so that the top left pixel stays in its corner. Exchanging x and y
    // keeps the bottom left one there instead, since the bottom row comes first in memory. So also reverse
    // both directions then.
    const bool reversesColumns = orientation.mirrored != orientation.swapped;
    const bool reversesRows = orientation.flipped != orientation.swapped;
    const int columns = orientation.swapped ? height : width, rows = orientation.swapped ? width : height;

    // Copy several rows at a time, since the pixels of a column are far apart in memory.
    constexpr int RowsTogether = 16;
    for (int first = 0; first < height; first += RowsTogether) {
        const int end = std::min(first + RowsTogether, height);
        for (int x = 0; x < width; ++x) {
            for (int y = first; y < end; ++y) {
                int column = orientation.swapped ? y : x, row = orientation.swapped ? x : y;
                if (reversesColumns) column = columns - 1 - column;
                if (reversesRows) row = rows - 1 - row;
                const size_t target =
                    static_cast<size_t>(row) * static_cast<size_t>(columns) + static_cast<size_t>(column);
                const size_t source = static_cast<size_t>(y) * stride + static_cast<size_t>(x) * 4;
                std::memcpy(to + target * 4, from + source, 4);
            }
        }
    }
}

namespace {

/// How to mix one pixel when a row or column is reduced to half its length. `first`, `second`: the
/// neighbouring pixels from which it's mixed. `weight`: the weight of `second`, out of 256.
struct PixelBlend {
    size_t first, second;
    uint32_t weight;
};

/// Returns how to reduce a row or column of `length` pixels to half its length.
std::vector<PixelBlend> HalvingBlends(int length) {
    std::vector<PixelBlend> blends;
    const int half = std::max(length / 2, 1);
    for (int i = 0; i < half; ++i) {
        // The centre of the new pixel, measured in old pixels from the centre of the first one.
        const float centre =
            (static_cast<float>(i) + 0.5f) * static_cast<float>(length) / static_cast<float>(half) - 0.5f;
        const auto first = static_cast<int>(centre);
        const int second = std::min(first + 1, length - 1);
        const float share = centre - static_cast<float>(first);
        blends.push_back({.first = static_cast<size_t>(first),
                          .second = static_cast<size_t>(second),
                          .weight = static_cast<uint32_t>(share * 256)});
    }
    return blends;
}

/// Writes the picture to `to` with half its width and height. Returns the end of what it has written.
uint8_t* HalvePicture(const uint8_t* from, int width, int height, uint8_t* to) {
    // Mix each new pixel from two columns and two rows. In both directions, the weights add up to 256.
    const std::vector<PixelBlend> columns = HalvingBlends(width), rows = HalvingBlends(height);
    for (const PixelBlend& row : rows) {
        const uint8_t* low = from + row.first * static_cast<size_t>(width) * 4;
        const uint8_t* high = from + row.second * static_cast<size_t>(width) * 4;
        for (const PixelBlend& column : columns) {
            const size_t left = column.first * 4, right = column.second * 4;
            for (size_t channel = 0; channel < 4; ++channel) {
                const uint32_t below =
                    low[left + channel] * (256 - column.weight) + low[right + channel] * column.weight;
                const uint32_t above =
                    high[left + channel] * (256 - column.weight) + high[right + channel] * column.weight;
                // Divide by both sums of weights, 256 * 256. Adding half of that rounds the result.
                *to = static_cast<uint8_t>((below * (256 - row.weight) + above * row.weight + 32768) >> 16);
                ++to;
            }
        }
    }
    return to;
}

/// Returns the number of bytes of all mip levels below the full size.
size_t MipLevelsSize(int width, int height) {
    size_t size = 0;
    for (int level = 1; std::max(width, height) >> level > 0; ++level)
        size += static_cast<size_t>(std::max(width >> level, 1)) *
                static_cast<size_t>(std::max(height >> level, 1)) * 4;
    return size;
}

/// Appends the mean of a block of pixels to `result`. `left`, `low`: the block's first column and row.
void AppendMean(const DecodedPicture& picture, int left, int low, int columns, int rows,
                std::vector<std::byte>& result) {
    // Weight colours by opacity, since transparent pixels have no colour of their own.
    uint64_t colourSums[3] = {}, alphaSum = 0;
    for (int row = 0; row < rows; ++row) {
        const size_t first =
            static_cast<size_t>(low + row) * static_cast<size_t>(picture.width) + static_cast<size_t>(left);
        const std::byte* pixel = picture.pixels.data() + first * 4;
        for (int column = 0; column < columns; ++column, pixel += 4) {
            const auto alpha = std::to_integer<uint64_t>(pixel[3]);
            for (size_t i = 0; i < 3; ++i) colourSums[i] += std::to_integer<uint64_t>(pixel[i]) * alpha;
            alphaSum += alpha;
        }
    }

    // If the whole block is transparent, avoid a division by zero.
    const uint64_t weight = std::max<uint64_t>(alphaSum, 1);
    for (const uint64_t sum : colourSums) result.push_back(static_cast<std::byte>(sum / weight));
    const auto pixelCount = static_cast<uint64_t>(rows * columns);
    result.push_back(static_cast<std::byte>(alphaSum / pixelCount));
}

}  // namespace

std::vector<std::byte> MakeMipLevels(int width, int height, std::span<const std::byte> pixels) {
    std::vector<std::byte> levels(MipLevelsSize(width, height));
    const auto* larger = reinterpret_cast<const uint8_t*>(pixels.data());
    auto* smaller = reinterpret_cast<uint8_t*>(levels.data());
    while (width > 1 || height > 1) {
        uint8_t* end = HalvePicture(larger, width, height, smaller);
        larger = smaller;
        smaller = end;
        width = std::max(width / 2, 1);
        height = std::max(height / 2, 1);
    }
    return levels;
}

DecodedPicture Shrink(DecodedPicture picture, int side) {
    // Each pixel of the result is the mean of a block with `factor` pixels on each side.
    const int factor = (std::max(picture.width, picture.height) + side - 1) / side;
    if (factor <= 1) return picture;
    DecodedPicture small{std::max(picture.width / factor, 1), std::max(picture.height / factor, 1), {}};
    small.pixels.reserve(static_cast<size_t>(small.width) * static_cast<size_t>(small.height) * 4);
    // Don't read beyond the edge: a long, thin picture can have fewer pixels across than `factor`.
    const int columns = std::min(factor, picture.width), rows = std::min(factor, picture.height);

    for (int y = 0; y < small.height; ++y) {
        for (int x = 0; x < small.width; ++x)
            AppendMean(picture, x * factor, y * factor, columns, rows, small.pixels);
    }
    return small;
}

}  // namespace engine
