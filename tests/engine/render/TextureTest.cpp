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

TEST(Texture, ReadsWhatItWroteWithTheFirstRowBelow) {
    const Asset<Texture> again = Texture::Decode(Flag()->EncodePng(), "Flag");
    EXPECT_EQ(again->Width(), 4);
    EXPECT_EQ(again->GetPixel(0, 0), Red);
    EXPECT_EQ(again->GetPixel(3, 1), Blue);
    EXPECT_EQ(again->GetPixelBilinear(0.5f, 0.5f).r, 0.5f);
    EXPECT_EQ(again->GetPixel(4, 0), Colour::Clear()) << "outside";
    // A PNG file with a single pixel of 16 bits, halfway between black and white.
    constexpr char Grey[] =
        "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\1\0\0\0\1\x10\0\0\0\0j\xeeG\x16\0\0\0\vIDATx\x9c"
        "chh\0\0\1\x83\1\1\x18\65\"\x15\0\0\0\0IEND\xae"
        "B`\x82";
    const Asset<Texture> fine = Texture::Decode({Grey, sizeof Grey - 1});
    EXPECT_NEAR(fine->GetPixel(0, 0).g, 0.5f, 0.01f) << "of 16 bits";

    const auto large = Asset<Texture>::Make(32, 32);
    large->SetPixels(0, 16, 32, 16, std::vector<Colour>(512, Colour::White()));
    const Asset<Texture> photo = Texture::Decode(Jpeg(*large));
    EXPECT_LT(photo->GetPixel(5, 5).g, 0.1f);
    EXPECT_GT(photo->GetPixel(5, 28).g, 0.9f);
}

TEST(Texture, RefusesABrokenPictureWhateverItsBytes) {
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
            EXPECT_THROW(Texture::Decode(file.substr(0, length)), InvalidArgumentError) << length;
        // A file with random damage must either be refused or give a texture of the right size.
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
    std::string huge = noise->EncodePng();
    huge.replace(16, 4, "\x7f\xff\xff\xff", 4);
    EXPECT_THROW(Texture::Decode(huge), InvalidArgumentError);
    EXPECT_THROW(Texture::Decode("GIF89a"), InvalidArgumentError);

    // In an empty image, the last scan changes nothing. So a file could repeat it any number of times, which
    // must be refused.
    std::string scans = Jpeg(Texture(64, 64), 0, false, true);
    EXPECT_NO_THROW(Texture::Decode(scans));
    const std::string last = scans.substr(scans.rfind("\xff\xda"));
    for (int i = 0; i < 100; ++i) scans.replace(scans.size() - 2, 2, last);
    EXPECT_THROW(Texture::Decode(scans), InvalidArgumentError);
    // Change the marker that says how the pixels are coded.
    std::string arithmetic = Jpeg(*noise);
    arithmetic[arithmetic.find("\xff\xc0") + 1] = '\xc9';
    EXPECT_THAT([&] { Texture::Decode(arithmetic); },
                testing::ThrowsMessage<InvalidArgumentError>(testing::HasSubstr("arithmetic")));
}

