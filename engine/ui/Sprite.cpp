#include "engine/ui/Sprite.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Text.h"
#include "engine/render/Texture.h"

namespace engine::ui {

namespace {

constexpr float IconSide = 24;

/// A part of an icon. If `radius` is 0, that's a line with round ends, otherwise a circle or a disc around
/// `from`.
struct Stroke {
    Vector2 from, to;
    float radius = 0;
    bool disc = false;

    float DistanceTo(Vector2 point) const {
        if (radius > 0) {
            const float distance = (point - from).Length() - radius;
            return disc ? distance : std::abs(distance);
        }
        const Vector2 along = to - from, offset = point - from;
        const float length = along.SquaredLength();
        const float t = length > 0 ? Clamp01((offset.x * along.x + offset.y * along.y) / length) : 0;
        return (offset - along * t).Length();
    }
};

std::vector<Stroke> ReadStrokes(const std::string& icon) {
    std::vector<Stroke> strokes;
    std::vector<std::string> words = Split(icon, " ");
    Vector2 pen;
    const auto number = [&](size_t i) { return i < words.size() ? ParseFloat(words[i]).value_or(0) : 0.0f; };
    for (size_t i = 0; i < words.size(); ++i) {
        const Vector2 point{number(i + 1), number(i + 2)};
        if (words[i] == "L") strokes.push_back({pen, point});
        if (words[i] == "O" || words[i] == "D")
            strokes.push_back({point, point, number(i + 3), words[i] == "D"});
        if (words[i] == "M" || words[i] == "L") pen = point;
    }
    return strokes;
}

uint8_t Coverage(float distance) { return static_cast<uint8_t>(std::lround(Clamp01(0.5f - distance) * 255)); }

}  // namespace

Asset<Sprite> Sprite::Of(Asset<Texture> texture) {
    Asset<Sprite> sprite = Asset<Sprite>::Make();
    if (texture) sprite->name = texture->name;
    sprite->texture = std::move(texture);
    return sprite;
}

Asset<Texture> Sprite::CopyPixels() const {
    const Texture& source = *texture;
    const bool whole = part.width <= 0;
    const int left = whole ? 0 : static_cast<int>(part.x), low = whole ? 0 : static_cast<int>(part.y);
    Asset<Texture> copy = Asset<Texture>::Make(whole ? source.Width() : static_cast<int>(part.width),
                                               whole ? source.Height() : static_cast<int>(part.height));
    copy->name = name;
    for (int y = 0; y < copy->Height(); ++y) {
        for (int x = 0; x < copy->Width(); ++x) copy->SetPixel(x, y, source.GetPixel(left + x, low + y));
    }
    return copy;
}

void DrawIcon(const Shape& shape, int side, uint8_t* coverage) {
    const std::vector<Stroke> strokes = ReadStrokes(shape.icon);
    const float scale = static_cast<float>(side) / IconSide;
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            const Vector2 point = Vector2{static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f} / scale;
            float nearest = INFINITY;
            for (const Stroke& stroke : strokes) {
                nearest = std::min(nearest, stroke.DistanceTo(point) - (stroke.disc ? 0 : shape.line / 2));
            }
            *coverage++ = Coverage(nearest * scale);
        }
    }
}

void DrawCorner(const Shape& shape, float radius, float scale, int side, uint8_t* coverage) {
    const float blur = shape.blur * scale, line = shape.line * scale, round = radius * scale;
    for (int row = 0; row < side; ++row) {
        // Rows go from top to bottom, but y is the distance from the shape's lower edge.
        const float y = static_cast<float>(side - row) - 0.5f - blur;
        for (int column = 0; column < side; ++column) {
            const float x = static_cast<float>(column) + 0.5f - blur;
            const float dx = round - x, dy = round - y;
            float distance = dx > 0 && dy > 0 ? std::hypot(dx, dy) - round : std::max(-x, -y);
            if (line > 0) distance = std::abs(distance + line / 2) - line / 2;
            if (blur > 0) {
                const float t = Clamp01((blur - distance) / (2 * blur));
                *coverage++ = static_cast<uint8_t>(std::lround(EaseInOut(t) * 255));
            } else {
                *coverage++ = Coverage(distance);
            }
        }
    }
}

}  // namespace engine::ui
