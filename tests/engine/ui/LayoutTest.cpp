#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/ScrollView.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using namespace engine::ui;

class Layouts : public UiStage {
protected:
    /// Returns the child's rectangle in its parent. The position is counted from the parent's upper left
    /// corner, to the right and downwards.
    static Rectangle RectangleFromUpperLeft(const RectangleTransform& child) {
        const RectangleTransform& parent = *RectangleTransform::Of(*child.Owner().Parent());
        const Rectangle own = child.Rect(), above = parent.Rect();
        return {child.LocalPosition().x + own.x - above.x, above.Top() - child.LocalPosition().y - own.Top(),
                own.width, own.height};
    }
    /// Adds a child with this minimum size.
    static LayoutElement* AddChild(SceneObject& parent, float width, float height) {
        const auto element = Box("Child", &parent, {0, 0, 5, 5})->AddComponent<LayoutElement>();
        element->SetMinWidth(width);
        element->SetMinHeight(height);
        return element;
    }
};

TEST_F(Layouts, FittedColumnIsAsHighAsItsVisibleChildren) {
    auto* column = Add<VerticalLayout>("Column", {0, 0, 200, 10});
    column->padding = {10, 10, 5, 5};  // left, right, top, bottom
    column->spacing = {0, 4};
    const auto fitter = column->Owner().AddComponent<SizeFitter>();
    fitter->vertical = FitMode::Preferred;
    const LayoutElement *first = AddChild(column->Owner(), 50, 20),
                        *second = AddChild(column->Owner(), 60, 30);
    AddChild(column->Owner(), 500, 500)->SetIgnoreLayout(true);
    fitter->RebuildNow();
    // The padding, both children and the space between them
    EXPECT_EQ(column->Rectangle().Size(), (Vector2{200, 5 + 20 + 4 + 30 + 5}));
    EXPECT_EQ(RectangleFromUpperLeft(first->Rectangle()), (Rectangle{10, 5, 50, 20}));
    EXPECT_EQ(RectangleFromUpperLeft(second->Rectangle()), (Rectangle{10, 29, 60, 30}));

    // When a child is hidden or removed, the column shrinks in the next frame.
    app->RunFrame();
    first->Owner().SetActive(false);
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 40);

    second->Owner().SetParent(canvas);
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 10);
}

TEST_F(Layouts, ScrolledContentKeepsItsPositionWhenItsHeightChanges) {
    auto* view = Add<VerticalLayout>("View", {0, 0, 200, 100});
    LayoutElement* content = AddChild(view->Owner(), 50, 20);
    view->Owner().AddComponent<ScrollView>()->SetContent(&content->Rectangle());
    RectangleTransform& sheet = content->Rectangle();
    // Each case scrolls the content, and then changes its height. `top` is where the content begins then.
    static constexpr struct {
        float scrolled, newHeight, top;
    } Cases[] = {{0, 300, 0},
                 {120, 300, -120},
                 {120, 400, -120},
                 {120, 160, -60},  // only 60 higher than the view, so it can't be scrolled further
                 {60, 80, 0}};     // lower than the view, so it can't be scrolled
    for (const auto& [scrolled, newHeight, top] : Cases) {
        app->RunFrame();
        const float alreadyScrolled = -RectangleFromUpperLeft(sheet).y;
        sheet.SetAnchoredPosition(sheet.AnchoredPosition() + Vector2{0, scrolled - alreadyScrolled});

        content->SetPreferredHeight(newHeight);
        app->RunFrame();
        EXPECT_EQ(RectangleFromUpperLeft(sheet), (Rectangle{0, top, 50, newHeight}));
    }
}

