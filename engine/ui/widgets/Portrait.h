#pragma once

#include "engine/ui/Atlas.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

/// A round picture of a person.
///
/// The picture is stored in the atlas, at the size at which it's shown. So hundreds of portraits between
/// texts need no additional draw calls. For large pictures, use an Image.
class Portrait : public Graphic {
public:
    const Asset<engine::ui::Sprite>& Sprite() const { return sprite; }
    /// Sets the picture. Null shows nothing.
    void SetSprite(Asset<engine::ui::Sprite> value);

    float MaxPixelDensity() const override;

    BOOST_DESCRIBE_CLASS(Portrait, (Graphic), (), (), (sprite))

protected:
    void BuildMesh(VertexBuilder& builder) override;
    bool UsesAtlas() const override { return true; }

private:
    Asset<engine::ui::Sprite> sprite;
    Atlas::SharedCell m_cell;
};

}  // namespace engine::ui
