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
Asset<Texture> MakeFlag() {
    const auto picture = Asset<Texture>::Make(4, 2);
    for (int x = 0; x < 4; ++x) {
        picture->SetPixel(x, 0, Red);
        picture->SetPixel(x, 1, x == 3 ? Blue : Green);
    }
    return picture;
}

/// Returns the texture as a JPEG file. `orientation`: the number that cameras store for it, or 0 to leave it
/// out. `cmyk`: uses the colours for print. `progressive`: makes a file with several scans.
std::string EncodeJpeg(const Texture& picture, char orientation = 0, bool cmyk = false,
                       bool progressive = false) {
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
    info.in_color_space = cmyk ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_set_defaults(&info);
    if (progressive) jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    std::string notes("Exif\0\0MM\0*\0\0\0\10\0\1\1\22\0\3\0\0\0\1\0\1\0\0\0\0\0\0", 32);
    notes[25] = orientation;
    const auto* exif = reinterpret_cast<const JOCTET*>(notes.data());
    if (orientation) jpeg_write_marker(&info, JPEG_APP0 + 1, exif, static_cast<unsigned>(notes.size()));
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

std::string BigEndian(size_t number) {
    std::string bytes;
    for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(number >> shift);
    return bytes;
}
/// Returns a chunk of a PNG file. `content` starts with the chunk's type.
std::string MakePngChunk(const std::string& content) {
    // A gzip file ends with the checksum that the chunk needs, but in reverse byte order, and the length.
    const std::string end = GZip(content);
    return BigEndian(content.size() - 4) + content + std::string(end.rbegin() + 4, end.rbegin() + 8);
}
/// Returns the most memory that this process has ever used.
long PeakMegabytes() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss >> 10;
}

}  // namespace

TEST(Texture, PngKeepsPixelsWithTheFirstRowAtTheBottom) {
    // The flag is red below and green above, with a blue pixel in the upper right corner.
    const Asset<Texture> again = Texture::Decode(MakeFlag()->EncodePng());
    EXPECT_EQ(again->Width(), 4);
    EXPECT_EQ(again->GetPixel(0, 0), Red);
    EXPECT_EQ(again->GetPixel(3, 1), Blue);
    EXPECT_EQ(again->GetPixel(4, 0), Colour::Clear()) << "outside the texture";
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
    const Asset<Texture> photo = Texture::Decode(EncodeJpeg(*large));
    EXPECT_LT(photo->GetPixel(5, 5).g, 0.1f);
    EXPECT_GT(photo->GetPixel(5, 28).g, 0.9f);
}

