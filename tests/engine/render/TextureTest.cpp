#include "engine/render/Texture.h"

#include <jpeglib.h>
#include <sys/resource.h>

#include <random>

#include "Stage.h"
#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"

using namespace engine;

namespace {

/// Returns a texture that is red below and green above, with a blue pixel in the upper right corner.
Asset<Texture> Flag() {
    const auto picture = Asset<Texture>::Make(4, 2);
    for (int x = 0; x < 4; ++x) {
        picture->SetPixel(x, 0, Red);
        picture->SetPixel(x, 1, x == 3 ? Blue : Green);
    }
    return picture;
}

/// Returns the texture as a JPEG file. `held`: the number with which cameras store their orientation, or 0 to
/// leave it out. `forPrint`: makes a CMYK file. `inSteps`: makes a progressive file, with several scans.
std::string Jpeg(const Texture& picture, char held = 0, bool forPrint = false, bool inSteps = false) {
    jpeg_compress_struct info{};
    jpeg_error_mgr errors{};
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&info, &bytes, &size);
    info.image_width = static_cast<JDIMENSION>(picture.Width());
    info.image_height = static_cast<JDIMENSION>(picture.Height());
    info.input_components = 4;
    info.in_color_space = forPrint ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_set_defaults(&info);
    if (inSteps) jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    std::string notes("Exif\0\0MM\0*\0\0\0\10\0\1\1\22\0\3\0\0\0\1\0\1\0\0\0\0\0\0", 32);
    notes[25] = held;
    const auto* exif = reinterpret_cast<const JOCTET*>(notes.data());
    if (held) jpeg_write_marker(&info, JPEG_APP0 + 1, exif, static_cast<unsigned>(notes.size()));
    const auto* pixels = reinterpret_cast<const JSAMPLE*>(picture.Bytes().data());
    while (info.next_scanline < info.image_height) {
        JSAMPLE* row = const_cast<JSAMPLE*>(pixels + (info.image_height - 1 - info.next_scanline) *
                                                         info.image_width * 4);
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    std::string file(reinterpret_cast<char*>(bytes), size);
    jpeg_destroy_compress(&info);
    free(bytes);
    return file;
}

}  // namespace

TEST(Texture, PngKeepsPixelsWithTheFirstRowAtTheBottom) {
    const Asset<Texture> again = Texture::Decode(Flag()->EncodePng(), "Flag");
    EXPECT_EQ(again->Width(), 4);
    EXPECT_EQ(again->GetPixel(0, 0), Red);
    EXPECT_EQ(again->GetPixel(3, 1), Blue);
    EXPECT_EQ(again->GetPixel(4, 0), Colour::Clear()) << "to the right of the last pixel";
    EXPECT_EQ(again->GetPixelBilinear(0.5f, 0.5f).r, 0.5f) << "in the middle, between red and green";
}

TEST(Texture, PngWith16BitsIsDecoded) {
    // A single pixel, halfway between black and white
    constexpr char Grey[] =
        "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\1\0\0\0\1\x10\0\0\0\0j\xeeG\x16\0\0\0\vIDATx\x9c"
        "chh\0\0\1\x83\1\1\x18\65\"\x15\0\0\0\0IEND\xae"
        "B`\x82";
    const Asset<Texture> fine = Texture::Decode({Grey, sizeof Grey - 1});
    EXPECT_NEAR(fine->GetPixel(0, 0).g, 0.5f, 0.01f);
}

TEST(Texture, JpegIsDecodedWithTheFirstRowAtTheBottom) {
    // Black below, white above
    const auto large = Asset<Texture>::Make(32, 32);
    large->SetPixels(0, 16, 32, 16, std::vector<Colour>(512, Colour::White()));
    const Asset<Texture> photo = Texture::Decode(Jpeg(*large));
    EXPECT_LT(photo->GetPixel(5, 5).g, 0.1f);
    EXPECT_GT(photo->GetPixel(5, 28).g, 0.9f);
}

