#pragma once

#include <string>

#include "engine/ui/Graphic.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

BOOST_DEFINE_ENUM_CLASS(ImageType, Simple, Sliced)

/// A coloured rectangle, a shape of the theme, or a sprite.
class Image : public Graphic {
public:
    /// The sprite to show. If it's null, Shape() is shown instead.
    const Asset<engine::ui::Sprite>& Sprite() const { return sprite; }
    void SetSprite(Asset<engine::ui::Sprite> value);
    /// Replaces the sprite temporarily, for example while a button is pressed. Null shows the normal sprite
    /// again.
    void SetStateSprite(Asset<engine::ui::Sprite> value);
    /// Name of a shape in the theme. Empty means a plain rectangle.
    const std::string& Shape() const { return shape; }
    void SetShape(std::string name);
    /// With Sliced, the sprite's borders keep their size when the image is stretched.
    void SetImageType(ImageType value);
    /// How much of the image is shown, from 0 to 1, starting at the left or at the bottom.
    float FillAmount() const { return fillAmount; }
    void SetFillAmount(float amount);

    SizeHint MeasureSize(Axis axis) override;
    float MaxPixelDensity() const override;

    BOOST_DESCRIBE_CLASS(Image, (Graphic), (), (), (sprite, shape, type, fillAmount, fillAxis))

protected:
    void BuildMesh(VertexBuilder& builder) override;
    bool UsesAtlas() const override { return !ShownSprite() || !ShownSprite()->texture; }

private:
    const Asset<engine::ui::Sprite>& ShownSprite() const { return m_stateSprite ? m_stateSprite : sprite; }
    void FillPlain(VertexBuilder& builder);
    void FillSprite(VertexBuilder& builder, const engine::ui::Sprite& picture);
    void FillShape(VertexBuilder& builder, const engine::ui::Shape& themeShape);
    void FillIcon(VertexBuilder& builder, const engine::ui::Shape& themeShape);
    engine::Rectangle FilledRectangle();

    Asset<engine::ui::Sprite> sprite, m_stateSprite;
    std::string shape;
    ImageType type = ImageType::Simple;
    float fillAmount = 1;
    Axis fillAxis = Axis::Horizontal;
};

/// Shows a texture in the whole rectangle, such as a video or a downloaded picture.
class RawImage : public Graphic {
public:
    const Asset<engine::Texture>& Picture() const { return texture; }
    void SetPicture(Asset<engine::Texture> value);
    /// The part of the texture to show. (0, 0, 1, 1) is the whole texture. A negative size mirrors it:
    /// (0, 1, 1, -1) is the whole texture upside down.
    const engine::Rectangle& UvRect() const { return uvRect; }
    void SetUvRect(const engine::Rectangle& part);

    BOOST_DESCRIBE_CLASS(RawImage, (Graphic), (), (), (texture, uvRect))

protected:
    void BuildMesh(VertexBuilder& builder) override;

private:
    Asset<engine::Texture> texture;
    engine::Rectangle uvRect{0, 0, 1, 1};
};

}  // namespace engine::ui
