#include "engine/ui/widgets/ScrollView.h"

#include <cmath>

#include "engine/scene/Application.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

/// `RemainingSpeed`: part of the speed that is left after one second. `Standstill`: speed at which the
/// content stops, in units per second.
constexpr float RemainingSpeed = 0.05f, Standstill = 8;

/// Returns how far the content must move along one axis to fill the view. Content that is smaller than the
/// view is aligned with the start of the view, or with its end if `alignsAtEnd` is true.
float CorrectionToFillView(float viewStart, float viewSize, float contentStart, float contentSize,
                           bool alignsAtEnd) {
    const float toStart = viewStart - contentStart;
    const float toEnd = viewStart + viewSize - (contentStart + contentSize);
    if (contentSize <= viewSize) return alignsAtEnd ? toEnd : toStart;

    const bool isSpaceAtStart = contentStart > viewStart;
    if (isSpaceAtStart) return toStart;
    const bool isSpaceAtEnd = contentStart + contentSize < viewStart + viewSize;
    if (isSpaceAtEnd) return toEnd;
    return 0;
}

}  // namespace

RectangleTransform* ScrollView::Viewport() const {
    return viewport ? viewport.Get() : RectangleTransform::Of(Owner());
}

/// Returns the rectangle of the content in the viewport's space.
engine::Rectangle ScrollView::ContentRectangle() const {
    // Two corners are enough, because nothing is rotated between the viewport and the content.
    const engine::Rectangle rect = content->Rect();
    const Matrix place = Viewport()->WorldMatrix().Inverse() * content->WorldMatrix();
    const Vector3 lowerLeft = place.TransformPoint({rect.x, rect.y, 0}),
                  upperRight = place.TransformPoint({rect.Right(), rect.Top(), 0});
    return {lowerLeft.x, lowerLeft.y, upperRight.x - lowerLeft.x, upperRight.y - lowerLeft.y};
}

/// Scrolls the content to this anchored position, but never leaves a part of the viewport empty.
void ScrollView::MoveContentTo(Vector2 position) {
    const Vector2 before = content->AnchoredPosition();
    if (!horizontal) position.x = before.x;
    if (!vertical) position.y = before.y;

    // Content that is smaller than the viewport stays at the upper left: y points upwards, so the top is the
    // end of the vertical axis.
    const engine::Rectangle view = Viewport()->Rect(), contentRect = ContentRectangle();
    const Vector2 moved = position - before;
    if (horizontal)
        position.x += CorrectionToFillView(view.x, view.width, contentRect.x + moved.x, contentRect.width,
                                           /*alignsAtEnd=*/false);
    if (vertical)
        position.y += CorrectionToFillView(view.y, view.height, contentRect.y + moved.y, contentRect.height,
                                           /*alignsAtEnd=*/true);
    content->SetAnchoredPosition(position);
}

void ScrollView::ShiftContent(Vector2 by) {
    content->SetAnchoredPosition(content->AnchoredPosition() + by);
    m_contentAtDragStart += by;
    m_contentInLastFrame += by;
}

float ScrollView::HorizontalPosition() const {
    if (!content || !Viewport()) return 0;
    const engine::Rectangle view = Viewport()->Rect(), contentRect = ContentRectangle();
    const float hiddenWidth = contentRect.width - view.width;
    return hiddenWidth > 0 ? (view.x - contentRect.x) / hiddenWidth : 0;
}

void ScrollView::SetHorizontalPosition(float position) {
    if (!content || !Viewport()) return;
    const engine::Rectangle view = Viewport()->Rect(), contentRect = ContentRectangle();
    const float hiddenWidth = contentRect.width - view.width;
    const bool canScroll = hiddenWidth > 0;
    if (!canScroll) return;
    const float newLeft = view.x - position * hiddenWidth;
    content->SetAnchoredPosition(content->AnchoredPosition() + Vector2{newLeft - contentRect.x, 0});
}

float ScrollView::VerticalPosition() const {
    if (!content || !Viewport()) return 0;
    const engine::Rectangle view = Viewport()->Rect(), contentRect = ContentRectangle();
    const float hiddenHeight = contentRect.height - view.height;
    return hiddenHeight > 0 ? (view.y - contentRect.y) / hiddenHeight : 0;
}

