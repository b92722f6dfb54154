#include "engine/ui/layout/Groups.h"

#include <algorithm>
#include <cmath>

#include "engine/ui/widgets/ScrollView.h"

namespace engine::ui {

namespace {

float Along(Vector2 value, Axis axis) { return axis == Axis::Horizontal ? value.x : value.y; }

/// Returns the current distance of a child from the left or top edge of its parent.
float StartOf(const RectangleTransform& child, const RectangleTransform& parent, Axis axis) {
    const Rectangle childRect = child.Rect(), parentRect = parent.Rect();
    const Vector3 position = child.LocalPosition();
    if (axis == Axis::Horizontal) return position.x + childRect.x - parentRect.x;
    // y points upwards, but the distance from the top grows downwards.
    return parentRect.Top() - position.y - childRect.Top();
}

/// Returns how much of the free space belongs before the children, at the left or at the top: from 0 to 1.
float ShareBeforeChildren(TextAlignment alignment, Axis axis) {
    const Vector2 pivot = AlignmentPivot(alignment);
    return axis == Axis::Horizontal ? pivot.x : 1 - pivot.y;
}

/// Returns the size hint of children that are placed one after the other.
SizeHint Sum(const SizeHint& a, const SizeHint& b) {
    return {a.min + b.min, a.preferred + b.preferred, a.flexible + b.flexible};
}

/// Returns the size hint of children that are placed side by side.
SizeHint Largest(const SizeHint& a, const SizeHint& b) {
    return {std::max(a.min, b.min), std::max(a.preferred, b.preferred), std::max(a.flexible, b.flexible)};
}

/// Returns how many rows or columns `count` children need if each has space for `perLine` of them.
int CountLines(int count, int perLine) { return (count + perLine - 1) / perLine; }

/// Returns how many cells fit into `space` beside each other; at least one.
int CountFittingCells(float space, float cell, float gap) {
    // Without this tolerance, a rounding error could leave out the last cell.
    constexpr float Tolerance = 0.001f;
    const float cellAndGap = std::max(cell + gap, 0.001f);  // never divide by 0
    // Count one more gap as free, because there's none after the last cell.
    return std::max(1, static_cast<int>(std::floor((space + gap + Tolerance) / cellAndGap)));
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
    SizeHint hint;
    if (Controls(axis)) {
        hint = Layout::MeasureSize(child, axis);
    } else {
        hint.min = hint.preferred = Along(child.Size(), axis);
        hint.flexible = 0;
    }

    const bool expand = axis == Axis::Horizontal ? expandWidth : expandHeight;
    // The remaining space is shared in proportion to `flexible`, so give a share to each child.
    if (expand) hint.flexible = std::max(hint.flexible, 1.0f);
    return hint;
}

/// Returns how much space all children need together, including padding and gaps.
SizeHint LinearLayout::MeasureSize(Axis axis) {
    const bool isAlong = axis == m_along;
    const auto& children = Children();
    SizeHint total{0, 0, 0};
    for (const RectangleTransform* child : children) {
        const SizeHint hint = MeasureChild(*child, axis);
        total = isAlong ? Sum(total, hint) : Largest(total, hint);
    }

    const bool hasGaps = isAlong && !children.empty();
    const float gaps = hasGaps ? Along(spacing, axis) * static_cast<float>(children.size() - 1) : 0;
    const float paddingAndGaps = PaddingOf(axis) + gaps;
    total.min += paddingAndGaps;
    total.preferred += paddingAndGaps;
    return total;
}

void LinearLayout::Arrange(Axis axis) {
    const float room = Along(Rectangle().Size(), axis) - PaddingOf(axis);
    if (axis == m_along)
        ArrangeAlong(axis, room);
    else
        ArrangeAcross(axis, room);
}

/// Places the children one after the other. `room`: the size of the rectangle without the padding. Each child
/// first gets its minimum size. If there's more space, all grow towards their preferred sizes. What is still
/// left is shared in proportion to their flexible sizes.
void LinearLayout::ArrangeAlong(Axis axis, float room) {
    const auto& children = Children();
    if (children.empty()) return;

    const float gap = Along(spacing, axis);
    room -= gap * static_cast<float>(children.size() - 1);
    SizeHint total{0, 0, 0};
    for (const RectangleTransform* child : children) total = Sum(total, MeasureChild(*child, axis));

    // `growth`: how far the children grow, from 0 for their minimum sizes to 1 for their preferred sizes.
    const float fullGrowth = total.preferred - total.min;
    const float growth = fullGrowth > 0 ? Clamp01((room - total.min) / fullGrowth) : 1;
    const float freeSpace = std::max(0.0f, room - total.preferred);
    const bool childrenTakeFreeSpace = total.flexible > 0;

    float nextStart = axis == Axis::Horizontal ? padding.left : padding.top;
    if (!childrenTakeFreeSpace) nextStart += freeSpace * ShareBeforeChildren(childAlignment, axis);

    const auto scrollView = Owner().GetComponent<ScrollView>();
    const bool canScroll =
        scrollView && (axis == Axis::Horizontal ? scrollView->horizontal : scrollView->vertical);
    for (RectangleTransform* child : children) {
        const SizeHint hint = MeasureChild(*child, axis);
        // Later changes of the child start a new layout only if they change this hint.
        LastSizeHint(*child, axis) = hint;

        const float shareOfFreeSpace = childrenTakeFreeSpace ? freeSpace * hint.flexible / total.flexible : 0;
        float size = hint.min + (hint.preferred - hint.min) * growth + shareOfFreeSpace;
        float start = nextStart;
        const bool isScrolled = canScroll && scrollView->Content() == child;
        if (isScrolled) {
            // The content of a scroll view gets at least its preferred size. It keeps its scroll position,
            // unless that would leave a part of the view empty.
            size = std::max(size, hint.preferred);
            const float startAtEnd = nextStart + std::min(room - size, 0.0f);
            start = std::clamp(StartOf(*child, Rectangle(), axis), startAtEnd, nextStart);
        }

        // A child that keeps its own size still takes up the space that was calculated for it.
        PutChild(*child, axis, start, Controls(axis) ? size : Along(child->Size(), axis));
        nextStart += size + gap;
    }
}

/// Places each child by itself within the width of the column, or the height of the row. A child with a
/// flexible size gets all of this space, others at most what they prefer.
void LinearLayout::ArrangeAcross(Axis axis, float room) {
    const float shareBefore = ShareBeforeChildren(childAlignment, axis);
    const float start = axis == Axis::Horizontal ? padding.left : padding.top;
    for (RectangleTransform* child : Children()) {
        const SizeHint hint = MeasureChild(*child, axis);
        // Later changes of the child start a new layout only if they change this hint.
        LastSizeHint(*child, axis) = hint;

        float size = 0;
        if (!Controls(axis))
            size = Along(child->Size(), axis);
        else if (hint.flexible > 0)
            size = std::max(room, hint.min);
        else
            size = std::clamp(room, hint.min, std::max(hint.min, hint.preferred));
        PutChild(*child, axis, start + (room - size) * shareBefore, size);
    }
}

// --- GridLayout

/// Returns how many columns and rows `count` children need. `room` is the size of the rectangle without the
/// padding.
GridLayout::Cells GridLayout::CellsFor(int count, Vector2 room) const {
    const int fixedCount = std::max(constraintCount, 1);
    if (constraint == GridConstraint::FixedColumnCount) return {fixedCount, CountLines(count, fixedCount)};
    if (constraint == GridConstraint::FixedRowCount) return {CountLines(count, fixedCount), fixedCount};

    if (startAxis == Axis::Horizontal) {
        const int columns = CountFittingCells(room.x, cellSize.x, spacing.x);
        return {columns, CountLines(count, columns)};
    }
    const int rows = CountFittingCells(room.y, cellSize.y, spacing.y);
    return {CountLines(count, rows), rows};
}

/// Returns the size of the grid, with as many columns and rows as it has in its current rectangle.
SizeHint GridLayout::MeasureSize(Axis axis) {
    const int count = static_cast<int>(Children().size());
    if (count == 0) return {.min = PaddingOf(axis), .preferred = PaddingOf(axis), .flexible = 0};

    const Vector2 room = Rectangle().Size() - Vector2{PaddingOf(Axis::Horizontal), PaddingOf(Axis::Vertical)};
    const Cells cells = CellsFor(count, room);
    const int cellCount = axis == Axis::Horizontal ? cells.columns : cells.rows;
    const float cell = Along(cellSize, axis), gap = Along(spacing, axis);
    // There's no gap after the last cell.
    const float size = PaddingOf(axis) + static_cast<float>(cellCount) * (cell + gap) - gap;
    return {.min = size, .preferred = size, .flexible = 0};
}

void GridLayout::Arrange(Axis) {
    // This is called for each axis, but always places the children along both: the number of rows may depend
    // on the width, and the number of columns on the height.
    const auto& children = Children();
    const int count = static_cast<int>(children.size());
    if (count == 0) return;

    // Align the cells that are in use, as one block.
    const Vector2 room = Rectangle().Size() - Vector2{PaddingOf(Axis::Horizontal), PaddingOf(Axis::Vertical)};
    const Cells cells = CellsFor(count, room);
    const int usedColumns = std::min(cells.columns, count), usedRows = std::min(cells.rows, count);
    const Vector2 usedSize =
        (cellSize + spacing) * Vector2{static_cast<float>(usedColumns), static_cast<float>(usedRows)} -
        spacing;
    const Vector2 start{
        padding.left + (room.x - usedSize.x) * ShareBeforeChildren(childAlignment, Axis::Horizontal),
        padding.top + (room.y - usedSize.y) * ShareBeforeChildren(childAlignment, Axis::Vertical)};

    const bool fillsRowByRow = startAxis == Axis::Horizontal;
    for (int i = 0; i < count; ++i) {
        const int column = fillsRowByRow ? i % cells.columns : i / cells.rows;
        const int row = fillsRowByRow ? i / cells.columns : i % cells.rows;
        const float left = start.x + static_cast<float>(column) * (cellSize.x + spacing.x);
        const float top = start.y + static_cast<float>(row) * (cellSize.y + spacing.y);
        RectangleTransform& child = *children[static_cast<size_t>(i)];
        PutChild(child, Axis::Horizontal, left, cellSize.x);
        PutChild(child, Axis::Vertical, top, cellSize.y);
    }
}

}  // namespace engine::ui
