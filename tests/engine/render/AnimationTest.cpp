#include <gtest/gtest.h>

#include <source_location>

#include "Allocations.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/Ui.h"
#include "engine/ui/widgets/Image.h"
#include "tests/engine/assets/CatalogFixture.h"

using namespace engine;
using engine::test::CatalogTest;

namespace {

/// Clips can call its function Hear().
class Listener : public Component {
public:
    void Hear(const std::string& text) { onHear(text); }
    std::function<void(const std::string&)> onHear;
    BOOST_DESCRIBE_CLASS(Listener, (Component), (Hear), (), ())
};

/// A figure with two arms at height 0. Each clip takes one second:
///
/// - "left" raises the left arm from 0 to 8. Then the arm stays there.
/// - "right" does the same with the right arm.
/// - "both" holds both arms at 20.
/// - "turn" turns the left arm once around, again and again.
class AnimationTest : public testing::Test {
protected:
    AnimationTest() {
        app.clock.SetManual();
        animation::Start(app);
        ui::RegisterUiTypes();
        ComponentType::Register<Listener>();
        figure = SceneObject::Create("Figure");
        for (const char* name : {"left", "right"}) SceneObject::Create(name, figure);
        animator = figure->AddComponent<Animator>();
        AddState("left",
                 R"({"tracks":[{"node":"left","value":"position","times":[0,1],"numbers":[0,0,0, 0,8,0]}]})");
        AddState(
            "right",
            R"({"tracks":[{"node":"right","value":"position","times":[0,1],"numbers":[0,0,0, 0,8,0]}]})");
        AddState("both", R"({"loops":true,"tracks":[
            {"node":"right","value":"position","times":[0,1],"numbers":[0,20,0, 0,20,0]},
            {"node":"left","value":"position","times":[0,1],"numbers":[0,20,0, 0,20,0]}]})");
        AddState("turn", R"({"loops":true,"tracks":[
            {"node":"left","value":"euler","times":[0,1],"numbers":[0,0,0, 0,360,0]}]})");
    }

    AnimatorState& AddState(const std::string& name, const char* clip) {
        return animator->states.emplace_back(AnimatorState{name, AnimationClip::Load(clip), 1, ""});
    }
    /// Stops in the middle of a blend between two clips, with the left arm at 4 and the right one at 2.
    void StopInABlendFromLeftToRight() {
        animator->Play("left", /*progress=*/0.5f);
        app.RunFrame(/*seconds=*/0);
        animator->CrossFade("right", /*seconds=*/1);
        app.RunFrame(/*seconds=*/0.5);
    }
    struct Heights {
        float left, right;
    };
    void ExpectArmsAt(Heights heights, std::source_location test = std::source_location::current()) const {
        const auto heightOf = [&](const char* arm) {
            return figure->Find(arm)->Transform().LocalPosition().y;
        };
        EXPECT_NEAR(heightOf("left"), heights.left, 1e-4f) << "line " << test.line();
        EXPECT_NEAR(heightOf("right"), heights.right, 1e-4f) << "line " << test.line();
    }

    Application app;
    SceneObject* figure;
    Animator* animator;
};

TEST_F(AnimationTest, BlendStartsFromTheCurrentPose) {
    // "left" raises the left arm from 0 to 8 in a second. It's the first clip, so there is no blend.
    animator->CrossFade("left", /*seconds=*/5);
    app.RunFrame(/*seconds=*/0.5);
    ExpectArmsAt({.left = 4, .right = 0});

    // "right" does the same with the right arm. Halfway through this blend, each clip counts half.
    animator->CrossFade("right", /*seconds=*/1);
    app.RunFrame(/*seconds=*/0.5);
    ExpectArmsAt({.left = 4, .right = 2});

    // The clip "both" holds both arms at 20.
    animator->CrossFade("both", /*seconds=*/1);
    app.RunFrame(/*seconds=*/0);
    ExpectArmsAt({.left = 4, .right = 2});

    // Only the last of these blends counts.
    animator->CrossFade("left", /*seconds=*/0.5f);
    animator->CrossFade("both", /*seconds=*/0.5f);
    app.RunFrame(/*seconds=*/0.25);
    ExpectArmsAt({.left = 12, .right = 11});
    app.RunFrame(/*seconds=*/0.25);
    ExpectArmsAt({.left = 20, .right = 20});
}

