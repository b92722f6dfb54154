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

/// A figure with two arms. The clips "left" and "right" raise one arm each within a second. The clip "both"
/// lowers both arms and turns the left one.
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
    void Expect(float left, float right, const char* when) const {
        EXPECT_NEAR(Height("left"), left, 1e-4f) << when;
        EXPECT_NEAR(Height("right"), right, 1e-4f) << when;
    }

    Application app;
    SceneObject* figure;
    Animator* animator;
};

TEST_F(AnimationTest, BlendsFromWhatIsShownWhateverTheClipsMove) {
    figure->Find("right")->Transform().SetLocalPosition({1, 0, 0});
    animator->CrossFade("left", 5);
    app.RunFrame(0.5);
    Expect(5, 0, "nothing was shown before, so there is nothing to blend from");
    animator->CrossFade("right", 1);
    app.RunFrame(0.5);
    Expect(5, 2.5f, "half of the left arm's full height, half of the right arm's half");
    animator->CrossFade("both", 1);
    app.RunFrame(0);
    Expect(5, 2.5f, "another blend begins where the first one was");
    animator->CrossFade("left", 0.5f);
    animator->CrossFade("both", 0.5f);
    app.RunFrame(0.25);
    Expect(1.5f, 0.25f, "half way down");
    app.RunFrame(0.25);
    Expect(-2, -2, "at the end");
    animator->Play("left", 0.5f);
    app.RunFrame(0);
    Expect(5, 0, "what a clip leaves out goes back to where it stood");
    EXPECT_NEAR(figure->Find("right")->Transform().LocalPosition().x, 1, 1e-4f);
    figure->Find("right")->Transform().SetLocalPosition({0, 7, 0});
    app.RunFrame(0.1);
    Expect(6, 7, "and is free for others");
    animator->CrossFade("both", 1);
    app.RunFrame(0);
    Expect(6, 7, "also in the next blend");
}

TEST_F(AnimationTest, FollowsObjectsThatAreReplacedOrComeLater) {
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

TEST_F(AnimationTest, AReplacedPartTakesOverTheFadeOfTheOneBefore) {
    const auto replace = [&] {
        figure->Find("left")->Destroy();
        SceneObject::Create("left", figure);
    };
    animator->Play("left", 0.5f);
    app.RunFrame(0);
    animator->CrossFade("right", 1);
    app.RunFrame(0.5);
    Expect(5, 2.5f, "half way, while both clips go on");
    replace();
    animator->CrossFade("both", 1);
    app.RunFrame(0);
    Expect(5, 2.5f, "replaced as the next fade begins");
    app.RunFrame(0.5);
    Expect(1.5f, 0.25f, "half way down");
    replace();
    app.RunFrame(0);
    Expect(1.5f, 0.25f, "replaced during a fade");
    app.RunFrame(0.5);
    Expect(-2, -2, "at the end");
    animator->Play("right");
    app.RunFrame(0);
    Expect(0, 0, "the new part returns to where it stood itself");
}

TEST_F(AnimationTest, AWholeTurnGoesAllTheWayRound) {
    animator->Play("both");
    for (const float degrees : {90, 180, 270, 0, 90}) {
        app.RunFrame(0.25);
        EXPECT_NEAR(figure->Find("left")->Transform().LocalEuler().y, degrees, 0.01f);
    }
}

TEST_F(AnimationTest, CallsComeOnceARoundAndMayEndEverything) {
    const auto listener = figure->AddComponent<Listener>();
    const char* calls = R"({"length":1,"calls":[{"time":0.9,"operation":"Hear","text":"b"},
                                                {"time":0.2,"operation":"Hear","text":"a"}]})";
    Add("once", calls).next = "left";
    Add("round", calls).clip->loops = true;
    animator->Play("round");
    for (int i = 0; i < 25; ++i) app.RunFrame(0.1);
    EXPECT_EQ(listener->heard, "ababa");
    listener->heard.clear();
    animator->Play("once");
    for (int i = 0; i < 25; ++i) app.RunFrame(0.1);
    EXPECT_EQ(listener->heard, "ab");
    EXPECT_TRUE(animator->Current().Is("left"));

    listener->heard.clear();
    const Ref<SceneObject> gone = figure;
    std::string heard;
    listener->onHear = [&, listener] {
        heard += listener->heard;
        figure->Destroy();
    };
    animator->Play("once");
    app.RunFrame(2);
    EXPECT_EQ(heard, "a");
    EXPECT_FALSE(gone);
}

/// Loads a panel from shipped data, together with its animator and the animation clip "open".
TEST_F(CatalogTest, AClipTurnsWhatCanBeSeenOfAPanel) {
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
    SceneObject& panel = *load->Result();
    EXPECT_EQ(panel.GetComponent<ui::CanvasGroup>()->Alpha(), 0.25f);
    const ui::Image& image = *panel.Find("Image")->GetComponent<ui::Image>();
    EXPECT_EQ(image.Colour(), (Colour{0.75f, 0, 0.25f, 0.75f}));
    EXPECT_EQ(image.Rectangle().Size(), (Vector2{10, 5}));
    EXPECT_EQ(image.Rectangle().AnchoredPosition(), (Vector2{2, 1}));
}

TEST_F(AnimationTest, AClipThatCantBePlayedIsRefused) {
    for (const char* track : {R"("times":[],"numbers":[])", R"("times":[1,0],"numbers":[1,2])",
                              R"("times":[0,1],"numbers":[1,2,3])", R"("times":[0],"numbers":[1,2,3,4,5])",
                              R"("times":[0],"numbers":[])"}) {
        EXPECT_THROW(AnimationClip::Load(Format(R"({{"tracks":[{{{0}}}]}})", track)), InvalidArgumentError)
            << track;
    }
    EXPECT_THROW(AnimationClip::Load(R"({"tracks":1})"), JsonError);
    EXPECT_THROW(
        AnimationClip::Load(R"({"tracks":[{"value":"euler","times":[0,1],"numbers":[0,0,0, 1e9,0,0]}]})"),
        InvalidArgumentError);
}

TEST_F(AnimationTest, MovingFiguresAsksForNoMemory) {
    animator->Play("left");
    const auto dance = [&] {
        for (const char* state : {"both", "left", "right"}) {
            animator->CrossFade(state, 0.2f);
            for (int i = 0; i < 20; ++i) app.RunFrame(0.02);
        }
    };
    dance();
    dance();
    const size_t before = Allocations();
    dance();
    EXPECT_EQ(Allocations(), before);
}

}  // namespace
