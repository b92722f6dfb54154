#include <gtest/gtest.h>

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

/// Records the calls that animation clips make.
class Listener : public Component {
public:
    void Hear(const std::string& text) {
        heard += text;
        if (onHear) onHear();
    }
    std::string heard;
    std::function<void()> onHear;
    BOOST_DESCRIBE_CLASS(Listener, (Component), (Hear), (), ())
};

/// A figure with two arms at height 0. Each clip takes one second:
///
/// - "left" raises the left arm from 0 to 10. Then the arm stays there.
/// - "right" does the same with the right arm.
/// - "both" holds both arms at -2 and turns the left one once around. It loops.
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
        Add("left",
            R"({"tracks":[{"node":"left","value":"position","times":[0,1],"numbers":[0,0,0, 0,10,0]}]})");
        Add("right",
            R"({"tracks":[{"node":"right","value":"position","times":[0,1],"numbers":[0,0,0, 0,10,0]}]})");
        Add("both", R"({"loops":true,"tracks":[
            {"node":"right","value":"position","times":[0,1],"numbers":[0,-2,0, 0,-2,0]},
            {"node":"left","value":"position","times":[0,1],"numbers":[0,-2,0, 0,-2,0]},
            {"node":"left","value":"euler","times":[0,1],"numbers":[0,0,0, 0,360,0]}]})");
    }

    AnimatorState& Add(const std::string& name, const char* clip) {
        return animator->states.emplace_back(AnimatorState{name, AnimationClip::Load(clip), 1, ""});
    }
    float Height(const char* name) const { return figure->Find(name)->Transform().LocalPosition().y; }
    void ExpectHeights(float left, float right, const char* when) const {
        EXPECT_NEAR(Height("left"), left, 1e-4f) << when;
        EXPECT_NEAR(Height("right"), right, 1e-4f) << when;
    }

    Application app;
    SceneObject* figure;
    Animator* animator;
};

TEST_F(AnimationTest, BlendStartsFromTheCurrentPose) {
    figure->Find("right")->Transform().SetLocalPosition({1, 0, 0});

    // No clip has played before, so there is nothing to blend from: the clip shows at once.
    animator->CrossFade("left", 5);
    app.RunFrame(0.5);
    ExpectHeights(5, 0, "halfway through \"left\"");

    // Halfway through the blend, "left" counts half of its full 10, and "right" half of its 5.
    animator->CrossFade("right", 1);
    app.RunFrame(0.5);
    ExpectHeights(5, 2.5f, "halfway through the blend to \"right\"");

    // Interrupt this blend by others. The last one goes from the current pose down to -2.
    animator->CrossFade("both", 1);
    app.RunFrame(0);
    ExpectHeights(5, 2.5f, "at the start of the blend to \"both\"");
    animator->CrossFade("left", 0.5f);
    animator->CrossFade("both", 0.5f);
    app.RunFrame(0.25);
    ExpectHeights(1.5f, 0.25f, "halfway through the blend to \"both\"");
    app.RunFrame(0.25);
    ExpectHeights(-2, -2, "at the end of the blend to \"both\"");

    // "left" doesn't move the right arm, so that arm returns to where it was before all clips.
    animator->Play("left", 0.5f);
    app.RunFrame(0);
    ExpectHeights(5, 0, "after Play(\"left\")");
    EXPECT_NEAR(figure->Find("right")->Transform().LocalPosition().x, 1, 1e-4f);

    // Now other code may move the right arm, and the next blend starts from there.
    figure->Find("right")->Transform().SetLocalPosition({0, 7, 0});
    app.RunFrame(0.1);
    ExpectHeights(6, 7, "after other code moved the right arm");
    animator->CrossFade("both", 1);
    app.RunFrame(0);
    ExpectHeights(6, 7, "at the start of the second blend to \"both\"");
}

TEST_F(AnimationTest, ClipMovesTheObjectThatReplacesItsFormerOne) {
    // Replace the left arm while "left" raises it by 1 in 0.1 seconds.
    animator->Play("left");
    app.RunFrame(0.5);
    figure->Find("left")->Destroy();
    app.RunFrame(0.1);
    SceneObject* body = SceneObject::Create("body", figure);
    SceneObject* arm = SceneObject::Create("left", body);
    app.RunFrame(0.1);
    EXPECT_NEAR(arm->Transform().LocalPosition().y, 7, 1e-4f);

    // The old arm may still exist elsewhere. The clip must only move the new one.
    arm->SetParent(nullptr, false);
    SceneObject* other = SceneObject::Create("left", body);
    app.RunFrame(0.1);
    EXPECT_NEAR(arm->Transform().LocalPosition().y, 7, 1e-4f);
    EXPECT_NEAR(other->Transform().LocalPosition().y, 8, 1e-4f);
}

