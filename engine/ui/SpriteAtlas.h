#pragma once

#include <string>

#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

/// A set of named sprites, mostly parts of the same texture. It's loaded from a file of the kind "atlas":
///
///     {"texture":{"asset":"Icons.png"},
///      "sprites":[{"name":"user","part":{"x":0,"y":0,"width":64,"height":64}},
///                 {"name":"shop","texture":{"asset":"Shop.png"}}]}
///
/// Sprites without a texture of their own use the one at the top of the file, here "Icons.png". Other missing
/// fields have the defaults of Sprite.
struct SpriteAtlas {
    /// The sprites by name, in the order of the file.
    OrderedMap<std::string, Asset<Sprite>> sprites;

    /// Returns the sprite of this name; null if there is none.
    Asset<Sprite> Find(const std::string& name) const;

    /// Reads the content of an "atlas" file. Throws a JsonError if it's invalid or a texture is missing.
    static Asset<SpriteAtlas> Load(const JsonData& data);
};

}  // namespace engine::ui
