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
    const char* mark;        // the character on the hanging sign
    Colour board, ink;
    bool modern = false;  // whether the letters are plain, without serifs
};

/// The shops' names, in the order of Trade. Each row of the texture contains two of them.
const ShopName Names[] = {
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

// The layout of the texture, in pixels: rows of boards with the shops' names, in row `TownRow` the board with
// the town's name, and below them the marks for the hanging signs.
constexpr int BoardWide = SignsSize / 2, BoardHigh = 96, MarkSize = 128, TownRow = 7;
constexpr int MarkTop = BoardHigh * 8;
static_assert(std::size(Names) <= TownRow * 2 && std::size(Names) == static_cast<size_t>(Trade::None));

/// A rectangle of the texture in pixels, counted from the texture's upper left corner.
struct Patch {
    int left, top, wide, high;
};

Patch BoardPatch(Trade trade) {
    const int number = static_cast<int>(trade);
    return {number % 2 * BoardWide, number / 2 * BoardHigh, BoardWide, BoardHigh};
}
Patch MarkPatch(Trade trade) {
    const int number = static_cast<int>(trade);
    return {number % 8 * MarkSize, MarkTop + number / 8 * MarkSize, MarkSize, MarkSize};
}
constexpr Patch Town{0, TownRow* BoardHigh, SignsSize, BoardHigh};

/// Paints a board with a thin line around it. It is brighter at the top, as if it were lit from above.
void PaintBoard(Bitmap& bitmap, const Patch& at, Colour board, Colour ink) {
    for (int y = 0; y < at.high; ++y) {
        const float light = 1.22f - 0.42f * static_cast<float>(y) / static_cast<float>(at.high);
        bitmap.Fill(at.left, at.top + y, at.wide, 1, board * light);
    }

    // The line, 2 pixels wide and `in` pixels away from the edge.
    const int in = 7;
    for (const int edge : {at.top + in, at.top + at.high - in - 2})
        bitmap.Fill(at.left + in, edge, at.wide - 2 * in, 2, ink, 0.55f);
    for (const int edge : {at.left + in, at.left + at.wide - in - 2})
        bitmap.Fill(edge, at.top + in, 2, at.high - 2 * in, ink, 0.55f);
}

struct Fonts {
    Typeface brush{"opentype/noto/NotoSerifCJK-Bold.ttc", "Noto Serif CJK SC"},
        plain{"opentype/noto/NotoSansCJK-Bold.ttc", "Noto Sans CJK SC"},
        capitals{"truetype/noto/NotoSerifDisplay-Bold.ttf"}, modern{"truetype/noto/NotoSansDisplay-Bold.ttf"};
};

/// Paints the board of a shop: the Chinese name, and beside it the English name in two lines.
void PaintName(Bitmap& bitmap, const Fonts& fonts, const Patch& at, const ShopName& name) {
    PaintBoard(bitmap, at, name.board, name.ink);
    const Typeface& han = name.modern ? fonts.plain : fonts.brush;
    const Typeface& latin = name.modern ? fonts.modern : fonts.capitals;

    // Centre both names together. `chinese`, `english`: their widths. `gap`: the space between them.
    const float big = 58, small = 22, apart = 2.5f, gap = 20;
    const float chinese = han.Width(name.chinese, big, apart);
    const float english =
        std::max(latin.Width(name.english[0], small, apart), latin.Width(name.english[1], small, apart));
    const float left = at.left + (at.wide - chinese - gap - english) / 2, middle = at.top + at.high * 0.5f;

    han.Write(bitmap, name.chinese, left, middle + big * 0.37f, big, name.ink, apart);
    // A thin line between the names.
    bitmap.Fill(static_cast<int>(left + chinese + gap * 0.5f), static_cast<int>(middle) - 22, 1, 44, name.ink,
                0.6f);
    latin.Write(bitmap, name.english[0], left + chinese + gap, middle - 5, small, name.ink, apart);
    latin.Write(bitmap, name.english[1], left + chinese + gap, middle + 21, small, name.ink, apart);
}

/// Paints a hanging sign: a ring with one Chinese character in it.
void PaintMark(Bitmap& bitmap, const Fonts& fonts, const Patch& at, const ShopName& name) {
    const float middle = MarkSize / 2.0f;
    for (int y = 0; y < MarkSize; ++y) {
        for (int x = 0; x < MarkSize; ++x) {
            const float away = std::hypot(x + 0.5f - middle, y + 0.5f - middle);
            const bool isOnRing = away > 52 && away < 55;
            bitmap.Mix(at.left + x, at.top + y,
                       isOnRing ? name.ink : name.board * (1.2f - 0.3f * y / MarkSize), 1);
        }
    }

    const Typeface& han = name.modern ? fonts.plain : fonts.brush;
    const float size = 74;
    han.Write(bitmap, name.mark, at.left + middle - han.Width(name.mark, size) / 2,
              at.top + middle + size * 0.37f, size, name.ink);
}

/// Sets texture coordinates so that the surface shows a rectangle of the texture. The surface must be in the
/// x-y plane, and reach from `low` to `high`.
void MapToPatch(Surface& surface, const Patch& at, Vector2 low, Vector2 high) {
    surface.coordinates.clear();
    for (const Vector3& p : surface.positions) {
        const float u = (p.x - low.x) / (high.x - low.x), v = (p.y - low.y) / (high.y - low.y);
        surface.coordinates.push_back(
            {(at.left + u * at.wide) / SignsSize, 1 - (at.top + (1 - v) * at.high) / SignsSize});
    }
}

/// Paints the board with the town's name, in Chinese and in Latin letters.
void PaintTownName(Bitmap& bitmap, const Fonts& fonts) {
    const Colour blue{0.12f, 0.20f, 0.26f, 1};
    PaintBoard(bitmap, Town, blue, Gold);
    const float size = 62, apart = 26, gap = 60;
    const float chinese = fonts.brush.Width("欧斯楚", size, apart),
                latin = fonts.capitals.Width("OSTREL", size, apart);
    const float left = (SignsSize - chinese - gap - latin) / 2, foot = Town.top + Town.high * 0.5f + 23;
    fonts.brush.Write(bitmap, "欧斯楚", left, foot, size, Gold, apart);
    fonts.capitals.Write(bitmap, "OSTREL", left + chinese + gap, foot, size, Gold, apart);
}

/// Adds a board that shows a rectangle of the texture, on a slightly larger piece of wood.
void AddBoard(Prop& prop, const Patch& at, Vector3 middle, float width) {
    const float height = width * at.high / at.wide, rim = 0.035f;
    const Vector3 half{width / 2, height / 2, 0}, low = middle - half, high = middle + half;
    AddBar(prop, "Flat", low - Vector3{rim, rim, 0}, high + Vector3{rim, rim, 0.06f},
           {0.20f, 0.16f, 0.13f, 1}, 0.012f);
    Surface board = Panel(low - Vector3{0, 0, 0.004f}, {0, height, 0}, {width, 0, 0});
    MapToPatch(board, at, {low.x, low.y}, {high.x, high.y});
    prop.Add("Signs", std::move(board));
}

}  // namespace

