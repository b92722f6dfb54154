#include "engine/render/Pixels.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace engine {

float FromHalf(uint16_t half) {
    const int exponent = half >> 10 & 31;
    const float fraction = static_cast<float>(half & 1023) / 1024;
    float size = exponent == 0 ? std::ldexp(fraction, -14) : std::ldexp(1 + fraction, exponent - 15);
    if (exponent == 31) size = fraction == 0 ? INFINITY : NAN;
    return half & 0x8000 ? -size : size;
}

uint16_t ToHalf(float value) {
    const auto sign = static_cast<uint16_t>(std::signbit(value) ? 0x8000 : 0);
    const float size = std::abs(value);
    if (std::isnan(value)) return 0x7e00;
    if (size >= 65520) return sign | 0x7c00;
    if (size < 6.1035156e-5f) return sign | static_cast<uint16_t>(std::nearbyint(size * 16777216.0f));
    int exponent = 0;
    const float fraction = std::frexp(size, &exponent);  // at least 0.5, less than 1
    const auto rounded = static_cast<int>(std::nearbyint(fraction * 2048));
    return sign | static_cast<uint16_t>((exponent + 13) * 1024 + rounded);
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
    constexpr size_t Sizes[] = {4, 8, 2, 4, 16, 4, 16};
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
            break;
    }
}

void CopyUpright(const std::byte* from, int width, int height, size_t stride,
                 const PictureOrientation& orientation, std::byte* to) {
    // `orientation` counts the rows from the top, but in memory, the bottom row comes first. If rows become
    // columns, this difference reverses both directions.
    const bool left = orientation.mirrored != orientation.swapped,
               down = orientation.flipped != orientation.swapped;
    const int columns = orientation.swapped ? height : width, rows = orientation.swapped ? width : height;
    // Copy several rows at a time, since the pixels of a column are far apart in memory.
    constexpr int Together = 16;
    for (int first = 0; first < height; first += Together) {
        const int last = std::min(first + Together, height);
        for (int x = 0; x < width; ++x) {
            for (int y = first; y < last; ++y) {
                const int column = orientation.swapped ? y : x, row = orientation.swapped ? x : y;
                const size_t place =
                    static_cast<size_t>(down ? rows - 1 - row : row) * static_cast<size_t>(columns) +
                    static_cast<size_t>(left ? columns - 1 - column : column);
                std::memcpy(to + place * 4,
                            from + static_cast<size_t>(y) * stride + static_cast<size_t>(x) * 4, 4);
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

std::vector<PixelBlend> HalvingBlends(int length) {
    std::vector<PixelBlend> blends;
    const int half = std::max(length / 2, 1);
    for (int i = 0; i < half; ++i) {
        const float place =
            (static_cast<float>(i) + 0.5f) * static_cast<float>(length) / static_cast<float>(half) - 0.5f;
        const auto first = static_cast<int>(place);
        blends.push_back({static_cast<size_t>(first), static_cast<size_t>(std::min(first + 1, length - 1)),
                          static_cast<uint32_t>((place - static_cast<float>(first)) * 256)});
    }
    return blends;
}

}  // namespace

std::vector<std::byte> MakeMipLevels(int width, int height, std::span<const std::byte> pixels) {
    size_t size = 0;
    for (int level = 1; std::max(width, height) >> level > 0; ++level)
        size += static_cast<size_t>(std::max(width >> level, 1)) *
                static_cast<size_t>(std::max(height >> level, 1)) * 4;
    std::vector<std::byte> smaller(size);
    const auto* from = reinterpret_cast<const uint8_t*>(pixels.data());
    auto* to = reinterpret_cast<uint8_t*>(smaller.data());
    while (width > 1 || height > 1) {
        const std::vector<PixelBlend> columns = HalvingBlends(width), rows = HalvingBlends(height);
        const uint8_t* next = to;
        for (const PixelBlend& row : rows) {
            const uint8_t* low = from + row.first * static_cast<size_t>(width) * 4;
            const uint8_t* high = from + row.second * static_cast<size_t>(width) * 4;
            for (const PixelBlend& column : columns) {
                const size_t left = column.first * 4, right = column.second * 4;
                for (size_t i = 0; i < 4; ++i) {
                    const uint32_t below =
                        low[left + i] * (256 - column.weight) + low[right + i] * column.weight;
                    const uint32_t above =
                        high[left + i] * (256 - column.weight) + high[right + i] * column.weight;
                    *to++ =
                        static_cast<uint8_t>((below * (256 - row.weight) + above * row.weight + 32768) >> 16);
                }
            }
        }
        from = next;
        width = std::max(width / 2, 1);
        height = std::max(height / 2, 1);
    }
    return smaller;
}

DecodedPicture Shrink(DecodedPicture picture, int side) {
    const int factor = (std::max(picture.width, picture.height) + side - 1) / side;
    if (factor <= 1) return picture;
    DecodedPicture small{std::max(picture.width / factor, 1), std::max(picture.height / factor, 1), {}};
    small.pixels.reserve(static_cast<size_t>(small.width) * static_cast<size_t>(small.height) * 4);
    // Don't read beyond the edge: a long, thin picture can have fewer pixels across than `factor`.
    const int columns = std::min(factor, picture.width), rows = std::min(factor, picture.height);
    for (int y = 0; y < small.height; ++y) {
        for (int x = 0; x < small.width; ++x) {
            // Weight colours by opacity, since transparent pixels have no colour of their own.
            uint64_t colour[3] = {}, opacity = 0;
            for (int row = 0; row < rows; ++row) {
                const size_t first =
                    static_cast<size_t>(y * factor + row) * static_cast<size_t>(picture.width) +
                    static_cast<size_t>(x * factor);
                const std::byte* pixel = picture.pixels.data() + first * 4;
                for (int column = 0; column < columns; ++column, pixel += 4) {
                    const auto cover = std::to_integer<uint64_t>(pixel[3]);
                    for (size_t i = 0; i < 3; ++i) colour[i] += std::to_integer<uint64_t>(pixel[i]) * cover;
                    opacity += cover;
                }
            }
            for (const uint64_t part : colour)
                small.pixels.push_back(static_cast<std::byte>(part / std::max<uint64_t>(opacity, 1)));
            small.pixels.push_back(static_cast<std::byte>(opacity / static_cast<uint64_t>(rows * columns)));
        }
    }
    return small;
}

}  // namespace engine
