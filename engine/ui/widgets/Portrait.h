#pragma once

#include "engine/ui/Atlas.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

/// A picture of somebody, cut round.
///
/// It is kept in the atlas at the size at which it's shown, so hundreds of them between texts take no more
/// draws than the texts do. For large pictures use an Image.
class Portrait : public Graphic {
public:
    const Asset<engine::ui::Sprite>& Sprite() const { return sprite; }
    /// None shows nothing.
    void SetSprite(Asset<engine::ui::Sprite> value);

    float FinestDensity() const override;

    BOOST_DESCRIBE_CLASS(Portrait, (Graphic), (), (), (sprite))

protected:
    void Fill(VertexBuilder& builder) override;
    bool UsesAtlas() const override { return true; }

private:
    Asset<engine::ui::Sprite> sprite;
    Atlas::SharedCell m_cell;
};

}  // namespace engine::ui