TEST(Texture, WhatAPictureDoesntNeedIsntUnpacked) {
    const auto number = [](size_t value) {
        std::string bytes;
        for (const int shift : {24, 16, 8, 0}) bytes += static_cast<char>(value >> shift);
        return bytes;
    };
    const auto chunk = [&](const std::string& content) {
        // A gzip file ends with a checksum and the length. A PNG chunk needs the same checksum, but in
        // reverse byte order.
        const std::string end = GZip(content);
        return number(content.size() - 4) + content + std::string(end.rbegin() + 4, end.rbegin() + 8);
    };
    // This text takes a few kilobytes, but eight megabytes when it's unpacked. It's also valid as pixels.
    const std::string text(7'900'000, '\1'), zipped = GZip(text);
    const std::string packed = "\x78\x9c" + zipped.substr(10, zipped.size() - 18);
    uint32_t low = 1, high = 0;
    for (const char letter : text) {
        low = (low + static_cast<uint8_t>(letter)) % 65521;
        high = (high + low) % 65521;
    }
    const std::string note = chunk(std::string("zTXtk\0\0", 7) + packed + number(high << 16 | low));
    std::string file = Flag()->EncodePng();
    for (int i = 0; i < 30; ++i) file.insert(33, note);

    const auto most = [] {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss >> 10;
    };
    const auto before = most();
    EXPECT_EQ(Texture::Decode(file)->Width(), 4);
    EXPECT_LT(most() - before, 50) << "megabytes";

    // The data after the last row could expand to gigabytes. So decoding stops before it, and doesn't notice
    // that its checksum is missing.
    file = Flag()->EncodePng();
    file.replace(33, file.size() - 33 - 12, chunk("IDAT" + packed));
    EXPECT_NO_THROW(Texture::Decode(file));
}

class TexturePicture : public Stage {};

TEST_F(TexturePicture, PhotosStandUprightAndThoseForPrintHaveTheirColours) {
    const auto photo = Asset<Texture>::Make(64, 32);
    photo->SetPixels(0, 0, 64, 32, std::vector<Colour>(64 * 32, Colour::Black()));
    photo->SetPixels(0, 16, 32, 16, std::vector<Colour>(32 * 16, Red));
    photo->SetPixels(32, 16, 32, 16, std::vector<Colour>(32 * 16, Blue));
    // The expected colours in the four corners for each orientation, the upper corners first.
    constexpr const char* Upright[] = {"rbkk", "rbkk", "brkk", "kkbr", "kkrb",
                                       "rkbk", "krkb", "kbkr", "bkrk"};
    for (const bool forPrint : {false, true}) {
        for (size_t held = 0; held < std::size(Upright); ++held) {
            const auto seen = Texture::Decode(Jpeg(*photo, static_cast<char>(held), forPrint));
            const int right = seen->Width() - 8, top = seen->Height() - 8;
            EXPECT_EQ(seen->Width(), held > 4 ? 32 : 64);
            std::string corners;
            for (const auto& [x, y] : {std::pair(8, top), {right, top}, {8, 8}, {right, 8}})
                corners += Letter(seen->GetPixel(x, y));
            EXPECT_EQ(corners, Upright[held]) << held;
        }
    }
}

TEST_F(TexturePicture, FromFarADecodedPictureLooksAsTheGraphicsCardWouldMakeIt) {
    for (const auto& [width, height] : {std::pair(64, 48), {45, 31}, {1, 40}}) {
        std::mt19937 random(1);
        std::vector<std::byte> pixels(size_t{4} * width * height);
        for (std::byte& part : pixels) part = static_cast<std::byte>(random());
        // If code sets the pixels, the graphics card makes the mip levels. Decode() calculates them itself.
        const auto made = Asset<Texture>::Make(width, height, TextureFormat::Rgba8, true);
        made->SetBytes(pixels);
        const auto decoded = Texture::Decode(made->EncodePng());
        const auto small = [&](const Asset<Texture>& picture) {
            const auto target = Asset<RenderTexture>::Make(std::max(width / 4, 1), height / 4);
            DrawTexture(picture, target);
            return RenderTexture::Read(target);
        };
        const auto expected = small(made), seen = small(decoded);
        for (size_t i = 0; i < seen->Bytes().size(); ++i) {
            ASSERT_NEAR(std::to_integer<int>(seen->Bytes()[i]), std::to_integer<int>(expected->Bytes()[i]), 3)
                << width << " x " << height << " at " << i;
        }
    }
}

