#pragma once

#include <string>
#include <vector>

#include "engine/base/Vector.h"

namespace content {

/// A small picture that the client finds by its name.
struct Icon {
    /// In pixels, to each side.
    static constexpr int Side = 256;

    std::string name;
    /// Row 0 at the bottom.
    std::vector<engine::Colour> pixels;
};

/// Writes icons into one picture, "KEY.png", and their places in it into "KEY.spriteatlas", below `assets`.
void WriteAtlas(const std::string& assets, const std::string& key, const std::vector<Icon>& icons);

/// Draws the icons of things, and writes them with those of what people wear.
void WriteIcons(const std::string& assets, const std::vector<Icon>& worn);

/// The client's own sign, for its window: "Icon.png" below `ui`.
void WriteSign(const std::string& ui);

}  // namespace content
