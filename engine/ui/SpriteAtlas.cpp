#include "engine/ui/SpriteAtlas.h"

#include "engine/render/Texture.h"
#include "engine/scene/FieldValues.h"

namespace engine::ui {

Asset<Sprite> SpriteAtlas::Find(const std::string& name) const {
    const Asset<Sprite>* sprite = sprites.Find(name);
    return sprite ? *sprite : nullptr;
}

Asset<SpriteAtlas> SpriteAtlas::Load(const JsonData& data) {
    Sprite common;
    if (const JsonData* texture = data.GetValue("texture")) ReadJson(*texture, common.texture);
    Asset<SpriteAtlas> atlas = Asset<SpriteAtlas>::Make();
    for (const JsonData& entry : data.At("sprites").Elements()) {
        Asset<Sprite> sprite = Asset<Sprite>::Make(common);
        ReadJson(entry, *sprite);
        if (!sprite->texture) throw JsonError("the sprite \"" + sprite->name + "\" has no texture");
        atlas->sprites.Set(sprite->name, sprite);
    }
    return atlas;
}

}  // namespace engine::ui