TEST(Texture, DamagedPictureIsRefusedOrHasTheRightSize) {
    // A texture with random amounts of red
    const auto noise = Asset<Texture>::Make(40, 30);
    std::mt19937 random(7);
    for (int y = 0; y < 30; ++y) {
        for (int x = 0; x < 40; ++x)
            noise->SetPixel(x, y, {static_cast<float>(random() % 256) / 255, 0.5f, 0, 1});
    }

    for (const std::string& file : {noise->EncodePng(), Jpeg(*noise)}) {
        // Cut off at least 24 bytes: the last few bytes contain no pixels, so a file without them is still
        // complete.
        for (size_t length = 0; length + 24 < file.size(); length += 1 + file.size() / 97)
            EXPECT_THROW(Texture::Decode(file.substr(0, length)), InvalidArgumentError)
                << "cut to " << length << " bytes";

        // Change three random bytes. This must either be noticed, or give a texture of the right size.
        for (int round = 0; round < 400; ++round) {
            std::string damaged = file;
            for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = static_cast<char>(random());
            try {
                const Asset<Texture> picture = Texture::Decode(damaged);
                EXPECT_EQ(picture->Bytes().size(), size_t{4} * picture->Width() * picture->Height());
            } catch (const InvalidArgumentError&) {
            }
        }
    }
}

TEST(Texture, PictureOfImpossibleWidthOrUnsupportedFormatIsRefused) {
    // The width is at byte 16 of every PNG file.
    std::string huge = Flag()->EncodePng();
    huge.replace(16, 4, "\x7f\xff\xff\xff", 4);
    EXPECT_THROW(Texture::Decode(huge), InvalidArgumentError);
    EXPECT_THROW(Texture::Decode("GIF89a"), InvalidArgumentError);

    // JPEG files may use arithmetic coding. The marker before the picture's size says so.
    std::string arithmetic = Jpeg(*Flag());
    arithmetic[arithmetic.find("\xff\xc0") + 1] = '\xc9';
    EXPECT_THAT([&] { Texture::Decode(arithmetic); },
                testing::ThrowsMessage<InvalidArgumentError>(testing::HasSubstr("arithmetic")));
}

TEST(Texture, JpegThatRepeatsItsLastScanIsRefused) {
    // In an empty image, the last scan changes nothing. So a file could repeat it any number of times, and
    // would take very long to decode.
    std::string scans = Jpeg(Texture(64, 64), 0, false, true);
    EXPECT_NO_THROW(Texture::Decode(scans));

    // Each scan starts with the marker ff da. The file's end marker has two bytes.
    const std::string last = scans.substr(scans.rfind("\xff\xda"));
    for (int i = 0; i < 100; ++i) scans.replace(scans.size() - 2, 2, last);
    EXPECT_THROW(Texture::Decode(scans), InvalidArgumentError);
}

TEST(Texture, OnlyThePixelsOfAPngAreUnpacked) {
    const auto bigEndian = [](size_t number) {
        std::string bytes;
        for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(number >> shift);
        return bytes;
    };
    // Returns a chunk of a PNG file. The content starts with the chunk's type. A gzip file ends with a
    // checksum and the length. A PNG chunk needs the same checksum, but in reverse byte order.
    const auto makeChunk = [&](const std::string& content) {
        const std::string end = GZip(content);
        return bigEndian(content.size() - 4) + content + std::string(end.rbegin() + 4, end.rbegin() + 8);
    };
    // This text takes a few kilobytes, but eight megabytes when it's unpacked. It's also valid as pixels.
    const std::string text(7'900'000, '\1'), zipped = GZip(text);
    const std::string packed = "\x78\x9c" + zipped.substr(10, zipped.size() - 18);
    uint32_t low = 1, high = 0;
    for (const char letter : text) {
        low = (low + static_cast<uint8_t>(letter)) % 65521;
        high = (high + low) % 65521;
    }
    const std::string note = makeChunk(std::string("zTXtk\0\0", 7) + packed + bigEndian(high << 16 | low));

    // Put thirty such texts after the signature of 8 bytes and the header chunk of 25 bytes. Unpacked, they
    // would take 237 megabytes.
    constexpr size_t SecondChunk = 33, EndChunkSize = 12;
    std::string file = Flag()->EncodePng();
    for (int i = 0; i < 30; ++i) file.insert(SecondChunk, note);
    const auto peakMegabytes = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss >> 10;
    };
    const auto before = peakMegabytes();
    EXPECT_EQ(Texture::Decode(file)->Width(), 4);
    EXPECT_LT(peakMegabytes() - before, 50);

    // The data after the last row could expand to gigabytes. So decoding stops before it, and doesn't notice
    // that its checksum is missing.
    file = Flag()->EncodePng();
    file.replace(SecondChunk, file.size() - SecondChunk - EndChunkSize, makeChunk("IDAT" + packed));
    EXPECT_NO_THROW(Texture::Decode(file));
}

