#include <cstdio>
// Needs FILE from <cstdio>:
#include <jpeglib.h>
// Needs jpeglib.h:
#include <jerror.h>
#include <png.h>

#include <csetjmp>
#include <cstring>

#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/render/Pixels.h"

namespace engine {

namespace {

// Limits, so that a small damaged file can't use up all memory.
constexpr uint32_t DefaultLongestSide = 16384;
constexpr uint64_t MostPixels = 64u << 20;

[[noreturn]] void ThrowError(const std::string& reason) {
    throw InvalidArgumentError("Can't decode the image: " + reason);
}

bool Fits(uint32_t width, uint32_t height, uint32_t longestSide) {
    return width > 0 && height > 0 && width <= longestSide && height <= longestSide &&
           uint64_t{width} * height <= MostPixels;
}

struct PngErrors {
    /// Where StopPng() continues; set by ReadPng().
    jmp_buf back;
    std::string reason;
};

/// Called by libpng after an error. Must not return.
void StopPng(png_structp png, png_const_charp reason) {
    auto* errors = static_cast<PngErrors*>(png_get_error_ptr(png));
    errors->reason = reason;
    std::longjmp(errors->back, 1);
}

/// Called by libpng for damage that it can ignore.
void IgnorePngWarning(png_structp, png_const_charp) {}

/// Called by libpng before the first row. Requests RGBA with 8 bits per channel for all kinds of files.
void StartPngRows(png_structp png, png_infop info) {
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    png_set_alpha_mode(png, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB);
    png_set_interlace_handling(png);
    png_read_update_info(png, info);
}

/// Called by libpng for each row, and for interlaced files several times.
void StorePngRow(png_structp png, png_bytep row, png_uint_32 number, int) {
    auto& picture = *static_cast<DecodedPicture*>(png_get_progressive_ptr(png));
    const size_t width = static_cast<size_t>(picture.width), height = static_cast<size_t>(picture.height);
    // The file begins with the top row, which is the last one in memory.
    std::byte* line = picture.pixels.data() + (height - 1 - number) * width * 4;
    png_progressive_combine_row(png, reinterpret_cast<png_bytep>(line), row);
}

/// Decodes the file, or returns false after an error. Errors jump back into this function with longjmp(), so
/// none of its variables may need a destructor.
bool ReadPng(std::string_view bytes, png_structp png, png_infop info, PngErrors& errors,
             DecodedPicture& picture) {
    if (setjmp(errors.back)) return false;

    // Skip compressed texts and colour profiles. They aren't needed, and a few bytes can expand to megabytes.
    constexpr int SkippedChunks = 3;
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER,
                                reinterpret_cast<png_const_bytep>("zTXt\0iTXt\0iCCP"), SkippedChunks);

    // Use libpng's progressive functions, because they stop after the last row. The others decompress all
    // data that follows, which can be gigabytes.
    png_set_progressive_read_fn(png, &picture, &StartPngRows, &StorePngRow, nullptr);
    png_process_data(png, info, reinterpret_cast<png_bytep>(const_cast<char*>(bytes.data())), bytes.size());

    // A truncated file causes no error. Check that the last row was read, or the last pass if the file is
    // interlaced.
    return png_get_current_row_number(png) == static_cast<png_uint_32>(picture.height) ||
           png_get_current_pass_number(png) == PNG_INTERLACE_ADAM7_PASSES;
}

void DecodePng(std::string_view bytes, uint32_t longestSide, DecodedPicture& picture) {
    // Positions in the header, which must be the first chunk.
    constexpr size_t Kind = 12, Width = 16, Height = 20, End = 24;
    if (bytes.size() < End || bytes.substr(Kind, 4) != "IHDR") ThrowError("it has no header");
    const auto* header = reinterpret_cast<png_const_bytep>(bytes.data());
    const uint32_t width = png_get_uint_32(header + Width), height = png_get_uint_32(header + Height);
    if (!Fits(width, height, longestSide))
        ThrowError(Format("{0} x {1} pixels aren't supported", width, height));

    picture.width = static_cast<int>(width);
    picture.height = static_cast<int>(height);
    picture.pixels.resize(size_t{width} * height * 4);

    // The reason if ReadPng() misses rows. After other errors, StopPng() replaces it.
    PngErrors errors{.back = {}, .reason = "it is truncated"};
    png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, &errors, &StopPng, &IgnorePngWarning);
    png_infop info = png_create_info_struct(png);
    const bool isComplete = ReadPng(bytes, png, info, errors, picture);
    png_destroy_read_struct(&png, &info, nullptr);
    if (!isComplete) ThrowError(errors.reason);
}

