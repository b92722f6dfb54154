#pragma once

#include <string>

#include "engine/ui/Graphic.h"
#include "engine/ui/Sprite.h"

namespace engine::ui {

BOOST_DEFINE_ENUM_CLASS(ImageType, Simple, Sliced)

/// A coloured rectangle, a shape of the theme, or a sprite.
class Image : public Graphic {
public:
    /// None shows the shape.
    const Asset<engine::ui::Sprite>& Sprite() const { return sprite; }
    void SetSprite(Asset<engine::ui::Sprite> value);
    /// Shown instead of the sprite while a control is in a certain state; none ends that.
    void SetStateSprite(Asset<engine::ui::Sprite> value);
    /// A name in the theme; empty is a plain rectangle.
    const std::string& Shape() const { return shape; }
    void SetShape(std::string name);
    /// Sliced keeps the sprite's borders at their size.
    void SetImageType(ImageType value);
    /// The part that is shown, 0 to 1, from the left or from below.
    float FillAmount() const { return fillAmount; }
    void SetFillAmount(float amount);

    SizeWish Wish(Axis axis) override;
    float FinestDensity() const override;

    BOOST_DESCRIBE_CLASS(Image, (Graphic), (), (), (sprite, shape, type, fillAmount, fillAxis))

protected:
    void Fill(VertexBuilder& builder) override;
    bool UsesAtlas() const override { return !Shown() || !Shown()->texture; }

private:
    const Asset<engine::ui::Sprite>& Shown() const { return m_stateSprite ? m_stateSprite : sprite; }
    void FillPlain(VertexBuilder& builder);
    void FillSprite(VertexBuilder& builder, const engine::ui::Sprite& picture);
    void FillShape(VertexBuilder& builder, const engine::ui::Shape& form);
    void FillIcon(VertexBuilder& builder, const engine::ui::Shape& form);
    /// The part of the own rectangle that is filled, with its edges on whole pixels.
    engine::Rectangle PixelRectangle();

    Asset<engine::ui::Sprite> sprite, m_stateSprite;
    std::string shape;
    ImageType type = ImageType::Simple;
    float fillAmount = 1;
    Axis fillAxis = Axis::Horizontal;
};

/// A texture over the whole rectangle, such as a video or a downloaded picture.
class RawImage : public Graphic {
public:
    const Asset<engine::Texture>& Picture() const { return texture; }
    void SetPicture(Asset<engine::Texture> value);
    /// The part of the texture that is shown; (0, 0, 1, 1) is all of it. A negative size mirrors:
    /// (0, 1, 1, -1) is all of it upside down.
    const engine::Rectangle& UvRect() const { return uvRect; }
    void SetUvRect(const engine::Rectangle& part);

    BOOST_DESCRIBE_CLASS(RawImage, (Graphic), (), (), (texture, uvRect))

protected:
    void Fill(VertexBuilder& builder) override;

private:
    Asset<engine::Texture> texture;
    engine::Rectangle uvRect{0, 0, 1, 1};
};

}  // namespace engine::ui
