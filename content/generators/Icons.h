#pragma once

#include <string>
#include <vector>

#include "engine/base/Vector.h"

namespace content {

/// A small picture that the client looks up in an atlas by its name.
struct Icon {
    /// Width and height in pixels.
    static constexpr int Side = 256;

    std::string name;
    /// All pixels, row by row from the bottom to the top.
    std::vector<engine::Colour> pixels;
};

/// Writes an atlas below `assets`: one picture with all icons, "KEY.png", and the icons' positions in it,
/// "KEY.spriteatlas".
void WriteAtlas(const std::string& assets, const std::string& key, const std::vector<Icon>& icons);

/// Writes the atlas with all of the client's icons. `worn`: the icons of things to wear. This function draws
/// the others itself.
void WriteIcons(const std::string& assets, const std::vector<Icon>& worn);

/// Writes the icon of the client's window, "Icon.png" below `ui`.
void WriteWindowIcon(const std::string& ui);

}  // namespace content
