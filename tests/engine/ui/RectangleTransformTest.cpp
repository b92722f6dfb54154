#include "engine/ui/RectangleTransform.h"

#include "engine/scene/Scenes.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using Edge = RectangleTransform::Edge;

/// Each test starts with a parent of 200 x 100 pixels, whose lower left corner is at (50, 50) on the screen,
/// and with a child whose anchors and pivot are in the parent's middle.
class Rectangles : public UiStage {
protected:
    Rectangles() {
        parent = RectangleTransform::Of(*Box("Parent", canvas, {50, 50, 200, 100}));
        child = RectangleTransform::Of(*SceneObject::Create("Child", &parent->Owner(), true));
    }
    RectangleTransform *parent, *child;
};

TEST_F(Rectangles, ChildResizesAtOnceWithItsAnchors) {
    // The parent is 200 x 100.
    child->SetAnchors({0, 0}, {1, 0.5f});
    child->SetSizeDelta({-20, 10});
    EXPECT_EQ(child->Size(), (Vector2{200 - 20, 50 + 10}));

    parent->SetWidth(400);
    EXPECT_EQ(child->Size(), (Vector2{400 - 20, 50 + 10}));
    // The parent begins at (50, 50), and the child is in the middle of the parent's lower half.
    EXPECT_EQ(child->Position(), (Vector3{50 + 200, 50 + 25, 0}));

    child->SetHeight(80);
    EXPECT_EQ(child->SizeDelta(), (Vector2{-20, 80 - 50}));
}

TEST_F(Rectangles, AnchoredPositionStaysWhenParentIsResized) {
    child->SetAnchors({1, 1}, {1, 1});
    child->SetAnchoredPosition({-30.25f, -10});
    parent->SetSizeDelta({317, 91});
    EXPECT_EQ(child->AnchoredPosition().x, -30.25f);

    // It only changes with the local position, by the same distance.
    child->SetLocalPosition(child->LocalPosition() + Vector3{5, 0, 7});
    EXPECT_EQ(child->AnchoredPosition3D(), (Vector3{-30.25f + 5, -10, 7}));
}

TEST_F(Rectangles, InsetPlacesChildAtEdgeOfParent) {
    parent->SetSizeDelta({317, 91});
    child->SetAnchors({1, 1}, {1, 1});
    child->SetAnchoredPosition({-25.25f, -10});
    child->SetInset(Edge::Right, /*inset=*/0, /*size=*/40);
    EXPECT_EQ(child->Rect().width, 40);
    // The child's position is in its middle, 20 from the parent's right edge.
    EXPECT_EQ(child->LocalPosition().x, 317 - 20);
}

TEST_F(Rectangles, RectangleRecoversFromInvalidNumbersOfItsParent) {
    // The grandchild is as large as the child, and the child as large as the parent.
    child->SetAnchors({0, 0}, {1, 1});
    child->SetSizeDelta({0, 0});
    RectangleTransform* grandchild = RectangleTransform::Of(*Box("Grandchild", &child->Owner(), {}));
    grandchild->SetAnchors({0, 0}, {1, 1});
    for (const float invalid : {NAN, INFINITY}) {
        parent->SetSizeDelta({invalid, 10});
        parent->SetAnchoredPosition({invalid, invalid});
        app->RunFrame();

        parent->SetSizeDelta({200, 100});
        parent->SetAnchoredPosition({50, 50});
        EXPECT_EQ(grandchild->Size(), (Vector2{200, 100}));
    }
}

TEST_F(Rectangles, ChildKeepsWorldOrAnchoredPositionWhenItsParentChanges) {
    RectangleTransform* other = RectangleTransform::Of(*Box("Other", canvas, {0, 0, 400, 300}));
    child->SetAnchors({1, 0}, {1, 0});
    child->SetAnchoredPosition({-10, 20});
    // The parent covers the area from (50, 50) to (250, 150).
    const Vector3 place{250 - 10, 50 + 20, 0};
    EXPECT_EQ(child->Position(), place);

    child->Owner().SetParent(&other->Owner(), /*keepWorld=*/true);
    EXPECT_EQ(child->Position(), place);
    EXPECT_EQ(child->AnchoredPosition(), (Vector2{240 - 400, 70}));

    // Back at the old parent, the child is in its old place if it keeps the same anchored position.
    child->SetAnchoredPosition({-10, 20});
    child->Owner().SetParent(&parent->Owner(), /*keepWorld=*/false);
    EXPECT_EQ(child->AnchoredPosition(), (Vector2{-10, 20}));
    EXPECT_EQ(child->Position(), place);
}

TEST_F(Rectangles, CopyHasSameSizeAndPosition) {
    child->SetAnchors({0, 0}, {1, 1});
    child->SetSizeDelta({-20, -20});
    child->SetLocalPosition({90, 40, 0});

    SceneObject* copyOfParent = Instantiate(parent->Owner(), canvas);
    const RectangleTransform* copy = RectangleTransform::Of(copyOfParent->Child(0));
    EXPECT_EQ(copy->Size(), child->Size());
    EXPECT_EQ(copy->AnchoredPosition(), child->AnchoredPosition());
    EXPECT_EQ(copy->Position(), child->Position());
}

TEST_F(Rectangles, RectangleHasItsSizeAsSoonAsSceneIsOpen) {
    const JsonData data =
        JsonData::Parse(R"({"children":[{"name":"Root","components":[{"type":"engine.RectangleTransform"},
        {"type":"engine.ui.Canvas"},{"type":"engine.ui.CanvasScaler","fields":{"referenceResolution":[800,300]}}],
        "children":[{"name":"Half","position":[10,0,0],"components":[{"type":"engine.RectangleTransform",
        "fields":{"anchorMin":[0,0],"anchorMax":[0.5,1],"sizeDelta":[0,0]}}]}]}]})");
    app->GetScenes().Open("Test", data, SceneMode::Additive);

    // No frame has run since then. The scaler fits 800 units into the screen's width of 400 pixels, so the
    // canvas is 800 x 600 units large.
    const RectangleTransform* half = RectangleTransform::Of(*app->GetScenes().Find("Root/Half"));
    EXPECT_EQ(half->Size(), (Vector2{400, 600}));
    EXPECT_EQ(half->AnchoredPosition(), (Vector2{10, 0}));
}