TEST(Texture, DamagedPictureIsRefusedOrHasTheRightSize) {
    const auto noise = Asset<Texture>::Make(40, 30);
    std::mt19937 random(7);
    for (int y = 0; y < 30; ++y) {
        for (int x = 0; x < 40; ++x)
            noise->SetPixel(x, y, {static_cast<float>(random() % 256) / 255, 0.5f, 0, 1});
    }

    for (const std::string& file : {noise->EncodePng(), EncodeJpeg(*noise)}) {
        // The last 24 bytes may be missing, because they contain no pixels.
        for (size_t length = 0; length + 24 < file.size(); length += 1 + file.size() / 97)
            EXPECT_THROW(Texture::Decode(file.substr(0, length)), InvalidArgumentError)
                << "cut to " << length << " bytes";

        // Change three random bytes.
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
    std::string wide = MakeFlag()->EncodePng();
    constexpr size_t WidthInPng = 16;
    wide.replace(WidthInPng, 4, "\x7f\xff\xff\xff", 4);
    EXPECT_THROW(Texture::Decode(wide), InvalidArgumentError);
    EXPECT_THROW(Texture::Decode("GIF89a"), InvalidArgumentError);

    std::string jpeg = EncodeJpeg(*MakeFlag());
    constexpr char UsesArithmeticCoding = '\xc9';
    jpeg[jpeg.find("\xff\xc0") + 1] = UsesArithmeticCoding;
    EXPECT_THAT([&] { Texture::Decode(jpeg); },
                testing::ThrowsMessage<InvalidArgumentError>(testing::HasSubstr("arithmetic")));
}

TEST(Texture, JpegThatRepeatsItsLastScanIsRefused) {
    std::string file = EncodeJpeg(Texture(64, 64), /*orientation=*/0, /*cmyk=*/false, /*progressive=*/true);
    EXPECT_NO_THROW(Texture::Decode(file));

    // Each scan starts with the marker ff da. The file ends with a marker of two bytes.
    const std::string lastScan = file.substr(file.rfind("\xff\xda"));
    for (int i = 0; i < 100; ++i) file.replace(file.size() - 2, 2, lastScan);
    EXPECT_THROW(Texture::Decode(file), InvalidArgumentError);
}

TEST(Texture, OnlyThePixelsOfAPngAreUnpacked) {
    // Pack eight megabytes into a few kilobytes: two bytes at the start, the data and a checksum.
    const std::string large(7'900'000, '\1'), zipped = GZip(large);
    const std::string packed = "\x78\x9c" + zipped.substr(10, zipped.size() - 18);
    uint32_t low = 1, high = 0;
    for (const char letter : large) {
        low = (low + static_cast<uint8_t>(letter)) % 65521;
        high = (high + low) % 65521;
    }
    const std::string checksum = BigEndian(high << 16 | low);

    // Thirty texts of this kind, between the header and the pixels
    constexpr size_t HeaderSize = 33, EndChunkSize = 12;
    const std::string flag = MakeFlag()->EncodePng();
    std::string withTexts = flag;
    const std::string text = MakePngChunk(std::string("zTXtk\0\0", 7) + packed + checksum);
    for (int i = 0; i < 30; ++i) withTexts.insert(HeaderSize, text);
    const long before = PeakMegabytes();
    EXPECT_EQ(Texture::Decode(withTexts)->Width(), 4);
    EXPECT_LT(PeakMegabytes() - before, 50) << "unpacked, the texts need 237 megabytes";

    // Far more pixels than the flag has. Decoding stops before the end, where the checksum is missing.
    std::string withMorePixels = flag;
    withMorePixels.replace(HeaderSize, flag.size() - HeaderSize - EndChunkSize,
                           MakePngChunk("IDAT" + packed));
    EXPECT_NO_THROW(Texture::Decode(withMorePixels));
}

class TexturePicture : public Stage {};

TEST_F(TexturePicture, JpegIsTurnedUprightInRgbAndCmyk) {
    // Black below, red in the upper left corner, blue in the upper right one
    const auto photo = Asset<Texture>::Make(64, 32);
    photo->SetPixels(0, 0, 64, 32, std::vector<Colour>(64 * 32, Colour::Black()));
    photo->SetPixels(0, 16, 32, 16, std::vector<Colour>(32 * 16, Red));
    photo->SetPixels(32, 16, 32, 16, std::vector<Colour>(32 * 16, Blue));

    // `orientation`: the number that cameras store for it. A file may also leave it out.
    constexpr char LeftOut = 0;
    const struct {
        char orientation;
        int width;
        const char *above, *below;
    } cases[] = {{LeftOut, 64, "red blue", "black black"}, {1, 64, "red blue", "black black"},
                 {2, 64, "blue red", "black black"},       {3, 64, "black black", "blue red"},
                 {4, 64, "black black", "red blue"},       {5, 32, "red black", "blue black"},
                 {6, 32, "black red", "black blue"},       {7, 32, "black blue", "black red"},
                 {8, 32, "blue black", "red black"}};
    for (const auto& each : cases) {
        for (const bool cmyk : {false, true}) {
            const auto seen = Texture::Decode(EncodeJpeg(*photo, each.orientation, cmyk));
            EXPECT_EQ(seen->Width(), each.width);
            const auto coloursAt = [&](int y) {
                return ColourName(seen->GetPixel(8, y)) + " " +
                       ColourName(seen->GetPixel(seen->Width() - 8, y));
            };
            const std::string about =
                "orientation " + std::to_string(each.orientation) + (cmyk ? ", CMYK" : ", RGB");
            EXPECT_EQ(coloursAt(seen->Height() - 8), each.above) << about;
            EXPECT_EQ(coloursAt(8), each.below) << about;
        }
    }
}

TEST_F(TexturePicture, DecodedPictureHasTheSameMipLevelsAsTheGraphicsCardMakes) {
    // Decode() makes the mip levels itself. If code sets the pixels, the graphics card makes them.
    for (const auto& [width, height] : {std::pair(64, 48), {45, 31}, {1, 40}}) {
        std::mt19937 random(1);
        std::vector<std::byte> pixels(size_t{4} * width * height);
        for (std::byte& part : pixels) part = static_cast<std::byte>(random());
        const auto made = Asset<Texture>::Make(width, height, TextureFormat::Rgba8, /*mips=*/true);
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
    constexpr TextureFormat OnlyRed = TextureFormat::RHalf;
    for (const TextureFormat format : {TextureFormat::Rgba8, TextureFormat::RgbaHalf, OnlyRed,
                                       TextureFormat::R11G11B10, TextureFormat::RgbaFloat}) {
        const auto target =
            Asset<RenderTexture>::Make(TextureDescription{.width = 4, .height = 2, .format = format});
        DrawTexture(MakeFlag(), target);
        const auto read = RenderTexture::Read(target);
        EXPECT_EQ(ColourName(read->GetPixel(0, 0)), "red") << "format " << static_cast<int>(format);
        EXPECT_EQ(ColourName(read->GetPixel(3, 1)), format == OnlyRed ? "black" : "blue")
            << "format " << static_cast<int>(format);
    }
}

TEST_F(TexturePicture, ReadPixelsLeavesOutWhatIsOutsideTheTarget) {
    // The upper row of the flag is green, green, green, blue.
    const auto target = Asset<RenderTexture>::Make(4, 2);
    DrawTexture(MakeFlag(), target);
    RenderTexture::SetActive(target);
    const auto read = Asset<Texture>::Make(3, 3);
    const Rectangle fromTheLastTwoOn{2, 1, 10, 10};
    read->ReadPixels(fromTheLastTwoOn, /*x=*/1, /*y=*/1);
    RenderTexture::SetActive(nullptr);

    EXPECT_EQ(ColourName(read->GetPixel(1, 1)), "green");
    EXPECT_EQ(ColourName(read->GetPixel(2, 1)), "blue");
    EXPECT_EQ(read->GetPixel(0, 0), Colour::Clear());
    EXPECT_EQ(read->GetPixel(1, 2), Colour::Clear());
}

TEST_F(TexturePicture, TextureIsDrawnFromTheGraphicsCardAloneAndBlackOnceItIsGone) {
    Asset<Texture> flag = MakeFlag();
    flag->DropPixels();
    EXPECT_TRUE(flag->Bytes().empty());
    const auto material = Plain(Colour::White());
    Put(Quad(), material);
    const auto drawnLowerLeft = [] { return DrawnColour(-0.25f, -0.25f); };

    // Another texture object that shows the same texture of the graphics card
    const Asset<Texture> wrapped = Texture::FromNative(flag->Native(), 4, 2);
    material->SetMainTexture(wrapped);
    EXPECT_EQ(drawnLowerLeft(), "red");

    material->SetMainTexture(nullptr);
    EXPECT_EQ(drawnLowerLeft(), "black");

    material->SetMainTexture(flag);
    EXPECT_EQ(drawnLowerLeft(), "red");
    flag.Destroy();
    EXPECT_EQ(drawnLowerLeft(), "black");
}

TEST_F(TexturePicture, SmoothingShaderTurnsStepsIntoASlope) {
    // White below a slope that rises by one pixel for every eight, and black above it
    constexpr int Width = 64, Height = 16;
    const auto slopeAt = [](int x) { return 4 + (static_cast<float>(x) + 0.5f) / 8; };
    const auto steps = Asset<Texture>::Make(Width, Height);
    steps->wrap = TextureWrap::Clamp;
    for (int i = 0; i < Width * Height; ++i) {
        const bool isBelow = static_cast<float>(i / Width) + 0.5f < slopeAt(i % Width);
        steps->SetPixel(i % Width, i / Width, isBelow ? Colour::White() : Colour::Black());
    }

    const auto target = Asset<RenderTexture>::Make(Width, Height, 0);
    Material smooth(Shader::Find("Smooth"));
    DrawTexture(steps, target, smooth);
    const auto read = RenderTexture::Read(target);

    // Add up the brightness of each column, which tells how high the white reaches.
    for (int x = 8; x < Width - 8; ++x) {
        float height = 0;
        for (int y = 0; y < Height; ++y) height += read->GetPixel(x, y).r;
        EXPECT_NEAR(height, slopeAt(x), 0.1f) << "column " << x;
    }
    EXPECT_EQ(ColourName(read->GetPixel(30, 2)), "white");
    EXPECT_EQ(ColourName(read->GetPixel(30, 14)), "black");
}