void ScrollView::SetVerticalPosition(float position) {
    if (!content || !Viewport()) return;
    const engine::Rectangle view = Viewport()->Rect(), contentRect = ContentRectangle();
    const float hiddenHeight = contentRect.height - view.height;
    // If the content is smaller than the view, align it with the top.
    const float newBottom =
        hiddenHeight > 0 ? view.y - position * hiddenHeight : view.Top() - contentRect.height;
    content->SetAnchoredPosition(content->AnchoredPosition() + Vector2{0, newBottom - contentRect.y});
}

void ScrollView::OnPotentialDrag(PointerData&) { StopMovement(); }

void ScrollView::OnBeginDrag(PointerData& data) {
    if (data.button != 0 || !content || !Viewport()) return;
    // Remember the pressed point. It stays under the pointer while the content moves.
    const std::optional<Vector2> point = ScreenToLocal(*Viewport(), data.pressPosition, data.PressCamera());
    if (!point) return;
    m_dragging = true;
    m_pressedPoint = *point;
    m_contentAtDragStart = m_contentInLastFrame = content->AnchoredPosition();
}

void ScrollView::OnDrag(PointerData& data) {
    if (!m_dragging || !content) return;
    const std::optional<Vector2> point = ScreenToLocal(*Viewport(), data.position, data.PressCamera());
    if (point) MoveContentTo(m_contentAtDragStart + *point - m_pressedPoint);
}

void ScrollView::OnEndDrag(PointerData&) { m_dragging = false; }

/// Handles the mouse wheel.
void ScrollView::OnScroll(PointerData& data) {
    if (!content || !Viewport()) return;
    StopMovement();
    // Most mice only scroll vertically, so vertical steps also scroll a list that only moves horizontally.
    const Vector2 steps = vertical ? data.scroll : Vector2{data.scroll.x + data.scroll.y, 0};
    // Positive vertical steps show what is further up, so the content moves down.
    MoveContentTo(content->AnchoredPosition() + Vector2{steps.x, -steps.y} * wheelStep);
}

/// Moves the scroll bar, `mark`, to show which part of the content is visible. Hides it if all of it is.
void ScrollView::UpdateScrollBar() {
    if (!mark || !Viewport()) return;
    SceneObject& object = mark->Owner();
    const float viewHeight = Viewport()->Rect().height, contentHeight = ContentRectangle().height;
    const bool canScroll = contentHeight > viewHeight + 1;
    // Before the scroll bar appears, make it the last child, which is drawn over all others.
    const bool appears = canScroll && !object.Active();
    if (appears) object.SetSiblingIndex(object.Parent()->ChildCount() - 1);
    object.SetActive(canScroll);
    if (!canScroll) return;

    const float visibleShare = viewHeight / contentHeight;
    const float lowerEnd = Clamp01(VerticalPosition()) * (1 - visibleShare);
    mark->SetAnchors({mark->AnchorMin().x, lowerEnd}, {mark->AnchorMax().x, lowerEnd + visibleShare});
}

void ScrollView::OnAfterFrame() {
    if (!content) return;
    UpdateScrollBar();  // the content may have moved, or changed its size

    const float frameSeconds = Application::Get().clock.UnscaledFrameTime();
    if (frameSeconds <= 0) return;
    if (m_dragging)
        MeasureVelocity(frameSeconds);
    else
        Glide(frameSeconds);
}

/// Measures how fast the user drags the content, averaged over the last frames. After the drag, the content
/// glides on at this speed.
void ScrollView::MeasureVelocity(float frameSeconds) {
    const Vector2 position = content->AnchoredPosition();
    const Vector2 velocityInFrame = (position - m_contentInLastFrame) / frameSeconds;
    // The average follows a new speed within about 1/15 of a second.
    const float weight = Clamp01(frameSeconds * 15);
    m_velocity = m_velocity + (velocityInFrame - m_velocity) * weight;
    m_contentInLastFrame = position;
}

/// Keeps the content moving after a drag, more and more slowly.
void ScrollView::Glide(float frameSeconds) {
    const bool isTooSlow = m_velocity.SquaredLength() < Standstill * Standstill;
    if (!inertia || isTooSlow) {
        StopMovement();
        return;
    }

    const Vector2 before = content->AnchoredPosition();
    MoveContentTo(before + m_velocity * frameSeconds);
    m_velocity = m_velocity * std::pow(RemainingSpeed, frameSeconds);

    const bool hasReachedEnd = content->AnchoredPosition() == before;
    if (hasReachedEnd) StopMovement();
}

}  // namespace engine::ui
