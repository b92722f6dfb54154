#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/render/Texture.h"

// Converts pixels, and decodes and encodes picture files. Rows are stored from bottom to top.

namespace engine {

float FromHalf(uint16_t half);
uint16_t ToHalf(float value);

/// Returns the number of bytes per pixel.
size_t PixelSize(TextureFormat format);
Colour ReadPixel(TextureFormat format, const std::byte* pixel);
void WritePixel(TextureFormat format, std::byte* pixel, Colour colour);

struct DecodedPicture {
    int width = 0, height = 0;
    std::vector<std::byte> pixels;  // RGBA, 8 bits each
};
/// Decodes a PNG or JPEG file. If that fails, throws an InvalidArgumentError with the reason. Refuses files
/// with a side longer than `longestSide` pixels before decoding them; 0 means 16384, the limit for textures.
/// Always refuses files with more than 64 * 1024 * 1024 pixels.
DecodedPicture DecodePicture(std::string_view bytes, int longestSide = 0);
/// Decodes a PNG or JPEG file into `picture`, and reuses the memory that `picture` already has.
void DecodePicture(std::string_view bytes, DecodedPicture& picture, int longestSide = 0);
/// How to turn a photo upright if the camera was rotated. `swapped`: rows become columns, and the top row
/// becomes the left column. After that, `mirrored` exchanges left and right, and `flipped` exchanges top and
/// bottom.
struct PictureOrientation {
    bool swapped = false, mirrored = false, flipped = false;
    bool operator==(const PictureOrientation&) const = default;
};
/// Copies a picture with four bytes per pixel, and turns the copy upright. The rows of `from` are `stride`
/// bytes apart; those of the copy have no gaps.
void CopyUpright(const std::byte* from, int width, int height, size_t stride,
                 const PictureOrientation& orientation, std::byte* to);
/// Returns all mip levels below the full size, one after the other. Each is half as large as the one before,
/// down to a single pixel.
std::vector<std::byte> MakeMipLevels(int width, int height, std::span<const std::byte> pixels);
/// Shrinks the picture by the smallest whole factor that leaves no side longer than `side` pixels.
DecodedPicture Shrink(DecodedPicture picture, int side);
std::string EncodePngPicture(int width, int height, const std::byte* pixels);

}  // namespace engine
