#pragma once

#include "engine/ui/CanvasPart.h"
#include "engine/ui/events/Handlers.h"

namespace engine::ui {

/// Moves a large content behind a small viewport, by drags and by the wheel.
///
/// Dragging changes the content's anchored position and keeps the viewport covered; a smaller content stays
/// at the upper left. The viewport usually carries a Clip. A `mark` below it shows by its anchors how much of
/// the content's height is in view and where, and only while there is more.
class ScrollView : public Component,
                   public PotentialDragHandler,
                   public BeginDragHandler,
                   public DragHandler,
                   public EndDragHandler,
                   public ScrollHandler {
public:
    bool horizontal = false, vertical = true;
    /// The content glides on after a quick drag.
    bool inertia = true;
    /// Units for a step of the wheel.
    float wheelStep = 90;

    RectangleTransform* Content() const { return content.Get(); }
    void SetContent(RectangleTransform* value) { content = value; }
    /// The own rectangle when none was set.
    RectangleTransform* Viewport() const;
    void SetViewport(RectangleTransform* value) { viewport = value; }

    void StopMovement() { m_velocity = {}; }
    /// Moves the content because it has grown or shrunk before what is in sight. A drag goes on from there.
    void Shift(Vector2 by);
    /// 0 shows the content's left end, 1 its right end; 0 when there is nothing to scroll.
    float HorizontalPosition() const;
    void SetHorizontalPosition(float position);
    /// 0 shows the lower end, 1 the upper end.
    float VerticalPosition() const;
    void SetVerticalPosition(float position);

    void OnPotentialDrag(PointerData& data) override;
    void OnBeginDrag(PointerData& data) override;
    void OnDrag(PointerData& data) override;
    void OnEndDrag(PointerData& data) override;
    void OnScroll(PointerData& data) override;
    void OnAfterFrame() final;

    BOOST_DESCRIBE_CLASS(ScrollView, (Component), (horizontal, vertical, inertia, wheelStep), (),
                         (content, viewport, mark))

private:
    /// The content's rectangle in the viewport's space.
    engine::Rectangle ContentRectangle() const;
    void MoveTo(Vector2 position);
    void PlaceMark();

    Ref<RectangleTransform> content, viewport, mark;
    Vector2 m_grip, m_start, m_last, m_velocity;
    bool m_dragging = false;
};

}  // namespace engine::ui
