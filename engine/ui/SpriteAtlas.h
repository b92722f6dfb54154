#pragma once

#include <string>

#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

/// Sprites under names, most of them parts of one texture. A file of the kind "atlas" lists them; what an
/// entry leaves out is as in Sprite, the texture as in the list:
///
///     {"texture":{"asset":"Icons.png"},
///      "sprites":[{"name":"user","part":{"x":0,"y":0,"width":64,"height":64}},
///                 {"name":"shop","texture":{"asset":"Shop.png"}}]}
struct SpriteAtlas {
    /// By name, in the order of the file.
    OrderedMap<std::string, Asset<Sprite>> sprites;

    /// None when there is none of that name.
    Asset<Sprite> Find(const std::string& name) const;

    /// Throws a JsonError for damage, also for a texture that isn't there.
    static Asset<SpriteAtlas> Load(const JsonData& data);
};

}  // namespace engine::ui