TEST_F(TexturePicture, AllFormatsHoldWhatIsDrawnIntoThem) {
    for (const TextureFormat format : {TextureFormat::Rgba8, TextureFormat::RgbaHalf, TextureFormat::RHalf,
                                       TextureFormat::R11G11B10, TextureFormat::RgbaFloat}) {
        const auto target =
            Asset<RenderTexture>::Make(TextureDescription{.width = 4, .height = 2, .format = format});
        DrawTexture(Flag(), target);
        const auto read = RenderTexture::Read(target);
        EXPECT_EQ(Letter(read->GetPixel(0, 0)), 'r') << static_cast<int>(format);
        EXPECT_EQ(Letter(read->GetPixel(3, 1)), format == TextureFormat::RHalf ? 'k' : 'b')
            << static_cast<int>(format);
    }
}

TEST_F(TexturePicture, ReadsOnlyWhatLiesInsideTheTarget) {
    const auto target = Asset<RenderTexture>::Make(4, 2);
    DrawTexture(Flag(), target);
    RenderTexture::SetActive(target);
    const auto read = Asset<Texture>::Make(3, 3);
    read->ReadPixels({2, 1, 10, 10}, 1, 1);
    RenderTexture::SetActive(nullptr);
    EXPECT_EQ(Letter(read->GetPixel(1, 1)), 'g');
    EXPECT_EQ(Letter(read->GetPixel(2, 1)), 'b');
    EXPECT_EQ(read->GetPixel(0, 0), Colour::Clear());
    EXPECT_EQ(read->GetPixel(1, 2), Colour::Clear());
}

TEST_F(TexturePicture, WrappedAndDroppedTexturesAreDrawn) {
    const Asset<Texture> flag = Flag();
    flag->DropPixels();
    EXPECT_TRUE(flag->Bytes().empty());
    const Asset<Texture> wrapped = Texture::FromNative(flag->Native(), 4, 2);
    const auto material = Plain(Colour::White());
    material->SetMainTexture(wrapped);
    Put(Quad(), material, {0, 0, 1.1f});
    EXPECT_EQ(Seen(-0.5f, -0.5f), 'r');
    wrapped.As<Texture>()->SetNative(Texture(1, 1).Native(), 1, 1);
    material->SetMainTexture(nullptr);
    EXPECT_EQ(Seen(-0.5f, -0.5f), 'k') << "a texture that was set to none reads black";
    Asset<Texture> gone = Flag();
    material->SetMainTexture(gone);
    gone.Destroy();
    EXPECT_EQ(Seen(-0.5f, -0.5f), 'k');
}

TEST_F(TexturePicture, SmoothingMakesASlopeOfAStair) {
    constexpr int Width = 64, Height = 16;
    const auto height = [](int x) { return 4 + (static_cast<float>(x) + 0.5f) / 8; };
    const auto stair = Asset<Texture>::Make(Width, Height);
    stair->wrap = TextureWrap::Clamp;
    for (int i = 0; i < Width * Height; ++i) {
        const bool below = static_cast<float>(i / Width) + 0.5f < height(i % Width);
        stair->SetPixel(i % Width, i / Width, below ? Colour::White() : Colour::Black());
    }
    const auto target = Asset<RenderTexture>::Make(Width, Height, 0);
    Material smooth(Shader::Find("Smooth"));
    DrawTexture(stair, target, smooth);
    RenderTexture::SetActive(target);
    const auto read = Asset<Texture>::Make(Width, Height);
    read->ReadPixels({0, 0, Width, Height});
    RenderTexture::SetActive(nullptr);
    float worst = 0;
    for (int x = 8; x < Width - 8; ++x) {
        float sum = 0;
        for (int y = 0; y < Height; ++y) sum += read->GetPixel(x, y).r;
        worst = std::max(worst, std::abs(sum - height(x)));
    }
    EXPECT_LT(worst, 0.1f) << "a stair is up to half a pixel off";
    EXPECT_EQ(Letter(read->GetPixel(30, 2)), 'w');
    EXPECT_EQ(Letter(read->GetPixel(30, 14)), 'k');
}
