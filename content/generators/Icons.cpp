#include "content/generators/Icons.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "content/generators/plaza/Pictures.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"

namespace content {

namespace {

constexpr int Columns = 4;

/// A shape as the distance to its edge: below zero inside. The icon reaches from -1 to 1.
float Disc(Vector2 at, Vector2 middle, float radius) { return (at - middle).Length() - radius; }
float Box(Vector2 at, Vector2 middle, Vector2 half, float radius) {
    const float x = std::fabs(at.x - middle.x) - half.x + radius,
                y = std::fabs(at.y - middle.y) - half.y + radius;
    return std::hypot(std::max(x, 0.0f), std::max(y, 0.0f)) + std::min(std::max(x, y), 0.0f) - radius;
}
Vector2 Turned(Vector2 at, float degrees) {
    const float angle = degrees * 3.14159265f / 180, c = std::cos(angle), s = std::sin(angle);
    return {at.x * c - at.y * s, at.x * s + at.y * c};
}

/// Lays a colour over what is there, where the distance is below zero; `soft` blurs the edge.
void Lay(Colour& on, Colour colour, float distance, float soft = 1.0f / Icon::Side) {
    const float t = std::clamp(0.5f - distance / (2 * soft), 0.0f, 1.0f);
    const float cover = colour.a * t * t * (3 - 2 * t), whole = cover + on.a * (1 - cover);
    const float share = whole > 0 ? cover / whole : 0;
    on = {Lerp(on.r, colour.r, share), Lerp(on.g, colour.g, share), Lerp(on.b, colour.b, share), whole};
}

/// A ticket, torn off along its dots.
Colour Coupon(Vector2 at) {
    const auto ticket = [](Vector2 place) {
        const float notches =
            std::min(Disc(place, {0.36f, 0.56f}, 0.11f), Disc(place, {0.36f, -0.56f}, 0.11f));
        return std::max(Box(place, {}, {0.84f, 0.56f}, 0.13f), -notches);
    };
    const Vector2 in = Turned(at, 12);
    Colour colour{0.62f, 0.20f, 0.12f, 0};
    Lay(colour, {0.62f, 0.20f, 0.12f, 0.28f}, ticket(Turned(at + Vector2{0, 0.07f}, 12)), 0.07f);
    const float light = std::clamp(0.5f + 0.35f * in.x + 0.5f * in.y, 0.0f, 1.0f);
    Lay(colour, Lerp(Colour{0.95f, 0.33f, 0.27f, 1}, Colour{1.0f, 0.62f, 0.30f, 1}, light), ticket(in));
    const Colour paper{1, 0.97f, 0.92f, 1};
    for (const float dot : {-0.3f, -0.1f, 0.1f, 0.3f})
        Lay(colour, {1, 0.97f, 0.92f, 0.85f}, Box(in, {0.36f, dot}, {0.025f, 0.05f}, 0.025f));
    // A percent sign.
    const Vector2 sign = in - Vector2{-0.25f, 0};
    Lay(colour, paper, std::fabs(Disc(sign, {-0.19f, 0.16f}, 0.095f)) - 0.038f);
    Lay(colour, paper, std::fabs(Disc(sign, {0.19f, -0.16f}, 0.095f)) - 0.038f);
    Lay(colour, paper, Box(Turned(sign, 35), {}, {0.04f, 0.34f}, 0.04f));
    return colour;
}

/// Somebody, for as long as their picture isn't there.
Colour User(Vector2 at) {
    const float disc = Disc(at, {}, 0.97f);
    Colour colour{0.80f, 0.86f, 0.97f, 0};
    Lay(colour, Lerp(Colour{0.80f, 0.86f, 0.97f, 1}, Colour{0.90f, 0.94f, 1, 1}, at.y * 0.5f + 0.5f), disc);
    const Colour person{0.49f, 0.60f, 0.84f, 1};
    Lay(colour, person, Disc(at, {0, 0.20f}, 0.33f));
    Lay(colour, person, std::max(Box(at, {0, -0.98f}, {0.62f, 0.72f}, 0.5f), disc));
    return colour;
}

Icon Paint(const std::string& name, Colour (*picture)(Vector2)) {
    Icon icon{name, {}};
    for (int y = 0; y < Icon::Side; ++y) {
        for (int x = 0; x < Icon::Side; ++x)
            icon.pixels.push_back(
                picture({(x + 0.5f) / Icon::Side * 2 - 1, (y + 0.5f) / Icon::Side * 2 - 1}));
    }
    return icon;
}

}  // namespace

void WriteAtlas(const std::string& assets, const std::string& key, const std::vector<Icon>& icons) {
    const int count = static_cast<int>(icons.size()), columns = std::min(count, Columns),
              rows = (count + Columns - 1) / Columns, width = columns * Icon::Side,
              height = rows * Icon::Side;
    engine::JsonData atlas;
    atlas["texture"]["asset"] = key + ".png";
    for (int i = 0; i < count; ++i) {
        engine::JsonData sprite, part;
        part["x"] = i % Columns * Icon::Side;
        part["y"] = i / Columns * Icon::Side;
        part["width"] = part["height"] = Icon::Side;
        sprite["name"] = icons[i].name;
        sprite["part"] = std::move(part);
        atlas["sprites"].Add(std::move(sprite));
    }
    const auto paint = [&](float u, float v) {
        const int x = static_cast<int>(u * width), y = static_cast<int>(v * height);
        const size_t icon = y / Icon::Side * Columns + x / Icon::Side;
        if (icon >= icons.size()) return Colour::Clear();
        return icons[icon].pixels[y % Icon::Side * Icon::Side + x % Icon::Side];
    };
    engine::files::Write(assets + "/" + key + ".png", PaintPng(width, height, paint));
    engine::files::Write(assets + "/" + key + ".spriteatlas", atlas.Write());
}

void WriteIcons(const std::string& assets) {
    WriteAtlas(assets, "Assets/Arts/Sprites/IconSpriteAtlas",
               {Paint("icon_discountCoupon_Big1", &Coupon), Paint("user_icon", &User)});
}

}  // namespace content