std::string PaintSigns() {
    Bitmap bitmap(SignsSize, SignsSize, Colour::White());
    const Fonts fonts;
    for (size_t i = 0; i < std::size(Names); ++i) {
        PaintName(bitmap, fonts, BoardPatch(static_cast<Trade>(i)), Names[i]);
        PaintMark(bitmap, fonts, MarkPatch(static_cast<Trade>(i)), Names[i]);
    }
    PaintTownName(bitmap, fonts);

    return PaintPng(SignsSize, SignsSize, [&](float u, float v) {
        const int x = static_cast<int>(u * SignsSize), y = static_cast<int>((1 - v) * SignsSize);
        return bitmap.pixels[size_t(y) * SignsSize + x];
    });
}

void AddNameBoard(Prop& prop, Trade trade, Vector3 middle, float width) {
    AddBoard(prop, BoardPatch(trade), middle, width);
}

void AddTownName(Prop& prop, Vector3 middle, float width) { AddBoard(prop, Town, middle, width); }

void AddHangingSign(Prop& prop, Trade trade, float x, float y) {
    const Colour iron{0.16f, 0.16f, 0.17f, 1};
    // `out`: z of the sign's middle.
    const float radius = 0.30f, out = -0.50f;

    // The arm, and two short bars from which the sign hangs.
    AddBar(prop, "Flat", {x - 0.012f, y + radius + 0.06f, out - radius}, {x + 0.012f, y + radius + 0.085f, 0},
           iron);
    for (const float z : {out - 0.16f, out + 0.16f})
        AddBar(prop, "Flat", {x - 0.006f, y + radius - 0.05f, z - 0.006f},
               {x + 0.006f, y + radius + 0.06f, z + 0.006f}, iron);

    // The picture, on both sides of the sign.
    const auto upright = Matrix::Compose({}, Quaternion::Euler({-90, 0, 0}), Vector3::One());
    for (const float side : {-1.0f, 1.0f}) {
        // Make the disc in the x-y plane, as MapToPatch() requires. Then turn it, so that it stands at a
        // right angle to the wall.
        Surface disc = Lathe({{radius * 0.88f, 0}, {0, 0}}, 20).Transform(upright);
        MapToPatch(disc, MarkPatch(trade), {-radius, -radius}, {radius, radius});
        disc.Transform(Matrix::Compose({x + 0.022f * side, y, out}, Quaternion::Euler({0, -90 * side, 0}),
                                       Vector3::One()));
        prop.Add("Signs", std::move(disc));
    }

    // The iron disc between the two pictures.
    prop.Add("Flat",
             Lathe({{0, -0.02f}, {radius, -0.02f}, {radius, 0.02f}, {0, 0.02f}}, 20)
                 .Transform(Matrix::Compose({x, y, out}, Quaternion::Euler({0, 0, 90}), Vector3::One())),
             iron);
    prop.AddCameraBox({x - 0.05f, y - radius, out - radius}, {x + 0.05f, y + radius, 0});
}

}  // namespace content
