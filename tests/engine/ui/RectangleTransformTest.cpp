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
    // The parent is 200 x 100. The child is as wide and half as high, plus (-20, 10).
    child->SetAnchors({0, 0}, {1, 0.5f});
    child->SetSizeDelta({-20, 10});
    EXPECT_EQ(child->Size(), (Vector2{180, 60}));

    parent->SetWidth(400);
    EXPECT_EQ(child->Size(), (Vector2{380, 60}));
    // The parent's lower left corner is at (50, 50). The child's pivot is in the middle of its anchors, which
    // now cover an area of 400 x 50.
    EXPECT_EQ(child->Position(), (Vector3{50 + 200, 50 + 25, 0}));

    child->SetHeight(80);
    EXPECT_EQ(child->SizeDelta(), (Vector2{-20, 30}));  // the anchors are 50 apart
}

TEST_F(Rectangles, AnchoredPositionStaysWhenParentIsResized) {
    child->SetAnchors({1, 1}, {1, 1});
    child->SetAnchoredPosition({-30.25f, -10});
    parent->SetSizeDelta({317, 91});
    EXPECT_EQ(child->AnchoredPosition().x, -30.25f);

    // Setting the local position moves the anchored position by the same distance.
    child->SetLocalPosition(child->LocalPosition() + Vector3{5, 0, 7});
    EXPECT_EQ(child->AnchoredPosition3D(), (Vector3{-25.25f, -10, 7}));
}

TEST_F(Rectangles, InsetPlacesChildAtEdgeOfParent) {
    parent->SetSizeDelta({317, 91});
    child->SetAnchors({1, 1}, {1, 1});
    child->SetAnchoredPosition({-25.25f, -10});
    child->SetInset(Edge::Right, 0, 40);
    EXPECT_EQ(child->Rect().width, 40);
    // The child's pivot is in its middle, 20 from the parent's right edge.
    EXPECT_EQ(child->LocalPosition().x, 317 - 20);
}

TEST_F(Rectangles, RectangleRecoversFromInvalidNumbersOfItsParent) {
    // The child fills its parent. The grandchild is larger than the child by 100 x 100, the size delta of new
    // rectangles.
    child->SetAnchors({0, 0}, {1, 1});
    child->SetSizeDelta({0, 0});
    RectangleTransform* grandchild = RectangleTransform::Of(*SceneObject::Create("G", &child->Owner(), true));
    grandchild->SetAnchors({0, 0}, {1, 1});
    for (const float invalid : {NAN, INFINITY}) {
        parent->SetSizeDelta({invalid, 10});
        parent->SetAnchoredPosition({invalid, invalid});
        app->RunFrame();

        parent->SetSizeDelta({200, 100});
        parent->SetAnchoredPosition({50, 50});
        EXPECT_EQ(grandchild->Size(), (Vector2{300, 200}));
    }
}

TEST_F(Rectangles, ChildKeepsWorldOrAnchoredPositionWhenItsParentChanges) {
    RectangleTransform* other = RectangleTransform::Of(*Box("Other", canvas, {0, 0, 400, 300}));
    child->SetAnchors({1, 0}, {1, 0});
    child->SetAnchoredPosition({-10, 20});
    const Vector3 world = child->Position();

    // The second argument lets the child keep its position in the world.
    child->Owner().SetParent(&other->Owner(), true);
    EXPECT_EQ(child->Position(), world);
    EXPECT_EQ(child->AnchoredPosition(), (Vector2{world.x - 400, world.y}));

    // Without it, the child keeps its position relative to the anchors. Back at the old parent, that's the
    // old place.
    child->SetAnchoredPosition({-10, 20});
    child->Owner().SetParent(&parent->Owner(), false);
    EXPECT_EQ(child->AnchoredPosition(), (Vector2{-10, 20}));
    EXPECT_EQ(child->Position(), world);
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