TEST_F(AnimationTest, ArmReturnsToItsPlaceAndIsFreeWhenNoClipMovesItAnyLonger) {
    Transform& arm = figure->Find("right")->Transform();
    arm.SetLocalPosition({1, 0, 0});
    StopInABlendFromLeftToRight();
    animator->CrossFade("both", /*seconds=*/0.5f);
    app.RunFrame(/*seconds=*/0.5);

    animator->Play("left");  // doesn't move the right arm
    app.RunFrame(/*seconds=*/0);
    EXPECT_LT(Distance(arm.LocalPosition(), {1, 0, 0}), 1e-4f);

    // Other code may now move the arm. The next blend starts from there.
    arm.SetLocalPosition({0, 7, 0});
    app.RunFrame(/*seconds=*/0.5);
    ExpectArmsAt({.left = 4, .right = 7});
    animator->CrossFade("both", /*seconds=*/1);
    app.RunFrame(/*seconds=*/0);
    ExpectArmsAt({.left = 4, .right = 7});
}

TEST_F(AnimationTest, ClipMovesANewObjectOfTheSameNameInsteadOfTheOldOne) {
    // "left" raises the object "left" from 0 to 8 in a second.
    animator->Play("left");
    app.RunFrame(/*seconds=*/0.25);
    figure->Find("left")->Destroy();
    app.RunFrame(/*seconds=*/0.25);
    SceneObject* body = SceneObject::Create("body", figure);
    SceneObject* second = SceneObject::Create("left", body);
    app.RunFrame(/*seconds=*/0.25);
    EXPECT_NEAR(second->Transform().LocalPosition().y, 6, 1e-4f);

    // Take the second one away from the figure, and add a third.
    second->SetParent(nullptr, /*keepWorld=*/false);
    SceneObject* third = SceneObject::Create("left", body);
    app.RunFrame(/*seconds=*/0.125);
    EXPECT_NEAR(second->Transform().LocalPosition().y, 6, 1e-4f);
    EXPECT_NEAR(third->Transform().LocalPosition().y, 7, 1e-4f);
}

TEST_F(AnimationTest, NewArmContinuesTheBlendOfTheOneThatItReplaces) {
    const auto replaceLeftArm = [&] {
        figure->Find("left")->Destroy();
        SceneObject::Create("left", figure);
    };
    StopInABlendFromLeftToRight();
    ExpectArmsAt({.left = 4, .right = 2});

    // The clip "both" holds both arms at 20.
    replaceLeftArm();
    animator->CrossFade("both", /*seconds=*/1);
    app.RunFrame(/*seconds=*/0);
    ExpectArmsAt({.left = 4, .right = 2});
    app.RunFrame(/*seconds=*/0.5);
    ExpectArmsAt({.left = 12, .right = 11});

    replaceLeftArm();
    app.RunFrame(/*seconds=*/0);
    ExpectArmsAt({.left = 12, .right = 11});
    app.RunFrame(/*seconds=*/0.5);
    ExpectArmsAt({.left = 20, .right = 20});

    // "right" doesn't move the left arm, which returns to where it was created.
    animator->Play("right");
    app.RunFrame(/*seconds=*/0);
    ExpectArmsAt({.left = 0, .right = 0});
}

TEST_F(AnimationTest, TurnBy360DegreesPassesAllAnglesBetween) {
    animator->Play("turn");  // once around in a second, again and again
    for (const float degrees : {90, 180, 270, 0, 90}) {
        app.RunFrame(/*seconds=*/0.25);
        EXPECT_NEAR(figure->Find("left")->Transform().LocalEuler().y, degrees, 0.01f);
    }
}

/// Calls Hear("a") after 0.2 seconds, and Hear("b") after 0.9 seconds. The clip takes a second.
constexpr const char* ClipWithCalls =
    R"({"length":1,"calls":[{"time":0.9,"operation":"Hear","text":"b"},
                            {"time":0.2,"operation":"Hear","text":"a"}]})";

TEST_F(AnimationTest, ClipMakesItsCallsOnceInEachRound) {
    // Each round takes a second. It calls the listener with "a" after 0.2 seconds, and with "b" after 0.9.
    AddState("endless", ClipWithCalls).clip->loops = true;
    AddState("once", ClipWithCalls).next = "left";
    std::string heard;
    figure->AddComponent<Listener>()->onHear = [&](const std::string& text) { heard += text; };
    const auto playForTwoAndAHalfSeconds = [&](const char* state) {
        heard.clear();
        animator->Play(state);
        for (int i = 0; i < 25; ++i) app.RunFrame(/*seconds=*/0.1);
    };

    playForTwoAndAHalfSeconds("endless");
    EXPECT_EQ(heard, "ababa");

    playForTwoAndAHalfSeconds("once");
    EXPECT_EQ(heard, "ab");
    EXPECT_TRUE(animator->Current().Is("left")) << "the next state";
}

