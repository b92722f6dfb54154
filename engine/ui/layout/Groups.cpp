#include "engine/ui/layout/Groups.h"

#include <algorithm>
#include <cmath>

#include "engine/ui/widgets/ScrollView.h"

namespace engine::ui {

namespace {

float Along(Vector2 value, Axis axis) { return axis == Axis::Horizontal ? value.x : value.y; }

/// Returns the current distance of a child from the left or top edge of its parent.
float StartOf(const RectangleTransform& child, const RectangleTransform& parent, Axis axis) {
    const Rectangle own = child.Rect(), above = parent.Rect();
    const Vector3 position = child.LocalPosition();
    return axis == Axis::Horizontal ? position.x + own.x - above.x : above.Top() - position.y - own.Top();
}

}  // namespace

// --- LayoutGroup

const std::vector<RectangleTransform*>& LayoutGroup::Children() {
    m_children.clear();
    for (size_t i = 0; i < Owner().ChildCount(); ++i) {
        const SceneObject& child = Owner().Child(i);
        RectangleTransform* rectangle = RectangleTransform::Of(child);
        if (rectangle && child.Active() && !LayoutElement::IsIgnored(*rectangle))
            m_children.push_back(rectangle);
    }
    return m_children;
}

void LayoutGroup::PutChild(RectangleTransform& child, Axis axis, float start, float size) {
    using Edge = RectangleTransform::Edge;
    child.SetInset(axis == Axis::Horizontal ? Edge::Left : Edge::Top, start, size);
}

// --- LinearLayout

SizeHint LinearLayout::MeasureChild(const RectangleTransform& child, Axis axis) const {
    const bool control = axis == Axis::Horizontal ? controlWidth : controlHeight;
    const bool expand = axis == Axis::Horizontal ? expandWidth : expandHeight;
    SizeHint hint;
    if (control) {
        hint = Layout::MeasureSize(child, axis);
    } else {
        hint.min = hint.preferred = Along(child.Size(), axis);
        hint.flexible = 0;
    }
    if (expand) hint.flexible = std::max(hint.flexible, 1.0f);
    return hint;
}

SizeHint LinearLayout::MeasureSize(Axis axis) {
    SizeHint total{0, 0, 0};
    const auto& children = Children();
    for (const RectangleTransform* child : children) {
        const SizeHint hint = MeasureChild(*child, axis);
        if (axis == m_along) {
            total.min += hint.min;
            total.preferred += hint.preferred;
            total.flexible += hint.flexible;
        } else {
            total.min = std::max(total.min, hint.min);
            total.preferred = std::max(total.preferred, hint.preferred);
            total.flexible = std::max(total.flexible, hint.flexible);
        }
    }
    const bool gaps = axis == m_along && !children.empty();
    const float fixed =
        PaddingOf(axis) + (gaps ? Along(spacing, axis) * static_cast<float>(children.size() - 1) : 0);
    total.min += fixed;
    total.preferred += fixed;
    return total;
}

void LinearLayout::Arrange(Axis axis) {
    const float room = Along(Rectangle().Size(), axis) - PaddingOf(axis);
    if (axis == m_along)
        ArrangeAlong(axis, room);
    else
        ArrangeAcross(axis, room);
}

/// Divides the space among the children. Each one first gets its minimum size. If there's more space, all
/// grow towards their preferred sizes. What is still left is shared in proportion to their flexible sizes.
void LinearLayout::ArrangeAlong(Axis axis, float room) {
    const auto& children = Children();
    if (children.empty()) return;
    const float gap = Along(spacing, axis);
    room -= gap * static_cast<float>(children.size() - 1);
    SizeHint total{0, 0, 0};
    for (const RectangleTransform* child : children) {
        const SizeHint hint = MeasureChild(*child, axis);
        total.min += hint.min;
        total.preferred += hint.preferred;
        total.flexible += hint.flexible;
    }
    const float missing = total.preferred - total.min;
    const float part = missing > 0 ? Clamp01((room - total.min) / missing) : 1;
    const float rest = std::max(0.0f, room - total.preferred);
    const bool shared = total.flexible > 0;

    const Vector2 align = AlignmentPivot(childAlignment);
    float at = axis == Axis::Horizontal ? padding.left : padding.top;
    if (!shared) at += rest * (axis == Axis::Horizontal ? align.x : 1 - align.y);
    const auto view = Owner().GetComponent<ScrollView>();
    const bool scrolls = view && (axis == Axis::Horizontal ? view->horizontal : view->vertical);
    for (RectangleTransform* child : children) {
        const SizeHint hint = LastSizeHint(*child, axis) = MeasureChild(*child, axis);
        float size = hint.min + (hint.preferred - hint.min) * part +
                     (shared ? rest * hint.flexible / total.flexible : 0);
        float start = at;
        if (scrolls && view->Content() == child) {
            // The content of a scroll view gets at least its preferred size. It keeps its scroll position,
            // unless that would leave a part of the view empty.
            size = std::max(size, hint.preferred);
            start = std::clamp(StartOf(*child, Rectangle(), axis), at + std::min(room - size, 0.0f), at);
        }
        const bool control = axis == Axis::Horizontal ? controlWidth : controlHeight;
        PutChild(*child, axis, start, control ? size : Along(child->Size(), axis));
        at += size + gap;
    }
}

void LinearLayout::ArrangeAcross(Axis axis, float room) {
    const Vector2 align = AlignmentPivot(childAlignment);
    const float place = axis == Axis::Horizontal ? align.x : 1 - align.y;
    const float start = axis == Axis::Horizontal ? padding.left : padding.top;
    const bool control = axis == Axis::Horizontal ? controlWidth : controlHeight;
    for (RectangleTransform* child : Children()) {
        const SizeHint hint = LastSizeHint(*child, axis) = MeasureChild(*child, axis);
        float size = hint.flexible > 0 ? std::max(room, hint.min)
                                       : std::clamp(room, hint.min, std::max(hint.min, hint.preferred));
        if (!control) size = Along(child->Size(), axis);
        PutChild(*child, axis, start + (room - size) * place, size);
    }
}

// --- GridLayout

GridLayout::Cells GridLayout::CellsFor(int count, Vector2 room) const {
    const int fixed = std::max(constraintCount, 1);
    const auto lines = [&](int each) { return (count + each - 1) / each; };
    if (constraint == GridConstraint::FixedColumnCount) return {fixed, lines(fixed)};
    if (constraint == GridConstraint::FixedRowCount) return {lines(fixed), fixed};
    const auto fit = [](float space, float cell, float gap) {
        return std::max(1,
                        static_cast<int>(std::floor((space + gap + 0.001f) / std::max(cell + gap, 0.001f))));
    };
    if (startAxis == Axis::Horizontal) {
        const int columns = fit(room.x, cellSize.x, spacing.x);
        return {columns, lines(columns)};
    }
    const int rows = fit(room.y, cellSize.y, spacing.y);
    return {lines(rows), rows};
}

SizeHint GridLayout::MeasureSize(Axis axis) {
    const int count = static_cast<int>(Children().size());
    const Vector2 room = Rectangle().Size() - Vector2{PaddingOf(Axis::Horizontal), PaddingOf(Axis::Vertical)};
    const Cells cells = CellsFor(count, room);
    const int lines = count == 0 ? 0 : axis == Axis::Horizontal ? cells.columns : cells.rows;
    const float cell = Along(cellSize, axis), gap = Along(spacing, axis);
    const float size = PaddingOf(axis) + static_cast<float>(lines) * (cell + gap) - (lines > 0 ? gap : 0);
    return {size, size, 0};
}

void GridLayout::Arrange(Axis) {
    // Set both axes in each pass, because the number of rows may depend on the width, and the number of
    // columns on the height.
    const auto& children = Children();
    const int count = static_cast<int>(children.size());
    if (count == 0) return;
    const Vector2 room = Rectangle().Size() - Vector2{PaddingOf(Axis::Horizontal), PaddingOf(Axis::Vertical)};
    const Cells cells = CellsFor(count, room);
    const int columns = std::min(cells.columns, count), rows = std::min(cells.rows, count);
    const Vector2 used =
        (cellSize + spacing) * Vector2{static_cast<float>(columns), static_cast<float>(rows)} - spacing;
    const Vector2 align = AlignmentPivot(childAlignment);
    const Vector2 start{padding.left + (room.x - used.x) * align.x,
                        padding.top + (room.y - used.y) * (1 - align.y)};
    for (int i = 0; i < count; ++i) {
        const bool byRow = startAxis == Axis::Horizontal;
        const int column = byRow ? i % cells.columns : i / cells.rows;
        const int row = byRow ? i / cells.columns : i % cells.rows;
        RectangleTransform& child = *children[static_cast<size_t>(i)];
        PutChild(child, Axis::Horizontal, start.x + static_cast<float>(column) * (cellSize.x + spacing.x),
                 cellSize.x);
        PutChild(child, Axis::Vertical, start.y + static_cast<float>(row) * (cellSize.y + spacing.y),
                 cellSize.y);
    }
}

}  // namespace engine::ui
