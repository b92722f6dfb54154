#pragma once

#include "engine/ui/layout/Layout.h"
#include "engine/ui/text/TextLayout.h"

namespace engine::ui {

/// Free room between a rectangle's edges and what it holds.
struct Padding {
    float left = 0, right = 0, top = 0, bottom = 0;
    bool operator==(const Padding&) const = default;
};
BOOST_DESCRIBE_STRUCT(Padding, (), (left, right, top, bottom))

/// The base of groups: places the active children that don't ignore the layout.
///
/// Fields may be written at any time; call Refresh() to see them this frame.
class LayoutGroup : public CanvasPart {
public:
    Padding padding;
    Vector2 spacing;
    TextAlignment childAlignment = TextAlignment::UpperLeft;

    void Refresh() { Layout::Mark(Rectangle()); }
    /// What it goes by for one of its children; for a change there it acts only when this has changed.
    virtual SizeWish ChildWish(const RectangleTransform& /*child*/, Axis /*axis*/) const { return {}; }
    /// What it went by when it last placed the child.
    static SizeWish& Seen(RectangleTransform& child, Axis axis) {
        return child.notes.wish[axis == Axis::Vertical];
    }
    void OnResized() override { Layout::Resized(Rectangle()); }

    BOOST_DESCRIBE_CLASS(LayoutGroup, (CanvasPart), (padding, spacing, childAlignment), (), ())

protected:
    void OnJoin() override {
        CanvasPart::OnJoin();
        Refresh();
    }
    LayoutGroup() : CanvasPart(Role::Layout) {}

    /// In order; good until the next call.
    const std::vector<RectangleTransform*>& Children();
    float PaddingOf(Axis axis) const {
        return axis == Axis::Horizontal ? padding.left + padding.right : padding.top + padding.bottom;
    }
    /// Measured from the left or from the top.
    static void PutChild(RectangleTransform& child, Axis axis, float start, float size);

private:
    std::vector<RectangleTransform*> m_children;
};

/// Children in a row or a column.
class LinearLayout : public LayoutGroup {
public:
    /// Gives children the size they want; false leaves them the size they have.
    bool controlWidth = true, controlHeight = true;
    /// Shares out what is left over, also among children that didn't ask for it.
    bool expandWidth = false, expandHeight = false;

    SizeWish Wish(Axis axis) override;
    SizeWish ChildWish(const RectangleTransform& child, Axis axis) const override;
    void Arrange(Axis axis) override;

    BOOST_DESCRIBE_CLASS(LinearLayout, (LayoutGroup),
                         (controlWidth, controlHeight, expandWidth, expandHeight), (), ())

protected:
    explicit LinearLayout(Axis along) : m_along(along) {}

private:
    void ArrangeAlong(Axis axis, float room);
    void ArrangeAcross(Axis axis, float room);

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

/// Children in cells of one size.
class GridLayout : public LayoutGroup {
public:
    Vector2 cellSize{100, 100};
    GridConstraint constraint = GridConstraint::Flexible;
    int constraintCount = 2;
    /// Horizontal fills row by row, Vertical column by column.
    Axis startAxis = Axis::Horizontal;

    SizeWish Wish(Axis axis) override;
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