TEST_F(AnimationTest, ReplacedObjectContinuesTheBlendOfItsFormerOne) {
    const auto replaceLeftArm = [&] {
        figure->Find("left")->Destroy();
        SceneObject::Create("left", figure);
    };

    animator->Play("left", 0.5f);
    app.RunFrame(0);
    animator->CrossFade("right", 1);
    app.RunFrame(0.5);
    ExpectHeights(5, 2.5f, "halfway through the blend to \"right\"");

    // Replace the arm when the next blend starts.
    replaceLeftArm();
    animator->CrossFade("both", 1);
    app.RunFrame(0);
    ExpectHeights(5, 2.5f, "at the start of the blend to \"both\"");
    app.RunFrame(0.5);
    ExpectHeights(1.5f, 0.25f, "halfway through the blend to \"both\"");

    // Replace it again in the middle of the blend.
    replaceLeftArm();
    app.RunFrame(0);
    ExpectHeights(1.5f, 0.25f, "after the arm was replaced during the blend");
    app.RunFrame(0.5);
    ExpectHeights(-2, -2, "at the end of the blend to \"both\"");

    // "right" doesn't move the left arm. So the arm returns to 0, where it was created.
    animator->Play("right");
    app.RunFrame(0);
    ExpectHeights(0, 0, "after Play(\"right\")");
}

TEST_F(AnimationTest, TurnBy360DegreesPassesAllAnglesBetween) {
    // "both" turns the left arm once around in a second, and starts again.
    animator->Play("both");
    for (const float degrees : {90, 180, 270, 0, 90}) {
        app.RunFrame(0.25);
        EXPECT_NEAR(figure->Find("left")->Transform().LocalEuler().y, degrees, 0.01f);
    }
}

/// Calls Hear("a") after 0.2 seconds, and Hear("b") after 0.9 seconds. The clip takes a second.
constexpr const char* ClipWithCalls =
    R"({"length":1,"calls":[{"time":0.9,"operation":"Hear","text":"b"},
                            {"time":0.2,"operation":"Hear","text":"a"}]})";

TEST_F(AnimationTest, ClipMakesItsCallsOnceInEachRound) {
    const auto listener = figure->AddComponent<Listener>();
    Add("once", ClipWithCalls).next = "left";
    Add("round", ClipWithCalls).clip->loops = true;
    animator->Play("round");

    // Two and a half rounds
    for (int i = 0; i < 25; ++i) app.RunFrame(0.1);
    EXPECT_EQ(listener->heard, "ababa");

    // The same clip without a loop. After it, the next state plays.
    listener->heard.clear();
    animator->Play("once");
    for (int i = 0; i < 25; ++i) app.RunFrame(0.1);
    EXPECT_EQ(listener->heard, "ab");
    EXPECT_TRUE(animator->Current().Is("left"));
}

TEST_F(AnimationTest, NoCallFollowsOneThatDestroysTheFigure) {
    const auto listener = figure->AddComponent<Listener>();
    Add("once", ClipWithCalls).next = "left";
    const Ref<SceneObject> gone = figure;
    std::string heard;
    listener->onHear = [&, listener] {
        heard += listener->heard;
        figure->Destroy();
    };
    animator->Play("once");

    // Both calls are due in this frame.
    app.RunFrame(2);
    EXPECT_EQ(heard, "a");
    EXPECT_FALSE(gone);
}

TEST_F(CatalogTest, ClipChangesOpacityColourSizeAndPositionOfAPanel) {
    // A panel with an image. The animator's only clip fades in the panel and changes the image within a
    // second.
    Ship({{"Panel.prefab",
           "template",
           "panel.json",
           R"({"name":"Panel","components":[
               {"type":"engine.RectangleTransform"},{"type":"engine.ui.CanvasGroup"},
               {"type":"engine.Animator","fields":{"states":[{"name":"open","clip":{"asset":"Open.anim"}}]}}],
             "children":[{"name":"Image","components":[
               {"type":"engine.RectangleTransform"},{"type":"engine.ui.Image"}]}]})",
           {"Open.anim"}},
          {"Open.anim", "animation", "open.json", R"({"tracks":[
               {"value":"opacity","times":[0,1],"numbers":[0,1]},
               {"node":"Image","value":"colour","times":[0,1],"numbers":[1,0,0,1, 0,0,1,0]},
               {"node":"Image","value":"size","times":[0,1],"numbers":[0,0, 40,20]},
               {"node":"Image","value":"position","times":[0,1],"numbers":[0,0,0, 8,4,0]}]})"}});

    Start();
    animation::Start(*app);
    ui::RegisterUiTypes();
    const auto load = Catalog::OfClient().Instantiate("Panel.prefab");
    load->Wait();
    app->RunFrame(0.25);

    // A quarter of the way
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
                 {"no numbers", R"("times":[0],"numbers":[])"}};
    for (const auto& [fault, track] : cases) {
        EXPECT_THROW(AnimationClip::Load(Format(R"({{"tracks":[{{{0}}}]}})", track)), InvalidArgumentError)
            << fault;
    }
    EXPECT_THROW(AnimationClip::Load(R"({"tracks":1})"), JsonError);

    // An angle that is much too large
    EXPECT_THROW(
        AnimationClip::Load(R"({"tracks":[{"value":"euler","times":[0,1],"numbers":[0,0,0, 1e9,0,0]}]})"),
        InvalidArgumentError);
}

TEST_F(AnimationTest, BlendsAllocateNoMemoryOnceTheirClipsHavePlayed) {
    animator->Play("left");
    const auto blendThroughAllStates = [&] {
        for (const char* state : {"both", "left", "right"}) {
            animator->CrossFade(state, 0.2f);
            for (int i = 0; i < 20; ++i) app.RunFrame(0.02);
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
