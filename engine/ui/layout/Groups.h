#pragma once

#include "engine/ui/layout/Layout.h"
#include "engine/ui/text/TextLayout.h"

namespace engine::ui {

/// Free space between the edges of a rectangle and its content.
struct Padding {
    float left = 0, right = 0, top = 0, bottom = 0;
    bool operator==(const Padding&) const = default;
};
BOOST_DESCRIBE_STRUCT(Padding, (), (left, right, top, bottom))

/// Base class of layouts, which place the children of their object. Inactive children are skipped, and so are
/// those whose LayoutElement has IgnoresLayout() set.
///
/// Call InvalidateLayout() after changing fields, so that the children are placed again in this frame.
class LayoutGroup : public CanvasPart {
public:
    Padding padding;
    Vector2 spacing;
    TextAlignment childAlignment = TextAlignment::UpperLeft;

    void InvalidateLayout() { Layout::Invalidate(Rectangle()); }
    /// Returns the size hint with which this layout places a child. When something in the child changes, the
    /// layout runs again only if this value has changed, too.
    virtual SizeHint MeasureChild(const RectangleTransform& /*child*/, Axis /*axis*/) const { return {}; }
    /// Returns the size hint that was used when the child was last placed.
    static SizeHint& LastSizeHint(RectangleTransform& child, Axis axis) {
        return child.notes.sizeHint[axis == Axis::Vertical];
    }
    void OnResized() override { Layout::OnResized(Rectangle()); }

    BOOST_DESCRIBE_CLASS(LayoutGroup, (CanvasPart), (padding, spacing, childAlignment), (), ())

protected:
    void OnJoin() override {
        CanvasPart::OnJoin();
        InvalidateLayout();
    }
    LayoutGroup() : CanvasPart(Role::Layout) {}

    /// Returns the children to place, in order. The list is valid until the next call.
    const std::vector<RectangleTransform*>& Children();
    float PaddingOf(Axis axis) const {
        return axis == Axis::Horizontal ? padding.left + padding.right : padding.top + padding.bottom;
    }
    /// Sets the position and size of a child along one axis. `start` is the distance from the parent's left
    /// or top edge.
    static void PutChild(RectangleTransform& child, Axis axis, float start, float size);

private:
    std::vector<RectangleTransform*> m_children;
};

/// Places the children in a row or a column.
class LinearLayout : public LayoutGroup {
public:
    /// Whether to resize the children to the size that they want. If false, they keep their size.
    bool controlWidth = true, controlHeight = true;
    /// Whether to share remaining space among all children, including those that don't ask for it.
    bool expandWidth = false, expandHeight = false;

    SizeHint MeasureSize(Axis axis) override;
    SizeHint MeasureChild(const RectangleTransform& child, Axis axis) const override;
    void Arrange(Axis axis) override;

    BOOST_DESCRIBE_CLASS(LinearLayout, (LayoutGroup),
                         (controlWidth, controlHeight, expandWidth, expandHeight), (), ())

protected:
    explicit LinearLayout(Axis along) : m_along(along) {}

private:
    /// Returns whether this layout resizes the children along this axis.
    bool Controls(Axis axis) const { return axis == Axis::Horizontal ? controlWidth : controlHeight; }
    void ArrangeAlong(Axis axis, float room);
    void ArrangeAcross(Axis axis, float room);

    /// The axis along which the children follow each other.
    Axis m_along;
};

class HorizontalLayout : public LinearLayout {
public:
    HorizontalLayout() : LinearLayout(Axis::Horizontal) {}
    BOOST_DESCRIBE_CLASS(HorizontalLayout, (LinearLayout), (), (), ())
};

class VerticalLayout : public LinearLayout {
public:
    VerticalLayout() : LinearLayout(Axis::Vertical) {}
    BOOST_DESCRIBE_CLASS(VerticalLayout, (LinearLayout), (), (), ())
};

BOOST_DEFINE_ENUM_CLASS(GridConstraint, Flexible, FixedColumnCount, FixedRowCount)

/// Places the children in a grid with cells of equal size.
class GridLayout : public LayoutGroup {
public:
    Vector2 cellSize{100, 100};
    GridConstraint constraint = GridConstraint::Flexible;
    int constraintCount = 2;
    /// Horizontal fills row by row, Vertical column by column.
    Axis startAxis = Axis::Horizontal;

    SizeHint MeasureSize(Axis axis) override;
    void Arrange(Axis axis) override;

    BOOST_DESCRIBE_CLASS(GridLayout, (LayoutGroup), (cellSize, constraint, constraintCount, startAxis), (),
                         ())

private:
    struct Cells {
        int columns, rows;
    };
    Cells CellsFor(int count, Vector2 room) const;
};

}  // namespace engine::ui
