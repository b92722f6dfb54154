#pragma once

#include "engine/ui/CanvasPart.h"
#include "engine/ui/events/Handlers.h"

namespace engine::ui {

/// Scrolls content that is larger than its viewport, by dragging and with the mouse wheel.
///
/// Scrolling changes the anchored position of the content, but never leaves a part of the viewport empty.
/// Content that is smaller than the viewport stays at the upper left. The viewport usually has a Clip.
///
/// `mark` is an optional scroll bar. Its height and position show which part of the content is visible. It's
/// hidden if the whole content fits.
class ScrollView : public Component,
                   public PotentialDragHandler,
                   public BeginDragHandler,
                   public DragHandler,
                   public EndDragHandler,
                   public ScrollHandler {
public:
    bool horizontal = false, vertical = true;
    /// Whether the content keeps moving after a quick drag.
    bool inertia = true;
    /// Distance to scroll for each step of the wheel, in units.
    float wheelStep = 90;

    RectangleTransform* Content() const { return content.Get(); }
    void SetContent(RectangleTransform* value) { content = value; }
    /// Returns the viewport; if none was set, the rectangle of this object.
    RectangleTransform* Viewport() const;
    void SetViewport(RectangleTransform* value) { viewport = value; }

    void StopMovement() { m_velocity = {}; }
    /// Moves the content by `by`. Call this after something was added or removed before the visible part, so
    /// that this part stays in place. If the user is dragging, the drag continues from there.
    void ShiftContent(Vector2 by);
    /// The horizontal scroll position. 0 shows the left end of the content, 1 its right end. It's 0 if
    /// there's nothing to scroll.
    float HorizontalPosition() const;
    void SetHorizontalPosition(float position);
    /// The vertical scroll position. 0 shows the lower end of the content, 1 its upper end. It's 0 if there's
    /// nothing to scroll.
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
    engine::Rectangle ContentRectangle() const;
    void MoveContentTo(Vector2 position);
    void UpdateScrollBar();
    void MeasureVelocity(float frameSeconds);
    void Glide(float frameSeconds);

    Ref<RectangleTransform> content, viewport, mark;
    /// `m_pressedPoint`: the pressed point, in the viewport's space. `m_contentAtDragStart`: the content's
    /// anchored position when the drag began. `m_contentInLastFrame`: the same in the last frame of the drag.
    Vector2 m_pressedPoint, m_contentAtDragStart, m_contentInLastFrame;
    /// In units per second.
    Vector2 m_velocity;
    bool m_dragging = false;
};

}  // namespace engine::ui
