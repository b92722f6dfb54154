#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/ScrollView.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using namespace engine::ui;

class Layouts : public UiStage {
protected:
    /// Returns the child's rectangle, with its position counted from the parent's upper left corner.
    static Rectangle Place(const RectangleTransform& child) {
        const RectangleTransform& parent = *RectangleTransform::Of(*child.Owner().Parent());
        const Rectangle own = child.Rect(), above = parent.Rect();
        return {child.LocalPosition().x + own.x - above.x, above.Top() - child.LocalPosition().y - own.Top(),
                own.width, own.height};
    }
    static LayoutElement* Child(SceneObject& parent, float width, float height) {
        const auto element = Box("Child", &parent, {0, 0, 5, 5})->AddComponent<LayoutElement>();
        element->SetMinWidth(width);
        element->SetMinHeight(height);
        return element;
    }
};

TEST_F(Layouts, AColumnGrowsWithItsChildren) {
    auto* column = Add<VerticalLayout>("Column", {0, 0, 200, 10});
    column->padding = {10, 10, 5, 5};
    column->spacing = {0, 4};
    const auto fitter = column->Owner().AddComponent<SizeFitter>();
    fitter->vertical = FitMode::Preferred;
    const LayoutElement *first = Child(column->Owner(), 50, 20), *second = Child(column->Owner(), 60, 30);
    Child(column->Owner(), 500, 500)->SetIgnoreLayout(true);
    fitter->RebuildNow();
    EXPECT_EQ(column->Rectangle().Size(), (Vector2{200, 64}));
    EXPECT_EQ(Place(first->Rectangle()), (Rectangle{10, 5, 50, 20}));
    EXPECT_EQ(Place(second->Rectangle()), (Rectangle{10, 29, 60, 30}));

    // After a child was hidden or removed, the gap is closed by the end of the frame.
    app->RunFrame();
    first->Owner().SetActive(false);
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 40);
    second->Owner().SetParent(canvas);
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 10);
}

TEST_F(Layouts, WhatScrollsStaysWhereItWasScrolledTo) {
    auto* view = Add<VerticalLayout>("View", {0, 0, 200, 100});
    LayoutElement* content = Child(view->Owner(), 50, 20);
    view->Owner().AddComponent<ScrollView>()->SetContent(&content->Rectangle());
    static constexpr struct {
        float height, scrolled, top;
    } Cases[] = {{300, 0, 0}, {300, 120, -120}, {400, 120, -120}, {160, 120, -60}, {80, 60, 0}};
    for (const auto& [height, scrolled, top] : Cases) {
        RectangleTransform& sheet = content->Rectangle();
        app->RunFrame();
        sheet.SetAnchoredPosition(sheet.AnchoredPosition() + Vector2{0, scrolled + Place(sheet).y});
        // The content prefers this height, but could also be lower.
        content->SetPreferredHeight(height);
        app->RunFrame();
        EXPECT_EQ(Place(sheet), (Rectangle{0, top, 50, height}));
    }
}

TEST_F(Layouts, LeaveAloneWhomAChangeDoesNotConcern) {
    auto* column = Add<VerticalLayout>("Column", {0, 0, 300, 100});
    column->Owner().AddComponent<SizeFitter>()->vertical = FitMode::Preferred;
    std::vector<Label*> labels;
    for (int i = 0; i < 100; ++i) {
        SceneObject* row = Box("Row", &column->Owner(), {0, 0, 5, 5});
        row->AddComponent<HorizontalLayout>();
        labels.push_back(Box("Text", row, {0, 0, 5, 5})->AddComponent<Label>());
        labels.back()->SetFamily(&FontFamily::BoxGlyphs());
        labels.back()->SetFontSize(20);
        labels.back()->SetText("row");
    }
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 2000);
    const uint64_t before = Layout::ArrangeCount();
    labels[50]->SetText("longer");
    app->RunFrame();
    EXPECT_LE(Layout::ArrangeCount() - before, 4u);
    EXPECT_EQ(labels[50]->Rectangle().Size().x, 60);
    labels[50]->SetText("two\nlines");
    app->RunFrame();
    EXPECT_EQ(column->Rectangle().Size().y, 2020);
    EXPECT_EQ(Place(labels[51]->Owner().Parent()->GetComponent<HorizontalLayout>()->Rectangle()).y, 1040);
}

TEST_F(Layouts, ARowSharesOutWhatIsLeft) {
    auto* row = Add<HorizontalLayout>("Row", {0, 0, 200, 40});
    row->expandWidth = true;
    const LayoutElement *first = Child(row->Owner(), 50, 20), *second = Child(row->Owner(), 30, 20);
    app->RunFrame();
    EXPECT_EQ(Place(first->Rectangle()), (Rectangle{0, 0, 110, 20}));
    EXPECT_EQ(Place(second->Rectangle()), (Rectangle{110, 0, 90, 20}));
}

TEST_F(Layouts, AGridFillsItsCells) {
    auto* grid = Add<GridLayout>("Grid", {0, 0, 400, 300});
    grid->cellSize = {50, 20};
    grid->spacing = {10, 5};
    grid->constraint = GridConstraint::FixedRowCount;
    grid->constraintCount = 2;
    grid->startAxis = Axis::Vertical;
    std::vector<const LayoutElement*> cells;
    for (int i = 0; i < 5; ++i) cells.push_back(Child(grid->Owner(), 1, 1));
    app->RunFrame();
    EXPECT_EQ(Place(cells[1]->Rectangle()), (Rectangle{0, 25, 50, 20}));
    EXPECT_EQ(Place(cells[2]->Rectangle()), (Rectangle{60, 0, 50, 20}));
    EXPECT_EQ(Place(cells[4]->Rectangle()), (Rectangle{120, 0, 50, 20}));
    EXPECT_EQ(grid->MeasureSize(Axis::Horizontal).preferred, 170);
}

TEST_F(Layouts, ATextTellsHowHighItIsAtItsWidth) {
    auto* label = Add<Label>("Text", {0, 0, 50, 10});
    label->SetFamily(&FontFamily::BoxGlyphs());
    label->SetFontSize(20);
    const auto fitter = label->Owner().AddComponent<SizeFitter>();
    fitter->vertical = FitMode::Preferred;
    label->SetText("one two three");
    app->RunFrame();
    EXPECT_EQ(label->Rectangle().Size(), (Vector2{50, 60}));
    fitter->horizontal = FitMode::Preferred;
    label->SetText("one two");
    app->RunFrame();
    EXPECT_EQ(label->Rectangle().Size(), (Vector2{70, 20}));
}

TEST_F(Layouts, ATextFitsTheSizeThatItGotWhileHidden) {
    auto* label = Add<Label>("Text", {0, 0, 100, 20});
    label->SetText("one");
    label->Rectangle().SetPivot({0.5f, 0.5f});
    const auto left = [&] { return label->ShownLayout().Characters()[0].x; };
    EXPECT_EQ(left(), -50);
    label->Owner().SetActive(false);
    label->Rectangle().SetSizeDelta({60, 20});
    label->Owner().SetActive(true);
    EXPECT_EQ(left(), -30);
}
