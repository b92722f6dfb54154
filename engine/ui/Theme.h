#pragma once

#include <map>
#include <string>
#include <string_view>

#include "engine/base/JsonMapping.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

/// The names that scene data uses for looks, so that all windows are of one kind: colours, text sizes and
/// shapes.
///
/// Comes from "ui/theme.json" in the shipped data:
///
///     {"colours":{"accent":"#326CFD"},"sizes":{"title":60},"shapes":{"card":{"radius":32}}}
class Theme {
public:
    static Theme& Current();

    /// Adds to what is there and replaces equal names. Throws a JsonError for damage.
    void Read(const JsonData& data);
    /// From the shipped data, and from "ui/theme@headset.json" what one build profile has of its own. A missing
    /// theme is logged.
    void Load();

    /// "accent", "accent/40" for 40 % of its opacity, or "#RRGGBB". Throws a JsonError for an unknown name.
    Colour FindColour(std::string_view name) const;
    /// Throws a JsonError for an unknown name.
    float FindSize(std::string_view name) const;
    /// None for an unknown name. Stays where it is.
    const Shape* FindShape(std::string_view name) const;

private:
    std::map<std::string, Colour, std::less<>> m_colours;
    std::map<std::string, float, std::less<>> m_sizes;
    std::map<std::string, Shape, std::less<>> m_shapes;
};

/// A colour that scene data may give by its name in the theme.
struct Paint {
    Colour value = Colour::White();

    Paint() = default;
    Paint(Colour colour) : value(colour) {}
    operator Colour() const { return value; }
    bool operator==(engine::Colour other) const { return value == other; }
};

/// A text size that scene data may give by its name in the theme.
struct TextSize {
    float value = 36;

    TextSize() = default;
    TextSize(float size) : value(size) {}
    operator float() const { return value; }
};

}  // namespace engine::ui

namespace engine {

template <>
struct JsonForm<ui::Paint> {
    static void Read(const JsonData& json, ui::Paint& paint, const JsonReading& how);
    static JsonData Write(const ui::Paint& paint) { return ToJson(paint.value); }
};
template <>
struct JsonForm<ui::TextSize> {
    static void Read(const JsonData& json, ui::TextSize& size, const JsonReading& how);
    static JsonData Write(const ui::TextSize& size) { return size.value; }
};

}  // namespace engine