TEST_F(AnimationTest, NoCallFollowsOneThatDestroysTheFigure) {
    AddState("once", ClipWithCalls).next = "left";
    std::string heard;
    figure->AddComponent<Listener>()->onHear = [&](const std::string& text) {
        heard += text;
        figure->Destroy();
    };
    const Ref<SceneObject> figureOrNull = figure;
    animator->Play("once");

    // Within this frame, the clip would call the listener with "a" and then with "b".
    app.RunFrame(/*seconds=*/2);
    EXPECT_EQ(heard, "a");
    EXPECT_FALSE(figureOrNull);
}

TEST_F(CatalogTest, ClipChangesOpacityColourSizeAndPositionOfAPanel) {
    const char* panelWithImage = R"({"name":"Panel","components":[
        {"type":"engine.RectangleTransform"},{"type":"engine.ui.CanvasGroup"},
        {"type":"engine.Animator","fields":{"states":[{"name":"open","clip":{"asset":"Open.anim"}}]}}],
      "children":[{"name":"Image","components":[
        {"type":"engine.RectangleTransform"},{"type":"engine.ui.Image"}]}]})";
    const char* clipOfOneSecond = R"({"tracks":[
        {"value":"opacity","times":[0,1],"numbers":[0,1]},
        {"node":"Image","value":"colour","times":[0,1],"numbers":[1,0,0,1, 0,0,1,0]},
        {"node":"Image","value":"size","times":[0,1],"numbers":[0,0, 40,20]},
        {"node":"Image","value":"position","times":[0,1],"numbers":[0,0,0, 8,4,0]}]})";
    Ship({{"Panel.prefab", "template", "panel.json", panelWithImage, {"Open.anim"}},
          {"Open.anim", "animation", "open.json", clipOfOneSecond}});
    Start();
    animation::Start(*app);
    ui::RegisterUiTypes();
    const auto load = Catalog::OfClient().Instantiate("Panel.prefab");
    load->Wait();

    app->RunFrame(/*seconds=*/0.25);

    SceneObject& panel = *load->Result();
    EXPECT_EQ(panel.GetComponent<ui::CanvasGroup>()->Alpha(), 0.25f);
    const ui::Image& image = *panel.Find("Image")->GetComponent<ui::Image>();
    EXPECT_EQ(image.Colour(), (Colour{0.75f, 0, 0.25f, 0.75f}));
    EXPECT_EQ(image.Rectangle().Size(), (Vector2{10, 5}));
    EXPECT_EQ(image.Rectangle().AnchoredPosition(), (Vector2{2, 1}));
}

TEST_F(AnimationTest, ClipWithDamagedTrackIsRefused) {
    const struct {
        const char* fault;
        const char* track;
    } cases[] = {{"no times", R"("times":[],"numbers":[])"},
                 {"times go back", R"("times":[1,0],"numbers":[1,2])"},
                 {"numbers don't divide among the times", R"("times":[0,1],"numbers":[1,2,3])"},
                 {"more than four numbers for a time", R"("times":[0],"numbers":[1,2,3,4,5])"},
                 {"no numbers", R"("times":[0],"numbers":[])"},
                 {"huge angle", R"("value":"euler","times":[0,1],"numbers":[0,0,0, 1e9,0,0])"}};
    for (const auto& [fault, track] : cases) {
        const std::string clip = std::string(R"({"tracks":[{)") + track + "}]}";
        EXPECT_THROW(AnimationClip::Load(clip), InvalidArgumentError) << fault;
    }
    EXPECT_THROW(AnimationClip::Load(R"({"tracks":1})"), JsonError);
}

TEST_F(AnimationTest, BlendsAllocateNoMemoryOnceTheirClipsHavePlayed) {
    animator->Play("left");
    const auto blendThroughAllStates = [&] {
        for (const char* state : {"both", "turn", "left", "right"}) {
            animator->CrossFade(state, /*seconds=*/0.2f);
            for (int i = 0; i < 20; ++i) app.RunFrame(/*seconds=*/0.02);
        }
    };

    // The first rounds may allocate what later ones use again.
    blendThroughAllStates();
    blendThroughAllStates();
    const size_t before = Allocations();
    blendThroughAllStates();
    EXPECT_EQ(Allocations(), before);
}

}  // namespace
