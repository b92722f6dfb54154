#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/render/Texture.h"

// Pixels as numbers and as picture files; rows from the bottom.

namespace engine {

float FromHalf(uint16_t half);
uint16_t ToHalf(float value);

/// Bytes that a pixel takes.
size_t PixelSize(TextureFormat format);
Colour ReadPixel(TextureFormat format, const std::byte* pixel);
void WritePixel(TextureFormat format, std::byte* pixel, Colour colour);

struct DecodedPicture {
    int width = 0, height = 0;
    std::vector<std::byte> pixels;  // RGBA, 8 bits each
};
/// PNG or JPEG. Throws an InvalidArgumentError with the reason, before decoding also for a side that is
/// longer than `longestSide` pixels; 0 takes whatever a texture can hold.
DecodedPicture DecodePicture(std::string_view bytes, int longestSide = 0);
/// The same into the memory of an earlier picture.
void DecodePicture(std::string_view bytes, DecodedPicture& picture, int longestSide = 0);
/// How to bring upright what a camera took that was held askew. As one sees the picture: rows become columns,
/// then right becomes left and up becomes down.
struct Uprighting {
    bool swapped = false, mirrored = false, flipped = false;
    bool operator==(const Uprighting&) const = default;
};
/// Copies a picture of four bytes a pixel. Its rows lie `stride` bytes apart, those of the copy side by side.
void CopyUpright(const std::byte* from, int width, int height, size_t stride, const Uprighting& how,
                 std::byte* to);
/// All smaller pictures of one, each half as large as the one before, down to a single pixel.
std::vector<std::byte> SmallerPictures(int width, int height, std::span<const std::byte> pixels);
/// Made smaller by the least whole factor with which no side is longer than `side` pixels.
DecodedPicture Shrink(DecodedPicture picture, int side);
std::string EncodePngPicture(int width, int height, const std::byte* pixels);

}  // namespace engine