struct JpegErrors {
    /// Must be the first member: libjpeg passes on a pointer to it, which is converted to JpegErrors.
    jpeg_error_mgr manager;
    /// Where decoding continues after an error; set by ReadJpeg().
    jmp_buf back;
    char reason[JMSG_LENGTH_MAX];
};

/// Called by libjpeg after an error. Must not return.
void StopJpeg(j_common_ptr info) {
    auto* errors = reinterpret_cast<JpegErrors*>(info->err);
    info->err->format_message(info, errors->reason);
    std::longjmp(errors->back, 1);
}

/// Called by libjpeg for warnings and messages. Stops decoding if data is missing or damaged: libjpeg only
/// warns about this, and fills the gap with grey.
void StopOnDamage(j_common_ptr info, int level) {
    const int code = info->err->msg_code;
    const bool isWarning = level < 0;
    const bool isDamage = code == JWRN_JPEG_EOF || code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE;
    if (isWarning && isDamage) StopJpeg(info);
}

/// Stops decoding after too many scans. Each scan goes over the whole picture, however few bytes it has.
/// Photos have a dozen scans; thousands of them would keep a thread busy for minutes.
void LimitScans(j_common_ptr info) {
    constexpr int MostScans = 100;
    if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number <= MostScans) return;
    auto* errors = reinterpret_cast<JpegErrors*>(info->err);
    std::strcpy(errors->reason, "the JPEG file has too many scans");
    std::longjmp(errors->back, 1);
}

/// Reads a number of `size` bytes from Exif data. Returns 0 if the data ends before.
uint32_t ReadExifNumber(std::string_view tags, size_t position, size_t size) {
    if (position + size > tags.size()) return 0;
    const bool isLittleEndian = tags.starts_with("II");
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i) {
        const size_t next = isLittleEndian ? position + size - 1 - i : position + i;
        value = value << 8 | static_cast<uint8_t>(tags[next]);
    }
    return value;
}

/// Converts Exif's number for an orientation. 1: upright, 3: upside down, 6 and 8: turned to one side. 2, 4,
/// 5 and 7 are mirrored.
PictureOrientation FromExifOrientation(uint32_t number) {
    if (number < 1 || number > 8) return {};
    return {.swapped = number > 4,
            .mirrored = number == 2 || number == 3 || number == 6 || number == 7,
            .flipped = number == 3 || number == 4 || number == 7 || number == 8};
}

/// Reads the orientation that a camera has stored with a photo, and returns how to turn the photo upright.
PictureOrientation ReadExif(std::string_view exif) {
    constexpr std::string_view Head("Exif\0\0", 6);
    if (!exif.starts_with(Head)) return {};
    const std::string_view tags = exif.substr(Head.size());

    // The data contains the position of a list, which begins with the number of its entries. Each entry has a
    // tag, a type, a count and a value.
    constexpr size_t ListPosition = 4, EntrySize = 12, ValueOffset = 8;
    constexpr uint32_t OrientationTag = 0x0112;
    const size_t list = ReadExifNumber(tags, ListPosition, 4);
    const size_t first = list + 2, end = first + ReadExifNumber(tags, list, 2) * EntrySize;
    for (size_t entry = first; entry < end && entry < tags.size(); entry += EntrySize) {
        if (ReadExifNumber(tags, entry, 2) == OrientationTag)
            return FromExifOrientation(ReadExifNumber(tags, entry + ValueOffset, 2));
    }
    return {};
}

/// Returns how to turn the photo upright, as its Exif data says. Checks all markers that were saved, because
/// those of other metadata have the same number as the one with Exif data.
PictureOrientation FindJpegOrientation(const jpeg_decompress_struct& info) {
    for (jpeg_saved_marker_ptr marker = info.marker_list; marker; marker = marker->next) {
        const PictureOrientation orientation =
            ReadExif({reinterpret_cast<const char*>(marker->data), marker->data_length});
        if (orientation != PictureOrientation()) return orientation;
    }
    return {};
}

/// Converts a row from CMYK to RGBA. `inverted`: true if 0 means full ink in this file, and 255 no ink.
void CmykToRgba(JSAMPLE* line, JDIMENSION width, bool inverted) {
    for (JSAMPLE* pixel = line; pixel < line + size_t{width} * 4; pixel += 4) {
        // How much light an ink lets through. Cyan, magenta and yellow take away red, green and blue light;
        // black takes away all.
        const auto lightThrough = [&](int ink) { return inverted ? pixel[ink] : 255 - pixel[ink]; };
        const int lightThroughBlack = lightThrough(3);
        for (int i = 0; i < 3; ++i)
            pixel[i] = static_cast<JSAMPLE>(lightThrough(i) * lightThroughBlack / 255);
        pixel[3] = 255;
    }
}

