#include "content/generators/Icons.h"

#include <algorithm>

#include "content/generators/icons/Painter.h"
#include "content/generators/plaza/Textures.h"
#include "content/generators/shape/Parallel.h"
#include "engine/base/JsonData.h"
#include "engine/device/Files.h"

namespace content {

namespace {

/// Number of icons in a full row of an atlas.
constexpr int Columns = 8;

/// Returns a PNG that shows all icons in rows, beginning at the bottom left.
std::string PaintSheet(const std::vector<Icon>& icons) {
    const int count = static_cast<int>(icons.size());
    const int columns = std::min(count, Columns), rows = (count + Columns - 1) / Columns;
    const int width = columns * Icon::Side, height = rows * Icon::Side;

    const auto colourAt = [&](float u, float v) {
        const int x = static_cast<int>(u * width), y = static_cast<int>(v * height);
        const int column = x / Icon::Side, row = y / Icon::Side;
        const size_t icon = row * Columns + column;
        const bool isUnusedPlace = icon >= icons.size();  // at the end of the last row
        if (isUnusedPlace) return Colour::Clear();

        const int xInIcon = x % Icon::Side, yInIcon = y % Icon::Side;
        return icons[icon].pixels[yInIcon * Icon::Side + xInIcon];
    };
    return PaintPng(width, height, colourAt);
}

}  // namespace

void WriteAtlas(const std::string& assets, const std::string& key, const std::vector<Icon>& icons) {
    engine::JsonData atlas;
    atlas["texture"]["asset"] = key + ".png";
    for (int i = 0; i < static_cast<int>(icons.size()); ++i) {
        engine::JsonData area;
        area["x"] = i % Columns * Icon::Side;
        area["y"] = i / Columns * Icon::Side;
        area["width"] = area["height"] = Icon::Side;

        engine::JsonData sprite;
        sprite["name"] = icons[i].name;
        sprite["part"] = std::move(area);
        atlas["sprites"].Add(std::move(sprite));
    }

    engine::files::Write(assets + "/" + key + ".png", PaintSheet(icons));
    engine::files::Write(assets + "/" + key + ".spriteatlas", atlas.Write());
}

void WriteIcons(const std::string& assets, const std::vector<Icon>& worn) {
    const std::vector<Sketch>& sketches = IconSketches();
    std::vector<Icon> icons(sketches.size());
    ParallelFor(static_cast<int>(sketches.size()), [&](int i) {
        const Sketch& sketch = sketches[static_cast<size_t>(i)];
        icons[static_cast<size_t>(i)] = Paint(sketch.name, sketch.draw());
    });

    icons.insert(icons.end(), worn.begin(), worn.end());
    WriteAtlas(assets, "Assets/Arts/Sprites/IconSpriteAtlas", icons);
}

void WriteWindowIcon(const std::string& ui) {
    engine::files::Write(ui + "/Icon.png", PaintSheet({Paint("Sunset", Sunset())}));
}

}  // namespace content
