#include <cstdio>
// After the system's FILE:
#include <jpeglib.h>
// After jpeglib.h:
#include <jerror.h>
#include <png.h>

#include <csetjmp>
#include <cstring>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/render/Pixels.h"

namespace engine {

namespace {

// A few bytes of a damaged file must not ask for all memory.
constexpr uint32_t LongestSide = 16384;
constexpr uint64_t MostPixels = 64u << 20;

[[noreturn]] void Refuse(const std::string& reason) {
    throw InvalidArgumentError("The picture can't be read: " + reason);
}

bool Fits(uint32_t width, uint32_t height, uint32_t longestSide) {
    return width > 0 && height > 0 && width <= longestSide && height <= longestSide &&
           uint64_t{width} * height <= MostPixels;
}

void DecodePng(std::string_view bytes, uint32_t longestSide, DecodedPicture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    const auto refuse = [&] {
        const std::string reason = image.message;
        png_image_free(&image);
        Refuse(reason);
    };
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size())) refuse();
    if (!Fits(image.width, image.height, longestSide)) {
        png_image_free(&image);
        Refuse(Format("{0} x {1} pixels", image.width, image.height));
    }
    image.format = PNG_FORMAT_RGBA;
    picture.width = static_cast<int>(image.width);
    picture.height = static_cast<int>(image.height);
    picture.pixels.resize(PNG_IMAGE_SIZE(image));
    // A negative distance between rows writes the first one last.
    if (!png_image_finish_read(&image, nullptr, picture.pixels.data(), -static_cast<int>(image.width) * 4,
                               nullptr))
        refuse();
}

struct JpegErrors {
    jpeg_error_mgr manager;
    jmp_buf back;
    char reason[JMSG_LENGTH_MAX];
};

void StopJpeg(j_common_ptr info) {
    auto* errors = reinterpret_cast<JpegErrors*>(info->err);
    info->err->format_message(info, errors->reason);
    std::longjmp(errors->back, 1);
}

/// Missing or damaged data is only a warning to the library, which then paints grey.
void JudgeJpegMessage(j_common_ptr info, int level) {
    const int code = info->err->msg_code;
    if (level < 0 && (code == JWRN_JPEG_EOF || code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE))
        StopJpeg(info);
}

/// What the camera notes of how it was held.
Uprighting ReadExif(std::string_view exif) {
    constexpr std::string_view Head("Exif\0\0", 6);
    if (!exif.starts_with(Head)) return {};
    const std::string_view tags = exif.substr(Head.size());
    const bool littleEnd = tags.starts_with("II");
    const auto number = [&](size_t at, size_t size) {
        uint32_t value = 0;
        for (size_t i = 0; i < size && at + size <= tags.size(); ++i)
            value = value << 8 | static_cast<uint8_t>(tags[littleEnd ? at + size - 1 - i : at + i]);
        return value;
    };
    constexpr size_t Entry = 12;
    constexpr uint32_t Orientation = 0x0112;
    const size_t list = number(4, 4), count = number(list, 2);
    for (size_t at = list + 2; at < list + 2 + count * Entry && at < tags.size(); at += Entry) {
        if (number(at, 2) != Orientation) continue;
        const uint32_t how = number(at + 8, 2);
        if (how < 1 || how > 8) return {};
        return {.swapped = how > 4,
                .mirrored = how == 2 || how == 3 || how == 6 || how == 7,
                .flipped = how == 3 || how == 4 || how == 7 || how == 8};
    }
    return {};
}

/// From the four colours of printing, each as much as is left of the light.
void PrintedToLight(JSAMPLE* line, JDIMENSION width, bool inverted) {
    for (JSAMPLE* pixel = line; pixel < line + size_t{width} * 4; pixel += 4) {
        const auto light = [&](int ink) { return inverted ? pixel[ink] : 255 - pixel[ink]; };
        const int black = light(3);
        for (int i = 0; i < 3; ++i) pixel[i] = static_cast<JSAMPLE>(light(i) * black / 255);
        pixel[3] = 255;
    }
}

/// Nothing here may need a destructor between the jump's two ends.
bool ReadJpeg(std::string_view bytes, uint32_t longestSide, jpeg_decompress_struct& info, JpegErrors& errors,
              DecodedPicture& picture, Uprighting& uprighting) {
    if (setjmp(errors.back)) return false;
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    constexpr int Exif = JPEG_APP0 + 1;
    jpeg_save_markers(&info, Exif, 0xFFFF);
    jpeg_read_header(&info, TRUE);
    if (!Fits(info.image_width, info.image_height, longestSide)) {
        std::strcpy(errors.reason, "too many pixels");
        return false;
    }
    // Other notes have the same mark.
    for (jpeg_saved_marker_ptr each = info.marker_list; each && uprighting == Uprighting(); each = each->next)
        uprighting = ReadExif({reinterpret_cast<const char*>(each->data), each->data_length});
    const bool printed = info.num_components == 4;
    info.out_color_space = printed ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(&info);
    picture.width = static_cast<int>(info.output_width);
    picture.height = static_cast<int>(info.output_height);
    picture.pixels.resize(size_t{info.output_width} * info.output_height * 4);
    while (info.output_scanline < info.output_height) {
        const size_t row = info.output_height - 1 - info.output_scanline;
        auto* line = reinterpret_cast<JSAMPLE*>(picture.pixels.data() + row * info.output_width * 4);
        jpeg_read_scanlines(&info, &line, 1);
        if (printed) PrintedToLight(line, info.output_width, info.saw_Adobe_marker);
    }
    jpeg_finish_decompress(&info);
    return true;
}

void DecodeJpeg(std::string_view bytes, uint32_t longestSide, DecodedPicture& picture) {
    jpeg_decompress_struct info{};
    JpegErrors errors{};
    info.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = &StopJpeg;
    errors.manager.emit_message = &JudgeJpegMessage;
    Uprighting uprighting;
    const bool read = ReadJpeg(bytes, longestSide, info, errors, picture, uprighting);
    jpeg_destroy_decompress(&info);
    if (!read) Refuse(errors.reason);
    if (uprighting == Uprighting()) return;
    std::vector<std::byte> upright(picture.pixels.size());
    CopyUpright(picture.pixels.data(), picture.width, picture.height, static_cast<size_t>(picture.width) * 4,
                uprighting, upright.data());
    picture.pixels = std::move(upright);
    if (uprighting.swapped) std::swap(picture.width, picture.height);
}

}  // namespace

DecodedPicture DecodePicture(std::string_view bytes, int longestSide) {
    DecodedPicture picture;
    DecodePicture(bytes, picture, longestSide);
    return picture;
}

void DecodePicture(std::string_view bytes, DecodedPicture& picture, int longestSide) {
    const uint32_t longest = longestSide > 0 ? static_cast<uint32_t>(longestSide) : LongestSide;
    if (bytes.starts_with("\x89PNG")) return DecodePng(bytes, longest, picture);
    if (bytes.starts_with("\xff\xd8")) return DecodeJpeg(bytes, longest, picture);
    Refuse(bytes.empty() ? "it is empty" : "it is neither PNG nor JPEG");
}

std::string EncodePngPicture(int width, int height, const std::byte* pixels) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(width);
    image.height = static_cast<png_uint_32>(height);
    image.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::string file(size, '\0');
    if (!png_image_write_to_memory(&image, file.data(), &size, 0, pixels, -width * 4, nullptr))
        throw std::runtime_error(std::string("No PNG could be written: ") + image.message);
    file.resize(size);
    return file;
}

}  // namespace engine
