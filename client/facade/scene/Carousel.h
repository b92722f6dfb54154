#pragma once

#include <vector>

#include "engine/render/LineRenderer.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Tween.h"
#include "engine/ui/widgets/Image.h"

inline namespace OwnSymbols {

/// Bezier curves with any number of control points.
class Bezier {
public:
    /// Returns the curve's point at `t`, which goes from 0 to 1 along the curve. Returns the zero vector if
    /// there are no control points.
    static engine::Vector3 N_OrderBezierLerp(const std::vector<engine::Vector3>& controlPoints, float t);
    static engine::Vector3 OnlyKeepX(engine::Vector3 v) { return {v.x, 0, 0}; }
};

/// An item of the carousel. Its child "icon" shows the picture, and its child "Caption" the caption.
class Item : public engine::Component {
public:
    float BezierT() const { return bezierT; }
    void SetBezierT(float value) { bezierT = value; }
    void SetImageSprite(engine::Asset<engine::ui::Sprite> sprite);
    void SetCaptionImageSprite(engine::Asset<engine::ui::Sprite> sprite);
    /// Moves the item to `position`, relative to its parent, within `seconds`, or at once if `seconds` is 0.
    /// Ends an earlier move.
    void MoveTo(engine::Vector3 position, double seconds = 0);

    BOOST_DESCRIBE_CLASS(Item, (engine::Component), (), (), ())

private:
    void Show(engine::Ref<engine::ui::Image>& image, const char* child,
              engine::Asset<engine::ui::Sprite> sprite);

    /// Position on the carousel's curve, from 0 to 1.
    float bezierT = 0;
    engine::TweenHandle m_move;
    engine::Ref<engine::ui::Image> m_Img, m_caption_Img;
};

/// A carousel that moves pictures along a curve, step by step. An item that leaves the curve at one end comes
/// back at the other end with another picture.
class BezierController : public engine::Component {
public:
    /// Positions on the curve, from 0 to 1. `leftDis`: where the first item starts. `rightDis`: where an item
    /// appears again after it has left the curve.
    float leftDis = 0.05f, rightDis = 0.95f;
    /// Extra distance between neighbouring items; 1 is the whole curve. Also makes the items move faster: in
    /// each step, they move `1 + offest` times as far.
    float offest = 0;
    /// Seconds between two steps of the carousel.
    float waitSeconds = 3;
    /// Parent of the items. Each child needs an Item component.
    engine::Ref<engine::Transform> content;
    std::vector<engine::Asset<engine::ui::Sprite>> spriteList, captionSpriteList;
    /// Control points of the curve. Only their x coordinates are used.
    std::vector<engine::Vector3> bezierPointList;
    /// Distance between neighbouring items on the curve; 1 is the whole curve. Computed by OnStarted().
    float space = 0;
    /// Whether InitItem() has placed the items.
    bool InitSuccess = false;
    /// Index of the picture that was last assigned to an item; -1 if none has been assigned yet.
    int32_t currentIndex = -1;

    void InitItem();
    /// Gives the item the next or the previous picture of the list, and the caption that belongs to it. Only
    /// the sign of `direction` counts: positive for the next picture, negative for the previous one.
    void SetImageSprite(int32_t direction, Item& item);
    void objMove(Item& item);
    /// Draws the first tenth of the curve with the object's LineRenderer.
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
    float ItemX(const Item& item) const;
    template <typename Visit>
    void ForEachItem(Visit visit);

    engine::Ref<engine::LineRenderer> m_line;
    engine::TaskHandle m_steps;
};

}  // namespace OwnSymbols
