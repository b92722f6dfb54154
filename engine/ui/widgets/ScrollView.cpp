#include "engine/ui/widgets/ScrollView.h"

#include <cmath>

#include "engine/scene/Application.h"
#include "engine/ui/ScreenSpace.h"

namespace engine::ui {

namespace {

/// `RemainingSpeed`: part of the speed that is left after one second. `Standstill`: speed at which the
/// content stops, in units per second.
constexpr float RemainingSpeed = 0.05f, Standstill = 8;

/// Returns how far the content must move along one axis to fill the view. Content that is too small for that
/// is aligned with the start of the view, or with its end if `atEnd` is true.
float Correction(float view, float viewSize, float start, float size, bool atEnd) {
    const float toStart = view - start;
    const float toEnd = view + viewSize - (start + size);
    if (size <= viewSize) return atEnd ? toEnd : toStart;

    const bool isSpaceAtStart = start > view;
    if (isSpaceAtStart) return toStart;
    const bool isSpaceAtEnd = start + size < view + viewSize;
    if (isSpaceAtEnd) return toEnd;
    return 0;
}

}  // namespace

RectangleTransform* ScrollView::Viewport() const {
    return viewport ? viewport.Get() : RectangleTransform::Of(Owner());
}

engine::Rectangle ScrollView::ContentRectangle() const {
    // Two corners are enough, because nothing is rotated between the viewport and the content.
    const engine::Rectangle rect = content->Rect();
    const Matrix place = Viewport()->WorldMatrix().Inverse() * content->WorldMatrix();
    const Vector3 low = place.TransformPoint({rect.x, rect.y, 0}),
                  high = place.TransformPoint({rect.Right(), rect.Top(), 0});
    return {low.x, low.y, high.x - low.x, high.y - low.y};
}

void ScrollView::MoveContentTo(Vector2 position) {
    const Vector2 before = content->AnchoredPosition();
    if (!horizontal) position.x = before.x;
    if (!vertical) position.y = before.y;

    // Content that is smaller than the viewport stays at the upper left: y points upwards, so the top is the
    // end of the vertical axis.
    const engine::Rectangle view = Viewport()->Rect(), rect = ContentRectangle();
    const Vector2 moved = position - before;
    if (horizontal)
        position.x += Correction(view.x, view.width, rect.x + moved.x, rect.width, /*atEnd=*/false);
    if (vertical)
        position.y += Correction(view.y, view.height, rect.y + moved.y, rect.height, /*atEnd=*/true);
    content->SetAnchoredPosition(position);
}

void ScrollView::ShiftContent(Vector2 by) {
    content->SetAnchoredPosition(content->AnchoredPosition() + by);
    m_startPosition += by;
    m_lastPosition += by;
}

float ScrollView::HorizontalPosition() const {
    if (!content || !Viewport()) return 0;
    const engine::Rectangle view = Viewport()->Rect(), rect = ContentRectangle();
    return rect.width > view.width ? (view.x - rect.x) / (rect.width - view.width) : 0;
}

void ScrollView::SetHorizontalPosition(float position) {
    if (!content || !Viewport()) return;
    const engine::Rectangle view = Viewport()->Rect(), rect = ContentRectangle();
    const bool canScroll = rect.width > view.width;
    if (!canScroll) return;
    const float wanted = view.x - position * (rect.width - view.width);
    content->SetAnchoredPosition(content->AnchoredPosition() + Vector2{wanted - rect.x, 0});
}

float ScrollView::VerticalPosition() const {
    if (!content || !Viewport()) return 0;
    const engine::Rectangle view = Viewport()->Rect(), rect = ContentRectangle();
    return rect.height > view.height ? (view.y - rect.y) / (rect.height - view.height) : 0;
}

void ScrollView::SetVerticalPosition(float position) {
    if (!content || !Viewport()) return;
    const engine::Rectangle view = Viewport()->Rect(), rect = ContentRectangle();
    // If the content is smaller than the view, align it with the top.
    const float wanted = rect.height > view.height ? view.y - position * (rect.height - view.height)
                                                   : view.Top() - rect.height;
    content->SetAnchoredPosition(content->AnchoredPosition() + Vector2{0, wanted - rect.y});
}

void ScrollView::OnPotentialDrag(PointerData&) { StopMovement(); }

void ScrollView::OnBeginDrag(PointerData& data) {
    if (data.button != 0 || !content || !Viewport()) return;
    // Remember the pressed point. It stays under the pointer while the content moves.
    const std::optional<Vector2> point = ScreenToLocal(*Viewport(), data.pressPosition, data.PressCamera());
    if (!point) return;
    m_dragging = true;
    m_grip = *point;
    m_startPosition = m_lastPosition = content->AnchoredPosition();
}

void ScrollView::OnDrag(PointerData& data) {
    if (!m_dragging || !content) return;
    const std::optional<Vector2> point = ScreenToLocal(*Viewport(), data.position, data.PressCamera());
    if (point) MoveContentTo(m_startPosition + *point - m_grip);
}

void ScrollView::OnEndDrag(PointerData&) { m_dragging = false; }

void ScrollView::OnScroll(PointerData& data) {
    if (!content || !Viewport()) return;
    StopMovement();
    // Most mice only scroll vertically, so vertical steps also scroll a list that only moves horizontally.
    const Vector2 steps = vertical ? data.scroll : Vector2{data.scroll.x + data.scroll.y, 0};
    MoveContentTo(content->AnchoredPosition() + Vector2{steps.x, -steps.y} * wheelStep);
}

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
    UpdateScrollBar();

    const float seconds = Application::Get().clock.UnscaledFrameTime();
    if (seconds <= 0) return;
    if (m_dragging)
        MeasureVelocity(seconds);
    else
        Glide(seconds);
}

/// Measures how fast the user drags the content, averaged over the last frames.
void ScrollView::MeasureVelocity(float seconds) {
    const Vector2 position = content->AnchoredPosition();
    const Vector2 velocityInFrame = (position - m_lastPosition) / seconds;
    // The average follows a new speed within about 1/15 of a second.
    const float weight = Clamp01(seconds * 15);
    m_velocity = m_velocity + (velocityInFrame - m_velocity) * weight;
    m_lastPosition = position;
}

/// Keeps the content moving after a drag, more and more slowly.
void ScrollView::Glide(float seconds) {
    const bool isTooSlow = m_velocity.SquaredLength() < Standstill * Standstill;
    if (!inertia || isTooSlow) {
        StopMovement();
        return;
    }

    const Vector2 before = content->AnchoredPosition();
    MoveContentTo(before + m_velocity * seconds);
    m_velocity = m_velocity * std::pow(RemainingSpeed, seconds);

    const bool hasReachedEnd = content->AnchoredPosition() == before;
    if (hasReachedEnd) StopMovement();
}

}  // namespace engine::ui
