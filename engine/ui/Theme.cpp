#include "engine/ui/Theme.h"

#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/ui/text/Markup.h"

namespace engine::ui {

namespace {

/// Calls `visit` with the name and the value of each entry of a section, such as "colours". The section may
/// be missing.
template <typename Visit>
void EachEntry(const JsonData& theme, const char* section, const Visit& visit) {
    const JsonData* entries = theme.GetValue(section);
    if (!entries) return;
    for (const auto& [name, value] : entries->Members()) visit(name, value);
}

}  // namespace

Theme& Theme::Current() {
    static Theme& theme = *new Theme;
    return theme;
}

void Theme::Load() {
    const std::string path = folders::Content() + "/ui/theme.json";
    if (!files::Exists(path)) {
        LogError("The theme {0} is missing, so windows are shown without its colours, sizes and shapes",
                 path);
        return;
    }
    const std::string profilePath = folders::Content() + "/ui/theme@" + Settings::Get().profile + ".json";
    for (const std::string& file : {path, profilePath}) {
        if (files::Exists(file)) CatchAndLog(file, [&] { Read(JsonData::Parse(files::Read(file))); });
    }
}

void Theme::Read(const JsonData& data) {
    EachEntry(data, "colours", [&](const std::string& name, const JsonData& value) {
        // The value is "#RRGGBB", or the name of a colour that the theme already has.
        m_colours[name] = FindColour(value.AsText());
    });
    EachEntry(data, "sizes", [&](const std::string& name, const JsonData& value) {
        m_sizes[name] = static_cast<float>(value.AsDouble());
    });
    EachEntry(data, "shapes", [&](const std::string& name, const JsonData& value) {
        m_shapes[name] = {.radius = value.GetValue("radius", 0.0f),
                          .line = value.GetValue("line", 0.0f),
                          .blur = value.GetValue("blur", 0.0f),
                          .icon = value.GetValue("icon", "")};
    });
}

Colour Theme::FindColour(std::string_view name) const {
    Colour colour;
    if (ReadHexColour(name, colour)) return colour;

    const size_t slash = name.find('/');
    const bool hasOpacity = slash != std::string_view::npos;
    const auto found = m_colours.find(name.substr(0, slash));
    if (found == m_colours.end()) throw JsonError("the theme has no colour \"" + std::string(name) + "\"");
    colour = found->second;
    if (hasOpacity) colour.a *= ParseFloat(name.substr(slash + 1)).value_or(100) / 100;
    return colour;
}

float Theme::FindSize(std::string_view name) const {
    const auto found = m_sizes.find(name);
    if (found == m_sizes.end()) throw JsonError("the theme has no size \"" + std::string(name) + "\"");
    return found->second;
}

const Shape* Theme::FindShape(std::string_view name) const {
    const auto found = m_shapes.find(name);
    return found == m_shapes.end() ? nullptr : &found->second;
}

}  // namespace engine::ui

namespace engine {

void JsonForm<ui::ThemeColour>::Read(const JsonData& json, ui::ThemeColour& colour,
                                     const JsonReadOptions& options) {
    // The colour is either a text for FindColour(), such as "accent", or its four channels.
    if (json.IsString())
        colour = ui::Theme::Current().FindColour(json.AsText());
    else
        ReadJson(json, colour.value, options);
}

void JsonForm<ui::TextSize>::Read(const JsonData& json, ui::TextSize& size, const JsonReadOptions& options) {
    // The size is either a text, the name of a size in the theme, or a number.
    if (json.IsString())
        size = ui::Theme::Current().FindSize(json.AsText());
    else
        ReadJson(json, size.value, options);
}

}  // namespace engine
