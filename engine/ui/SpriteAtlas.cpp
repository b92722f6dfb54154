#include "engine/ui/SpriteAtlas.h"

#include "engine/render/Texture.h"
#include "engine/scene/FieldValues.h"

namespace engine::ui {

Asset<Sprite> SpriteAtlas::Find(const std::string& name) const {
    const Asset<Sprite>* sprite = sprites.Find(name);
    return sprite ? *sprite : nullptr;
}

Asset<SpriteAtlas> SpriteAtlas::Load(const JsonData& data) {
    // Each sprite begins as a copy of this one, and keeps what its own entry doesn't set.
    Sprite defaults;
    if (const JsonData* texture = data.GetValue("texture")) ReadJson(*texture, defaults.texture);

    Asset<SpriteAtlas> atlas = Asset<SpriteAtlas>::Make();
    for (const JsonData& entry : data.At("sprites").Elements()) {
        Asset<Sprite> sprite = Asset<Sprite>::Make(defaults);
        ReadJson(entry, *sprite);
        if (!sprite->texture) throw JsonError("the sprite \"" + sprite->name + "\" has no texture");
        atlas->sprites.Set(sprite->name, sprite);
    }
    return atlas;
}

}  // namespace engine::ui
