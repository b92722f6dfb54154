#include "engine/ui/Sprite.h"

#include <algorithm>
#include <cmath>

#include "engine/base/Text.h"
#include "engine/render/Texture.h"

namespace engine::ui {

namespace {

/// Side length of an icon in its own units; see Shape::icon.
constexpr float IconSide = 24;

/// A part of an icon. If `radius` is 0, that's a line with round ends, otherwise a circle or a disc around
/// `from`.
struct Stroke {
    Vector2 from, to;
    float radius = 0;
    bool isFilled = false;

    /// Returns the distance of a point from the line or circle. For a disc, it's negative inside.
    float DistanceTo(Vector2 point) const {
        const bool isRound = radius > 0;
        if (isRound) {
            const float distance = (point - from).Length() - radius;
            return isFilled ? distance : std::abs(distance);
        }

        // `t`: where on the line the nearest point is, from 0 at the start to 1 at the end.
        const Vector2 line = to - from, offset = point - from;
        const float squaredLength = line.SquaredLength();
        const float t =
            squaredLength > 0 ? Clamp01((offset.x * line.x + offset.y * line.y) / squaredLength) : 0;
        return (offset - line * t).Length();
    }
};

/// Reads the drawing commands of an icon. "M" moves the pen, "L" draws a line, "O" a circle and "D" a disc;
/// see Shape::icon.
std::vector<Stroke> ReadStrokes(const std::string& icon) {
    std::vector<Stroke> strokes;
    const std::vector<std::string> words = Split(icon, " ");
    const auto numberAt = [&](size_t i) {
        return i < words.size() ? ParseFloat(words[i]).value_or(0) : 0.0f;
    };
    Vector2 pen;
    for (size_t i = 0; i < words.size(); ++i) {
        // Numbers are words too, but match none of the commands.
        const std::string& command = words[i];
        const Vector2 point{numberAt(i + 1), numberAt(i + 2)};
        if (command == "M") {
            pen = point;
        } else if (command == "L") {
            strokes.push_back({.from = pen, .to = point});
            pen = point;
        } else if (command == "O" || command == "D") {
            const bool isDisc = command == "D";
            strokes.push_back({.from = point, .to = point, .radius = numberAt(i + 3), .isFilled = isDisc});
        }
    }
    return strokes;
}

/// Returns how much of a pixel is covered, from 0 to 255. `distance`: from the edge of the shape to the
/// pixel's centre, in pixels; negative inside the shape.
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
    int left = 0, bottom = 0, width = source.Width(), height = source.Height();
    const bool showsWholeTexture = part.width <= 0;
    if (!showsWholeTexture) {
        left = static_cast<int>(part.x);
        bottom = static_cast<int>(part.y);
        width = static_cast<int>(part.width);
        height = static_cast<int>(part.height);
    }

    Asset<Texture> copy = Asset<Texture>::Make(width, height);
    copy->name = name;
    for (int y = 0; y < copy->Height(); ++y) {
        for (int x = 0; x < copy->Width(); ++x) copy->SetPixel(x, y, source.GetPixel(left + x, bottom + y));
    }
    return copy;
}

void DrawIcon(const Shape& shape, int side, uint8_t* coverage) {
    const std::vector<Stroke> strokes = ReadStrokes(shape.icon);
    const float scale = static_cast<float>(side) / IconSide;
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            // The centre of the pixel, in the icon's units.
            const Vector2 point = Vector2{static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f} / scale;
            // The distance from the edge of the nearest stroke, negative inside.
            float distance = INFINITY;
            for (const Stroke& stroke : strokes) {
                // A disc has no outline. Lines and circles reach to both sides by half their width.
                const float halfWidth = stroke.isFilled ? 0 : shape.line / 2;
                distance = std::min(distance, stroke.DistanceTo(point) - halfWidth);
            }
            *coverage++ = Coverage(distance * scale);
        }
    }
}

void DrawCorner(const Shape& shape, float radius, float scale, int side, uint8_t* coverage) {
    // Convert all lengths to pixels.
    const float blur = shape.blur * scale, line = shape.line * scale, cornerRadius = radius * scale;
    for (int row = 0; row < side; ++row) {
        // Rows go from top to bottom, but y is the distance from the shape's lower edge. Below that edge,
        // `blur` pixels are left for the blur.
        const float y = static_cast<float>(side - row) - 0.5f - blur;
        for (int column = 0; column < side; ++column) {
            const float x = static_cast<float>(column) + 0.5f - blur;

            // The distance from the shape's edge, negative inside. Within the rounded corner, the edge is a
            // circle around (cornerRadius, cornerRadius).
            const float dx = cornerRadius - x, dy = cornerRadius - y;
            const bool isInCorner = dx > 0 && dy > 0;
            float distance = isInCorner ? std::hypot(dx, dy) - cornerRadius : std::max(-x, -y);
            // An outline reaches from the edge inwards.
            if (line > 0) distance = std::abs(distance + line / 2) - line / 2;

            if (blur > 0) {
                const float opacity = EaseInOut(Clamp01((blur - distance) / (2 * blur)));
                *coverage++ = static_cast<uint8_t>(std::lround(opacity * 255));
            } else {
                *coverage++ = Coverage(distance);
            }
        }
    }
}

}  // namespace engine::ui
