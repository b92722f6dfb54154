#include "content/generators/plaza/Signs.h"

#include <algorithm>
#include <cmath>

#include "content/generators/plaza/Facade.h"
#include "content/generators/plaza/Lettering.h"
#include "content/generators/plaza/Palette.h"
#include "content/generators/plaza/Textures.h"

namespace content {

namespace {

struct ShopName {
    const char* chinese;
    const char* english[2];  // two lines
    const char* character;   // the character on the hanging sign
    Colour board, ink;
    bool isSansSerif = false;
};

/// The shops' names, in the order of Trade. Each row of the texture contains two of them.
const ShopName ShopNames[] = {
    {"听雨茶馆", {"RAINSONG", "TEA HOUSE"}, "茶", {0.16f, 0.11f, 0.09f, 1}, Gold},
    {"灯下书店", {"LAMPLIGHT", "BOOKS"}, "书", {0.12f, 0.22f, 0.21f, 1}, Gold},
    {"阿月灯笼", {"MOONRISE", "LANTERNS"}, "灯", {0.46f, 0.10f, 0.08f, 1}, Gold},
    {"麦香面包", {"GOLDEN CRUST", "BAKERY"}, "饼", {0.93f, 0.86f, 0.71f, 1}, {0.38f, 0.20f, 0.10f, 1}},
    {"晚风花店", {"EVENING AIR", "FLOWERS"}, "花", {0.20f, 0.30f, 0.22f, 1}, Parchment},
    {"慢转唱片", {"SLOW SPIN", "RECORDS"}, "乐", {0.13f, 0.13f, 0.20f, 1}, {1.0f, 0.62f, 0.58f, 1}, true},
    {"渡口咖啡", {"FERRY LANDING", "COFFEE"}, "咖", {0.24f, 0.16f, 0.12f, 1}, Parchment, true},
    {"老灶面馆", {"OLD STOVE", "NOODLES"}, "面", {0.52f, 0.14f, 0.09f, 1}, Parchment},
    {"一刻钟表", {"QUARTER PAST", "CLOCKS"}, "钟", {0.15f, 0.19f, 0.29f, 1}, Gold},
    {"云笺文房", {"CLOUD PAPER", "& INK"}, "笺", {0.90f, 0.87f, 0.79f, 1}, {0.16f, 0.18f, 0.24f, 1}},
    {"青衫裁缝", {"BLUE SLEEVE", "TAILOR"}, "衣", {0.18f, 0.27f, 0.36f, 1}, Parchment},
    {"湖畔客栈", {"LAKESIDE", "INN"}, "宿", {0.26f, 0.17f, 0.13f, 1}, Gold},
    {"邮局", {"POST", "OFFICE"}, "邮", {0.13f, 0.30f, 0.22f, 1}, Gold},
};

// The layout of the texture, in pixels: rows of boards with the shops' names, in row `TownNameRow` the board
// with the town's name, and below them the round pictures of the hanging signs.
constexpr int NameBoardWidth = SignsSize / 2, NameBoardHeight = 96, HangingSignSize = 128, TownNameRow = 7;
constexpr int HangingSignsTop = NameBoardHeight * 8;
static_assert(std::size(ShopNames) <= TownNameRow * 2 &&
              std::size(ShopNames) == static_cast<size_t>(Trade::None));

/// A rectangle of the texture in pixels, counted from the texture's upper left corner.
struct Patch {
    int left, top, width, height;
};

Patch BoardPatch(Trade trade) {
    const int number = static_cast<int>(trade);
    return {number % 2 * NameBoardWidth, number / 2 * NameBoardHeight, NameBoardWidth, NameBoardHeight};
}
Patch HangingSignPatch(Trade trade) {
    const int number = static_cast<int>(trade);
    return {number % 8 * HangingSignSize, HangingSignsTop + number / 8 * HangingSignSize, HangingSignSize,
            HangingSignSize};
}
constexpr Patch TownNamePatch{0, TownNameRow* NameBoardHeight, SignsSize, NameBoardHeight};

/// Paints an empty board with a thin line along its edge. It is brighter at the top, as if it were lit from
/// above. `ink`: colour of the line.
void PaintBoard(Bitmap& bitmap, const Patch& patch, Colour board, Colour ink) {
    for (int y = 0; y < patch.height; ++y) {
        const float brightness = 1.22f - 0.42f * static_cast<float>(y) / static_cast<float>(patch.height);
        bitmap.Fill(patch.left, patch.top + y, patch.width, 1, board * brightness);
    }

    // The line, `inset` pixels away from the edge.
    const int inset = 7, lineWidth = 2;
    for (const int y : {patch.top + inset, patch.top + patch.height - inset - lineWidth})
        bitmap.Fill(patch.left + inset, y, patch.width - 2 * inset, lineWidth, ink, /*strength=*/0.55f);
    for (const int x : {patch.left + inset, patch.left + patch.width - inset - lineWidth})
        bitmap.Fill(x, patch.top + inset, lineWidth, patch.height - 2 * inset, ink, /*strength=*/0.55f);
}

struct Fonts {
    Typeface chineseSerif{"opentype/noto/NotoSerifCJK-Bold.ttc", "Noto Serif CJK SC"},
        chineseSans{"opentype/noto/NotoSansCJK-Bold.ttc", "Noto Sans CJK SC"},
        latinSerif{"truetype/noto/NotoSerifDisplay-Bold.ttf"},
        latinSans{"truetype/noto/NotoSansDisplay-Bold.ttf"};
};

/// Distance from the middle of a Chinese character down to its baseline, relative to the font's size.
constexpr float MiddleToBaseline = 0.37f;

/// Paints the board of a shop: the Chinese name, and beside it the English name in two lines.
void PaintName(Bitmap& bitmap, const Fonts& fonts, const Patch& patch, const ShopName& name) {
    PaintBoard(bitmap, patch, name.board, name.ink);
    const Typeface& chineseFont = name.isSansSerif ? fonts.chineseSans : fonts.chineseSerif;
    const Typeface& latinFont = name.isSansSerif ? fonts.latinSans : fonts.latinSerif;

    // Centre both names together, with a gap between them.
    const float chineseSize = 58, latinSize = 22, letterSpacing = 2.5f, gap = 20;
    const float chineseWidth = chineseFont.Width(name.chinese, chineseSize, letterSpacing);
    const float englishWidth = std::max(latinFont.Width(name.english[0], latinSize, letterSpacing),
                                        latinFont.Width(name.english[1], latinSize, letterSpacing));
    const float left = patch.left + (patch.width - chineseWidth - gap - englishWidth) / 2,
                middle = patch.top + patch.height * 0.5f;

    chineseFont.Write(bitmap, name.chinese, left, middle + chineseSize * MiddleToBaseline, chineseSize,
                      name.ink, letterSpacing);
    // A thin upright line between the names.
    const int lineHeight = 44;
    bitmap.Fill(static_cast<int>(left + chineseWidth + gap * 0.5f), static_cast<int>(middle) - lineHeight / 2,
                /*fillWidth=*/1, lineHeight, name.ink, /*strength=*/0.6f);
    const float upperBaseline = middle - 5, lowerBaseline = middle + 21;
    latinFont.Write(bitmap, name.english[0], left + chineseWidth + gap, upperBaseline, latinSize, name.ink,
                    letterSpacing);
    latinFont.Write(bitmap, name.english[1], left + chineseWidth + gap, lowerBaseline, latinSize, name.ink,
                    letterSpacing);
}

/// Paints the picture of a hanging sign: a ring with one Chinese character in it.
void PaintHangingSign(Bitmap& bitmap, const Fonts& fonts, const Patch& patch, const ShopName& name) {
    const float middle = HangingSignSize / 2.0f;
    for (int y = 0; y < HangingSignSize; ++y) {
        for (int x = 0; x < HangingSignSize; ++x) {
            const float distance = std::hypot(x + 0.5f - middle, y + 0.5f - middle);
            const bool isOnRing = distance > 52 && distance < 55;
            bitmap.Mix(patch.left + x, patch.top + y,
                       isOnRing ? name.ink : name.board * (1.2f - 0.3f * y / HangingSignSize),
                       /*strength=*/1);
        }
    }

    const Typeface& chineseFont = name.isSansSerif ? fonts.chineseSans : fonts.chineseSerif;
    const float size = 74;
    chineseFont.Write(bitmap, name.character,
                      patch.left + middle - chineseFont.Width(name.character, size) / 2,
                      patch.top + middle + size * MiddleToBaseline, size, name.ink);
}

/// Sets texture coordinates so that the surface shows the rectangle `patch` of the texture. The surface must
/// be in the x-y plane. `low` and `high`: where on this plane the lower left and the upper right corner of
/// the rectangle appear.
void MapToPatch(Surface& surface, const Patch& patch, Vector2 low, Vector2 high) {
    surface.coordinates.clear();
    for (const Vector3& p : surface.positions) {
        // `v` runs upwards, but the patch counts from the top of the texture.
        const float u = (p.x - low.x) / (high.x - low.x), v = (p.y - low.y) / (high.y - low.y);
        surface.coordinates.push_back({(patch.left + u * patch.width) / SignsSize,
                                       1 - (patch.top + (1 - v) * patch.height) / SignsSize});
    }
}

/// Paints the board with the town's name, in Chinese and in Latin letters.
void PaintTownName(Bitmap& bitmap, const Fonts& fonts) {
    const Colour blue{0.12f, 0.20f, 0.26f, 1};
    PaintBoard(bitmap, TownNamePatch, blue, Gold);
    const float size = 62, letterSpacing = 26, gap = 60;
    const float chineseWidth = fonts.chineseSerif.Width("欧斯楚", size, letterSpacing),
                latinWidth = fonts.latinSerif.Width("OSTREL", size, letterSpacing);
    // Centre both names together. They share a baseline, 23 pixels below the middle of the board.
    const float left = (SignsSize - chineseWidth - gap - latinWidth) / 2,
                baseline = TownNamePatch.top + TownNamePatch.height * 0.5f + 23;
    fonts.chineseSerif.Write(bitmap, "欧斯楚", left, baseline, size, Gold, letterSpacing);
    fonts.latinSerif.Write(bitmap, "OSTREL", left + chineseWidth + gap, baseline, size, Gold, letterSpacing);
}

/// Adds a board that shows a rectangle of the texture, on a slightly larger piece of wood. It faces z < 0.
void AddBoard(Prop& prop, const Patch& patch, Vector3 middle, float width) {
    const float height = width * patch.height / patch.width, rim = 0.035f;
    const Vector3 half{width / 2, height / 2, 0}, low = middle - half, high = middle + half;
    AddBar(prop, "Flat", low - Vector3{rim, rim, 0}, high + Vector3{rim, rim, 0.06f},
           {0.20f, 0.16f, 0.13f, 1}, /*bevel=*/0.012f);
    // The lettering is 4 mm in front of the wood.
    Surface lettering = Panel(low - Vector3{0, 0, 0.004f}, {0, height, 0}, {width, 0, 0});
    MapToPatch(lettering, patch, {low.x, low.y}, {high.x, high.y});
    prop.Add("Signs", std::move(lettering));
}

}  // namespace

/// Returns the texture with all lettering on the town square, as a PNG picture.
std::string PaintSigns() {
    Bitmap bitmap(SignsSize, SignsSize, Colour::White());
    const Fonts fonts;
    for (size_t i = 0; i < std::size(ShopNames); ++i) {
        PaintName(bitmap, fonts, BoardPatch(static_cast<Trade>(i)), ShopNames[i]);
        PaintHangingSign(bitmap, fonts, HangingSignPatch(static_cast<Trade>(i)), ShopNames[i]);
    }
    PaintTownName(bitmap, fonts);

    // The bitmap begins at the top, but v runs upwards.
    return PaintPng(SignsSize, SignsSize, [&](float u, float v) {
        const int x = static_cast<int>(u * SignsSize), y = static_cast<int>((1 - v) * SignsSize);
        return bitmap.pixels[size_t(y) * SignsSize + x];
    });
}

void AddNameBoard(Prop& prop, Trade trade, Vector3 middle, float width) {
    AddBoard(prop, BoardPatch(trade), middle, width);
}

void AddTownName(Prop& prop, Vector3 middle, float width) { AddBoard(prop, TownNamePatch, middle, width); }

/// Adds a round sign on an iron arm, at a right angle to the wall.
void AddHangingSign(Prop& prop, Trade trade, float x, float y) {
    const Colour iron{0.16f, 0.16f, 0.17f, 1};
    const float radius = 0.30f, middleZ = -0.50f;

    // The arm, and two short bars from which the sign hangs.
    AddBar(prop, "Flat", {x - 0.012f, y + radius + 0.06f, middleZ - radius},
           {x + 0.012f, y + radius + 0.085f, 0}, iron);
    for (const float z : {middleZ - 0.16f, middleZ + 0.16f})
        AddBar(prop, "Flat", {x - 0.006f, y + radius - 0.05f, z - 0.006f},
               {x + 0.006f, y + radius + 0.06f, z + 0.006f}, iron);

    // The picture, on both sides of the sign.
    const auto upright = Matrix::Compose({}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    for (const float side : {-1.0f, 1.0f}) {
        // Make the disc in the x-y plane, as MapToPatch() requires. Then turn it, so that it stands at a
        // right angle to the wall.
        Surface disc = Lathe({{radius * 0.88f, 0}, {0, 0}}, /*sides=*/20).Transform(upright);
        MapToPatch(disc, HangingSignPatch(trade), {-radius, -radius}, {radius, radius});
        disc.Transform(Matrix::Compose({x + 0.022f * side, y, middleZ}, Quaternion::Euler({0, -90 * side, 0}),
                                       Vector3::One()));
        prop.Add("Signs", std::move(disc));
    }

    // The iron disc between the two pictures.
    prop.Add("Flat",
             Lathe({{0, -0.02f}, {radius, -0.02f}, {radius, 0.02f}, {0, 0.02f}}, /*sides=*/20)
                 .Transform(Matrix::Compose({x, y, middleZ}, Quaternion::Euler({0, 0, 90}), Vector3::One())),
             iron);
    // The sign is above people's heads, so only the camera hits it.
    prop.AddCameraBox({x - 0.05f, y - radius, middleZ - radius}, {x + 0.05f, y + radius, 0});
}

}  // namespace content