class TexturePicture : public Stage {};

TEST_F(TexturePicture, JpegIsTurnedUprightInRgbAndCmyk) {
    // Black below, red in the upper left corner, blue in the upper right one
    const auto photo = Asset<Texture>::Make(64, 32);
    photo->SetPixels(0, 0, 64, 32, std::vector<Colour>(64 * 32, Colour::Black()));
    photo->SetPixels(0, 16, 32, 16, std::vector<Colour>(32 * 16, Red));
    photo->SetPixels(32, 16, 32, 16, std::vector<Colour>(32 * 16, Blue));

    // The expected colours in the corners: upper left, upper right, lower left, lower right. The index is the
    // orientation that the camera has stored, or 0 for none.
    constexpr const char* Corners[] = {"rbkk", "rbkk", "brkk", "kkbr", "kkrb",
                                       "rkbk", "krkb", "kbkr", "bkrk"};

    for (const bool forPrint : {false, true}) {
        for (size_t held = 0; held < std::size(Corners); ++held) {
            const auto seen = Texture::Decode(Jpeg(*photo, static_cast<char>(held), forPrint));
            const int right = seen->Width() - 8, top = seen->Height() - 8;
            // From 5 on, the picture is turned by a quarter.
            EXPECT_EQ(seen->Width(), held > 4 ? 32 : 64);
            std::string corners;
            for (const auto& [x, y] : {std::pair(8, top), {right, top}, {8, 8}, {right, 8}})
                corners += Letter(seen->GetPixel(x, y));
            EXPECT_EQ(corners, Corners[held]) << "orientation " << held << (forPrint ? ", CMYK" : ", RGB");
        }
    }
}

TEST_F(TexturePicture, DecodedPictureHasTheMipLevelsOfTheGraphicsCard) {
    for (const auto& [width, height] : {std::pair(64, 48), {45, 31}, {1, 40}}) {
        std::mt19937 random(1);
        std::vector<std::byte> pixels(size_t{4} * width * height);
        for (std::byte& part : pixels) part = static_cast<std::byte>(random());

        // If code sets the pixels, the graphics card makes the mip levels. Decode() calculates them itself.
        const auto made = Asset<Texture>::Make(width, height, TextureFormat::Rgba8, true);
        made->SetBytes(pixels);
        const auto decoded = Texture::Decode(made->EncodePng());

        // At a quarter of its size, a texture shows its mip levels.
        const auto drawSmall = [&](const Asset<Texture>& picture) {
            const auto target = Asset<RenderTexture>::Make(std::max(width / 4, 1), height / 4);
            DrawTexture(picture, target);
            return RenderTexture::Read(target);
        };
        const auto expected = drawSmall(made), seen = drawSmall(decoded);
        for (size_t i = 0; i < seen->Bytes().size(); ++i) {
            ASSERT_NEAR(std::to_integer<int>(seen->Bytes()[i]), std::to_integer<int>(expected->Bytes()[i]), 3)
                << width << " x " << height << " at " << i;
        }
    }
}

TEST_F(TexturePicture, RenderTextureOfEachFormatHoldsWhatIsDrawnIntoIt) {
    for (const TextureFormat format : {TextureFormat::Rgba8, TextureFormat::RgbaHalf, TextureFormat::RHalf,
                                       TextureFormat::R11G11B10, TextureFormat::RgbaFloat}) {
        const auto target =
            Asset<RenderTexture>::Make(TextureDescription{.width = 4, .height = 2, .format = format});
        DrawTexture(Flag(), target);
        const auto read = RenderTexture::Read(target);
        EXPECT_EQ(Letter(read->GetPixel(0, 0)), 'r') << "format " << static_cast<int>(format);
        // The blue pixel is black in a format that has only red.
        EXPECT_EQ(Letter(read->GetPixel(3, 1)), format == TextureFormat::RHalf ? 'k' : 'b')
            << "format " << static_cast<int>(format);
    }
}

