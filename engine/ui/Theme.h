#pragma once

#include <map>
#include <string>
#include <string_view>

#include "engine/base/JsonMapping.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

/// Named colours, text sizes and shapes. Scene data refers to them by name, so that all windows have the same
/// style.
///
/// The theme is read from "ui/theme.json" in the shipped data:
///
///     {"colours":{"accent":"#326CFD"},"sizes":{"title":60},"shapes":{"card":{"radius":32}}}
class Theme {
public:
    static Theme& Current();

    /// Adds the entries of `data` to the theme, and replaces those with the same name. Throws a JsonError if
    /// the data is invalid.
    void Read(const JsonData& data);
    /// Reads the theme from the shipped data, then the changes for the current profile, such as
    /// "ui/theme@headset.json". Logs an error if the theme is missing.
    void Load();

    /// Returns the colour for a name such as "accent", for "accent/40" (40 % of its opacity), or for
    /// "#RRGGBB". Throws a JsonError if the name is unknown.
    Colour FindColour(std::string_view name) const;
    /// Returns the text size of this name. Throws a JsonError if the name is unknown.
    float FindSize(std::string_view name) const;
    /// Returns the shape of this name; null if the name is unknown. The pointer stays valid.
    const Shape* FindShape(std::string_view name) const;

private:
    std::map<std::string, Colour, std::less<>> m_colours;
    std::map<std::string, float, std::less<>> m_sizes;
    std::map<std::string, Shape, std::less<>> m_shapes;
};

/// A colour that scene data can also give by its name in the theme.
struct ThemeColour {
    Colour value = Colour::White();

    ThemeColour() = default;
    ThemeColour(Colour colour) : value(colour) {}
    operator Colour() const { return value; }
    bool operator==(engine::Colour other) const { return value == other; }
};

/// A text size that scene data can also give by its name in the theme.
struct TextSize {
    float value = 36;

    TextSize() = default;
    TextSize(float size) : value(size) {}
    operator float() const { return value; }
};

}  // namespace engine::ui

namespace engine {

template <>
struct JsonForm<ui::ThemeColour> {
    static void Read(const JsonData& json, ui::ThemeColour& colour, const JsonReadOptions& options);
    static JsonData Write(const ui::ThemeColour& colour) { return ToJson(colour.value); }
};
template <>
struct JsonForm<ui::TextSize> {
    static void Read(const JsonData& json, ui::TextSize& size, const JsonReadOptions& options);
    static JsonData Write(const ui::TextSize& size) { return size.value; }
};

}  // namespace engine
