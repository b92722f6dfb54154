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

/// Nothing here may need a destructor between the jump's two ends.
bool ReadJpeg(std::string_view bytes, uint32_t longestSide, jpeg_decompress_struct& info, JpegErrors& errors,
              DecodedPicture& picture) {
    if (setjmp(errors.back)) return false;
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    jpeg_read_header(&info, TRUE);
    if (!Fits(info.image_width, info.image_height, longestSide)) {
        std::strcpy(errors.reason, "too many pixels");
        return false;
    }
    info.out_color_space = JCS_EXT_RGBA;
    jpeg_start_decompress(&info);
    picture.width = static_cast<int>(info.output_width);
    picture.height = static_cast<int>(info.output_height);
    picture.pixels.resize(size_t{info.output_width} * info.output_height * 4);
    while (info.output_scanline < info.output_height) {
        const size_t row = info.output_height - 1 - info.output_scanline;
        auto* line = reinterpret_cast<JSAMPLE*>(picture.pixels.data() + row * info.output_width * 4);
        jpeg_read_scanlines(&info, &line, 1);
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
    const bool read = ReadJpeg(bytes, longestSide, info, errors, picture);
    jpeg_destroy_decompress(&info);
    if (!read) Refuse(errors.reason);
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
