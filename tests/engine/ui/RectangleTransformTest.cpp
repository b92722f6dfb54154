#include "engine/ui/RectangleTransform.h"

#include "engine/scene/Scenes.h"
#include "tests/engine/ui/UiStage.h"

using namespace engine;
using Edge = RectangleTransform::Edge;

class Rectangles : public UiStage {
protected:
    Rectangles() {
        parent = RectangleTransform::Of(*Box("Parent", canvas, {50, 50, 200, 100}));
        child = RectangleTransform::Of(*SceneObject::Create("Child", &parent->Owner(), true));
    }
    RectangleTransform *parent, *child;
};

TEST_F(Rectangles, FollowTheirAnchorsAtOnce) {
    child->SetAnchors({0, 0}, {1, 0.5f});
    child->SetSizeDelta({-20, 10});
    EXPECT_EQ(child->Size(), (Vector2{180, 60}));
    parent->SetWidth(400);
    EXPECT_EQ(child->Size(), (Vector2{380, 60}));
    // The parent's lower left corner is at (50, 50). The child's pivot is in the middle of its anchors, which
    // now cover an area of 400 x 50.
    EXPECT_EQ(child->Position(), (Vector3{50 + 200, 50 + 25, 0}));
    child->SetHeight(80);
    EXPECT_EQ(child->SizeDelta(), (Vector2{-20, 30}));
}

TEST_F(Rectangles, ReadBackWhatWasWritten) {
    child->SetAnchors({1, 1}, {1, 1});
    child->SetAnchoredPosition({-30.25f, -10});
    parent->SetSizeDelta({317, 91});
    EXPECT_EQ(child->AnchoredPosition().x, -30.25f);
    // Setting the local position also changes the anchored position.
    child->SetLocalPosition(child->LocalPosition() + Vector3{5, 0, 7});
    EXPECT_EQ(child->AnchoredPosition3D(), (Vector3{-25.25f, -10, 7}));
    child->SetInset(Edge::Right, 0, 40);
    EXPECT_EQ(child->Rect().width, 40);
    EXPECT_EQ(child->LocalPosition().x, 317 - 20);
}

TEST_F(Rectangles, SurviveWhatIsNoNumber) {
    child->SetAnchors({0, 0}, {1, 1});
    child->SetSizeDelta({0, 0});
    RectangleTransform* grandchild = RectangleTransform::Of(*SceneObject::Create("G", &child->Owner(), true));
    grandchild->SetAnchors({0, 0}, {1, 1});
    for (const float strange : {NAN, INFINITY}) {
        parent->SetSizeDelta({strange, 10});
        parent->SetAnchoredPosition({strange, strange});
        app->RunFrame();
        parent->SetSizeDelta({200, 100});
        parent->SetAnchoredPosition({50, 50});
        EXPECT_EQ(grandchild->Size(), (Vector2{300, 200}));
    }
}

TEST_F(Rectangles, KeepTheirPlaceOnTheWayToAnotherParent) {
    RectangleTransform* other = RectangleTransform::Of(*Box("Other", canvas, {0, 0, 400, 300}));
    child->SetAnchors({1, 0}, {1, 0});
    child->SetAnchoredPosition({-10, 20});
    const Vector3 world = child->Position();

    child->Owner().SetParent(&other->Owner(), true);
    EXPECT_EQ(child->Position(), world);
    EXPECT_EQ(child->AnchoredPosition(), (Vector2{world.x - 400, world.y}));

    child->SetAnchoredPosition({-10, 20});
    child->Owner().SetParent(&parent->Owner(), false);
    EXPECT_EQ(child->AnchoredPosition(), (Vector2{-10, 20}));
    EXPECT_EQ(child->Position(), world);
}

TEST_F(Rectangles, StandTheSameInACopy) {
    child->SetAnchors({0, 0}, {1, 1});
    child->SetSizeDelta({-20, -20});
    child->SetLocalPosition({90, 40, 0});
    SceneObject* copy = Instantiate(parent->Owner(), canvas);
    const RectangleTransform* twin = RectangleTransform::Of(copy->Child(0));
    EXPECT_EQ(twin->Size(), child->Size());
    EXPECT_EQ(twin->AnchoredPosition(), child->AnchoredPosition());
    EXPECT_EQ(twin->Position(), child->Position());
}

TEST_F(Rectangles, HaveTheirSizeInTheFirstCallbackOfALoadedScene) {
    const JsonData data =
        JsonData::Parse(R"({"children":[{"name":"Root","components":[{"type":"engine.RectangleTransform"},
        {"type":"engine.ui.Canvas"},{"type":"engine.ui.CanvasScaler","fields":{"referenceResolution":[800,300]}}],
        "children":[{"name":"Half","position":[10,0,0],"components":[{"type":"engine.RectangleTransform",
        "fields":{"anchorMin":[0,0],"anchorMax":[0.5,1],"sizeDelta":[0,0]}}]}]}]})");
    app->GetScenes().Open("Test", data, SceneMode::Additive);
    const RectangleTransform* half = RectangleTransform::Of(*app->GetScenes().Find("Root/Half"));
    // The scaler fits 800 units into the screen's width of 400 pixels.
    EXPECT_EQ(half->Size(), (Vector2{400, 600}));
    EXPECT_EQ(half->AnchoredPosition(), (Vector2{10, 0}));
}