TEST_F(Layouts, ChangedTextArrangesOnlyItsOwnRowUnlessItGetsHigher) {
    auto* column = Add<VerticalLayout>("Column", {0, 0, 300, 100});
    column->Owner().AddComponent<SizeFitter>()->vertical = FitMode::Preferred;
    std::vector<Label*> labels;
    for (int i = 0; i < 100; ++i) {
        SceneObject* row = Box("Row", &column->Owner(), {0, 0, 5, 5});
        row->AddComponent<HorizontalLayout>();
        labels.push_back(Box("Text", row, {0, 0, 5, 5})->AddComponent<Label>());
        SetFontOf10x20(*labels.back());
        labels.back()->SetText("row");
    }
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 2000);

    const uint64_t before = Layout::ArrangeCount();
    labels[50]->SetText("longer");
    app->RunFrame();
    EXPECT_LE(Layout::ArrangeCount() - before, 4u);  // width and height, of the text and of its row
    EXPECT_EQ(labels[50]->Rectangle().Size().x, 60);

    // A second line moves the rows below it.
    labels[50]->SetText("two\nlines");
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 2020);
    const auto nextRow = labels[51]->Owner().Parent()->GetComponent<HorizontalLayout>();
    EXPECT_EQ(RectangleFromUpperLeft(nextRow->Rectangle()).y, 50 * 20 + 40);
}

TEST_F(Layouts, RowDividesRemainingWidthEqually) {
    auto* row = Add<HorizontalLayout>("Row", {0, 0, 200, 40});
    row->expandWidth = true;
    const LayoutElement *first = AddChild(row->Owner(), 50, 20), *second = AddChild(row->Owner(), 30, 20);
    app->RunFrame();
    // 200 - 50 - 30 = 120 is left, so each child gets 60 more.
    EXPECT_EQ(RectangleFromUpperLeft(first->Rectangle()), (Rectangle{0, 0, 110, 20}));
    EXPECT_EQ(RectangleFromUpperLeft(second->Rectangle()), (Rectangle{110, 0, 90, 20}));
}

TEST_F(Layouts, GridWithTwoRowsFillsColumnAfterColumn) {
    auto* grid = Add<GridLayout>("Grid", {0, 0, 400, 300});
    grid->cellSize = {50, 20};
    grid->spacing = {10, 5};
    grid->constraint = GridConstraint::FixedRowCount;
    grid->constraintCount = 2;
    grid->startAxis = Axis::Vertical;
    std::vector<const LayoutElement*> cells;
    for (int i = 0; i < 5; ++i) cells.push_back(AddChild(grid->Owner(), 1, 1));
    app->RunFrame();
    EXPECT_EQ(RectangleFromUpperLeft(cells[1]->Rectangle()), (Rectangle{0, 25, 50, 20}));
    EXPECT_EQ(RectangleFromUpperLeft(cells[2]->Rectangle()), (Rectangle{60, 0, 50, 20}));
    EXPECT_EQ(RectangleFromUpperLeft(cells[4]->Rectangle()), (Rectangle{120, 0, 50, 20}));
    EXPECT_EQ(grid->MeasureSize(Axis::Horizontal).preferred, 50 + 10 + 50 + 10 + 50);
}

TEST_F(Layouts, FittedTextIsAsHighAsItsLines) {
    auto* label = Add<Label>("Text", {0, 0, 50, 10});
    SetFontOf10x20(*label);
    const auto fitter = label->Owner().AddComponent<SizeFitter>();
    fitter->vertical = FitMode::Preferred;
    label->SetText("one two three");
    app->RunFrame();
    EXPECT_EQ(label->Rectangle().Size(), (Vector2{50, 60}));  // a line for each word

    // If the width fits as well, the text needs only one line.
    fitter->horizontal = FitMode::Preferred;
    label->SetText("one two");
    app->RunFrame();
    EXPECT_EQ(label->Rectangle().Size(), (Vector2{70, 20}));
}

TEST_F(Layouts, TextIsArrangedAnewIfItsSizeChangedWhileHidden) {
    auto* label = Add<Label>("Text", {0, 0, 100, 20});
    label->SetText("one");
    label->Rectangle().SetPivot({0.5f, 0.5f});
    // Returns the left edge of the text, relative to the middle of its rectangle.
    const auto readLeftEdge = [&] { return label->ShownLayout().Characters()[0].x; };
    EXPECT_EQ(readLeftEdge(), -50);

    label->Owner().SetActive(false);
    label->Rectangle().SetSizeDelta({60, 20});
    label->Owner().SetActive(true);
    EXPECT_EQ(readLeftEdge(), -30);
}