TEST_F(TexturePicture, ReadPixelsLeavesOutWhatIsOutsideTheTarget) {
    const auto target = Asset<RenderTexture>::Make(4, 2);
    DrawTexture(Flag(), target);
    RenderTexture::SetActive(target);

    // Read 10 x 10 pixels from (2, 1) on, where the target has only two left: green and blue. Put them at (1,
    // 1).
    const auto read = Asset<Texture>::Make(3, 3);
    read->ReadPixels({2, 1, 10, 10}, 1, 1);
    RenderTexture::SetActive(nullptr);

    EXPECT_EQ(Letter(read->GetPixel(1, 1)), 'g');
    EXPECT_EQ(Letter(read->GetPixel(2, 1)), 'b');
    // All others stay as they were.
    EXPECT_EQ(read->GetPixel(0, 0), Colour::Clear());
    EXPECT_EQ(read->GetPixel(1, 2), Colour::Clear());
}

TEST_F(TexturePicture, TextureIsDrawnWithoutItsPixelsInMemoryAndBlackOnceItIsGone) {
    const Asset<Texture> flag = Flag();
    flag->DropPixels();
    EXPECT_TRUE(flag->Bytes().empty());

    // Draw it through another texture that uses the same memory of the graphics card.
    const Asset<Texture> wrapped = Texture::FromNative(flag->Native(), 4, 2);
    const auto material = Plain(Colour::White());
    material->SetMainTexture(wrapped);
    Put(Quad(), material, {0, 0, 1.1f});
    EXPECT_EQ(Seen(-0.5f, -0.5f), 'r');

    // Set to none. The graphics card no longer has the texture that was there before.
    wrapped.As<Texture>()->SetNative(Texture(1, 1).Native(), 1, 1);
    material->SetMainTexture(nullptr);
    EXPECT_EQ(Seen(-0.5f, -0.5f), 'k');

    // Destroyed while the material uses it
    Asset<Texture> gone = Flag();
    material->SetMainTexture(gone);
    gone.Destroy();
    EXPECT_EQ(Seen(-0.5f, -0.5f), 'k');
}

TEST_F(TexturePicture, SmoothingShaderTurnsAStairIntoASlope) {
    // A white slope on black, which rises by one pixel for every eight. Without smoothing, it has steps.
    constexpr int Width = 64, Height = 16;
    const auto slopeAt = [](int x) { return 4 + (static_cast<float>(x) + 0.5f) / 8; };
    const auto stair = Asset<Texture>::Make(Width, Height);
    stair->wrap = TextureWrap::Clamp;
    for (int i = 0; i < Width * Height; ++i) {
        const bool below = static_cast<float>(i / Width) + 0.5f < slopeAt(i % Width);
        stair->SetPixel(i % Width, i / Width, below ? Colour::White() : Colour::Black());
    }

    const auto target = Asset<RenderTexture>::Make(Width, Height, 0);
    Material smooth(Shader::Find("Smooth"));
    DrawTexture(stair, target, smooth);
    RenderTexture::SetActive(target);
    const auto read = Asset<Texture>::Make(Width, Height);
    read->ReadPixels({0, 0, Width, Height});
    RenderTexture::SetActive(nullptr);

    // The brightness of each column tells how high the white reaches.
    float worst = 0;
    for (int x = 8; x < Width - 8; ++x) {
        float sum = 0;
        for (int y = 0; y < Height; ++y) sum += read->GetPixel(x, y).r;
        worst = std::max(worst, std::abs(sum - slopeAt(x)));
    }
    EXPECT_LT(worst, 0.1f) << "pixels; with steps, it would be up to 0.5";

    // Everything else stays white below and black above.
    EXPECT_EQ(Letter(read->GetPixel(30, 2)), 'w');
    EXPECT_EQ(Letter(read->GetPixel(30, 14)), 'k');
}