/// Decodes the rows into `picture`.
void ReadJpegRows(jpeg_decompress_struct& info, DecodedPicture& picture) {
    // Files for print have the colours cyan, magenta, yellow and black.
    const bool isCmyk = info.num_components == 4;
    info.out_color_space = isCmyk ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(&info);
    picture.width = static_cast<int>(info.output_width);
    picture.height = static_cast<int>(info.output_height);
    picture.pixels.resize(size_t{info.output_width} * info.output_height * 4);

    while (info.output_scanline < info.output_height) {
        // The file begins with the top row, which is the last one in memory.
        const size_t row = info.output_height - 1 - info.output_scanline;
        auto* line = reinterpret_cast<JSAMPLE*>(picture.pixels.data() + row * info.output_width * 4);
        jpeg_read_scanlines(&info, &line, 1);
        // Programs that write Adobe's marker store inverted colours.
        if (isCmyk) CmykToRgba(line, info.output_width, info.saw_Adobe_marker);
    }
    jpeg_finish_decompress(&info);
}

/// Decodes the file, or returns false after an error. Errors jump back into this function with longjmp(), so
/// none of its variables may need a destructor. The same is true for the functions that it calls.
bool ReadJpeg(std::string_view bytes, uint32_t longestSide, jpeg_decompress_struct& info, JpegErrors& errors,
              DecodedPicture& picture, PictureOrientation& orientation) {
    if (setjmp(errors.back)) return false;

    jpeg_create_decompress(&info);
    // While decoding, libjpeg calls LimitScans(), which stops at files with too many scans.
    jpeg_progress_mgr progress{&LimitScans};
    info.progress = &progress;
    jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    constexpr int ExifMarker = JPEG_APP0 + 1;
    constexpr unsigned int LongestMarker = 0xFFFF;
    jpeg_save_markers(&info, ExifMarker, LongestMarker);
    jpeg_read_header(&info, TRUE);

    // Hardly any program writes files with arithmetic coding. A hostile one of a few kilobytes would take 10
    // seconds.
    if (info.arith_code) {
        std::strcpy(errors.reason, "arithmetic coding isn't supported");
        return false;
    }
    if (!Fits(info.image_width, info.image_height, longestSide)) {
        std::strcpy(errors.reason, "it has too many pixels");
        return false;
    }

    orientation = FindJpegOrientation(info);
    ReadJpegRows(info, picture);
    return true;
}

void DecodeJpeg(std::string_view bytes, uint32_t longestSide, DecodedPicture& picture) {
    jpeg_decompress_struct info{};
    JpegErrors errors{};
    info.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = &StopJpeg;
    errors.manager.emit_message = &StopOnDamage;
    PictureOrientation orientation;
    const bool isComplete = ReadJpeg(bytes, longestSide, info, errors, picture, orientation);
    jpeg_destroy_decompress(&info);
    if (!isComplete) ThrowError(errors.reason);

    const bool isUpright = orientation == PictureOrientation();
    if (isUpright) return;
    std::vector<std::byte> upright(picture.pixels.size());
    CopyUpright(picture.pixels.data(), picture.width, picture.height, static_cast<size_t>(picture.width) * 4,
                orientation, upright.data());
    picture.pixels = std::move(upright);
    if (orientation.swapped) std::swap(picture.width, picture.height);
}

}  // namespace

DecodedPicture DecodePicture(std::string_view bytes, int longestSide) {
    DecodedPicture picture;
    DecodePicture(bytes, picture, longestSide);
    return picture;
}

void DecodePicture(std::string_view bytes, DecodedPicture& picture, int longestSide) {
    const uint32_t limit = longestSide > 0 ? static_cast<uint32_t>(longestSide) : DefaultLongestSide;
    // Both kinds of files begin with bytes that identify them.
    if (bytes.starts_with("\x89PNG"))
        DecodePng(bytes, limit, picture);
    else if (bytes.starts_with("\xff\xd8"))
        DecodeJpeg(bytes, limit, picture);
    else
        ThrowError(bytes.empty() ? "it is empty" : "it is neither PNG nor JPEG");
}

std::string EncodePngPicture(int width, int height, const std::byte* pixels) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(width);
    image.height = static_cast<png_uint_32>(height);
    image.format = PNG_FORMAT_RGBA;

    // Reserve the largest possible size. libpng then sets `size` to the real one.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::string file(size, '\0');
    // A negative stride, because the bottom row comes first in `pixels`.
    const int stride = -width * 4;
    const bool isEncoded = png_image_write_to_memory(&image, file.data(), &size, /*convert_to_8_bit=*/0,
                                                     pixels, stride, /*colormap=*/nullptr);
    if (!isEncoded) throw std::runtime_error(std::string("Can't encode the image as PNG: ") + image.message);
    file.resize(size);
    return file;
}

}  // namespace engine
