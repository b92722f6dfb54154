#pragma once

#include <vector>

#include "engine/render/LineRenderer.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Tween.h"
#include "engine/ui/widgets/Image.h"

inline namespace OwnSymbols {

/// Curves through any number of points that pull at them.
class Bezier {
public:
    /// At `t`, from 0 to 1; zero without points.
    static engine::Vector3 N_OrderBezierLerp(const std::vector<engine::Vector3>& bezierPointList, float t);
    static engine::Vector3 OnlyKeepX(engine::Vector3 v) { return {v.x, 0, 0}; }
};

/// A picture of the carousel, on its child "icon", with a caption on its child "Caption".
class Item : public engine::Component {
public:
    float BezierT() const { return bezierT; }
    void SetBezierT(float value) { bezierT = value; }
    void SetImageSprite(engine::Asset<engine::ui::Sprite> sprite);
    void SetCaptionImageSprite(engine::Asset<engine::ui::Sprite> sprite);
    /// Within so many seconds, or at once; wherever it was going before.
    void GoTo(engine::Vector3 place, double seconds = 0);

    BOOST_DESCRIBE_CLASS(Item, (engine::Component), (), (), ())

private:
    void Show(engine::Ref<engine::ui::Image>& image, const char* child,
              engine::Asset<engine::ui::Sprite> sprite);

    float bezierT = 0;
    engine::TweenHandle m_way;
    engine::Ref<engine::ui::Image> m_Img, m_caption_Img;
};

/// Pictures that glide past along a curve. What leaves it at one end comes back at the other with another
/// picture.
class BezierController : public engine::Component {
public:
    /// Places on the curve, from 0 to 1: of the first picture, and where others come back.
    float leftDis = 0.05f, rightDis = 0.95f;
    /// More space between them, and longer steps.
    float offest = 0;
    /// Seconds between two steps.
    float waitSeconds = 3;
    /// Each of its children has an Item.
    engine::Ref<engine::Transform> content;
    std::vector<engine::Asset<engine::ui::Sprite>> spriteList, captionSpriteList;
    /// Only their x counts.
    std::vector<engine::Vector3> bezierPointList;
    float space = 0;
    bool InitSuccess = false;
    /// Of the picture given out last.
    int32_t currentIndex = -1;

    void InitItem();
    void SetImageSprite(int32_t dir, Item& item);
    void objMove(Item& item);
    /// Draws the curve's beginning.
    void Bezier_Creat();

    void OnStarted() override;
    void OnEnabled() override;
    void OnDisabled() override { m_steps.Stop(); }
    void OnFrame() override { Bezier_Creat(); }

    BOOST_DESCRIBE_CLASS(BezierController, (engine::Component),
                         (leftDis, rightDis, offest, waitSeconds, content, spriteList, captionSpriteList,
                          bezierPointList),
                         (), ())

private:
    engine::Task<> MoveItems();
    float PlaceOf(const Item& item) const;
    template <typename Visit>
    void ForEachItem(Visit visit);

    engine::Ref<engine::LineRenderer> line;
    engine::TaskHandle m_steps;
};

}  // namespace OwnSymbols
