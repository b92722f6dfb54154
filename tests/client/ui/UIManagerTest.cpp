#include "client/player/rig/Player.h"
#include "engine/render/Camera.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/widgets/Selectable.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Fixture with the templates of two views, in a catalog beside the shipped one.
class PathTest : public UiTest {
protected:
    PathTest() {
        engine::JsonData catalog = engine::JsonData::Parse(R"({"format":1,"entries":[]})");
        for (const std::string name : {"A", "B"}) {
            const std::string view = engine::ReplaceAll(
                R"({"name":"?","components":[{"type":"engine.RectangleTransform"},
                    {"type":"Telvo.Zuzi.QEL.UI.Protocol.BaseUI","fields":{"uiMode":"Window"}}]})",
                "?", name);
            engine::files::Write(root + "/" + name + ".json", view);
            engine::JsonData& entry = catalog["entries"].Add(engine::JsonData::Object());
            entry["key"] = "mobile/" + name + ".prefab";
            entry["kind"] = "template";
            entry["url"] = name + ".json";
        }
        engine::files::Write(root + "/catalog.json", catalog.Write());
        engine::Catalog::OfSpace().LoadCatalog(root + "/catalog.json")->Wait();
    }
    void Request(const std::string& path) {
        Root().OpenWindow(path, [this](engine::Maybe<BaseUI> view) {
            opened.push_back(view ? view->Owner().Name() : "none");
        });
    }
    void WaitFor(size_t windows) {
        ASSERT_TRUE(app->RunUntil([&] { return Root().GetUIWindowCount() == windows; }));
    }

    Lines opened;
};

TEST_F(PathTest, AViewIsLoadedOnceAndOpensAgainAfterOthersDestroyedIt) {
    Request("A.prefab");
    Request("A.prefab");
    EXPECT_FALSE(Root().GetWindow("A.prefab"));
    EXPECT_TRUE(Root().IsLoading());
    WaitFor(1);
    EXPECT_FALSE(Root().IsLoading());
    EXPECT_THAT(opened, ElementsAre("A")) << "the second request came while it was loading";
    const Ref<BaseUI> first = Root().GetWindow("A.prefab");
    Root().Close(*first);
    Request("A.prefab");
    EXPECT_EQ(Root().GetWindow("A.prefab"), first.Get());
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));

    first->Owner().Destroy();
    Root().CloseAllUI();
    Request("A.prefab");
    WaitFor(1);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
}

TEST_F(PathTest, AMissingTemplateAndAForgottenRequestLeaveTheNextWindowAlone) {
    Request("Nowhere.prefab");
    Request("A.prefab");
    Root().CloseWindowAndDestroy("A.prefab");
    Request("B.prefab");
    WaitFor(1);
    app->RunUntil([&] { return opened.size() == 3; });
    EXPECT_THAT(opened, testing::UnorderedElementsAre("none", "none", "B")) << "nobody waits for ever";
    EXPECT_THAT(log, ElementsAre(HasSubstr("Can't load the template mobile/Nowhere.prefab")));

    Request("A.prefab");
    Request("Nowhere.prefab");
    Root().CloseAllUI();
    WaitFor(1);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
}

TEST_F(PathTest, ManyAreClosedByNameOrHiddenByPath) {
    Request("A.prefab");
    WaitFor(1);
    Request("B.prefab");
    WaitFor(2);
    Root().HideOrShowAllUI(true, {"A.prefab"});
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
    EXPECT_FALSE(Layer("Panels").Active());
    Root().HideOrShowAllUI(false);
    EXPECT_TRUE(Layer("Panels").Active());

    Root().CloseAllWindowDestroy({"A"});
    EXPECT_FALSE(Root().GetWindow("A.prefab"));
    EXPECT_TRUE(Root().GetWindow("B.prefab"));
    Root().HideOrShowOtherLayerExceptThisUI(true, "B.prefab");
    EXPECT_FALSE(Layer("Background").Active());
    Root().CloseAllWindowDestroy({});
    EXPECT_EQ(Layer("Windows").ChildCount(), 0u);
}

TEST_F(UiTest, EventsTellOfViewsAndTheRootSurvivesScenes) {
    Lines heard;
    Root().OnOpenUI += [&](BaseUI& view) { heard.push_back("open " + view.Owner().Name()); };
    Root().OnCloseUI += [&](BaseUI& view) { heard.push_back("close " + view.Owner().Name()); };
    BaseUI &tip = CreateView("Tip", UIMode::Tips), &panel = CreateView("Panel", UIMode::Panel);
    Root().Open(tip);
    Root().Open(&panel.Owner());
    Root().Close(tip);
    Root().Open(SceneObject::Create("No view"));
    EXPECT_THAT(heard, ElementsAre("open Panel", "close Tip"));
    Root().Close(static_cast<SceneObject*>(nullptr));
    EXPECT_THAT(log, ElementsAre(HasSubstr("@UICanvas Close , go is null!")));

    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    app->RunFrame();
    EXPECT_THAT(Shown("Panels"), ElementsAre("Panel"));
}

// --- In a headset

class HeadsetTest : public UiTest {
protected:
    HeadsetTest() : UiTest("headset") {}

    /// Sets the head's position, and how far it's turned down and to the right, in degrees.
    void Look(Vector3 eyes, float down, float right) {
        engine::Input::Get().SetPose(engine::TrackedNode::Head,
                                     engine::TrackedPose{eyes, engine::Quaternion::Euler({down, right, 0})});
        app->RunFrame();
        app->RunFrame();
    }
    static std::string Place() {
        const auto round = [](float value) { return std::round(value * 100) / 100 + 0.0f; };
        const Vector3 at = Root().Transform().Position(), to = Root().Transform().Forward();
        return engine::Format("{0} {1} {2} to {3} {4} {5}", round(at.x), round(at.y), round(at.z),
                              round(to.x), round(to.y), round(to.z));
    }
    static BaseUI& Open(VRUILocationType type, const std::string& name = "Window") {
        BaseUI& view = CreateView(name);
        view.VRUiLocationType = type;
        Root().Open(view);
        return view;
    }
};

TEST_F(HeadsetTest, TheFirstWindowOpensWhereTheHeadFacesAndTheNextOneThere) {
    Look({1, 1.6f, 2}, 30, 90);
    Open(VRUILocationType::Location6Dof);
    EXPECT_EQ(Place(), "4 1.6 2 to 1 0 0");
    Look({1, 1.6f, 2}, 0, 0);
    Open(VRUILocationType::Location6Dof, "Next");
    Run(3);
    EXPECT_EQ(Place(), "4 1.6 2 to 1 0 0");
}

TEST_F(HeadsetTest, WindowsFollowTheHeadAsTheyAsk) {
    Look({0, 1.6f, 0}, 0, 0);
    Open(VRUILocationType::Location2Dof);
    Look({0, 1.6f, 0}, 0, 20);
    Run(1.1);
    EXPECT_EQ(Place(), "0 1.6 3 to 0 0 1") << "a small turn";
    Look({0, 1.6f, 0}, 0, 90);
    Run(1.1);
    EXPECT_EQ(Place(), "3 1.6 0 to 1 0 0");
    Root().StopMoveUI();
    Look({0, 1.6f, 0}, 0, 180);
    Run(1.1);
    EXPECT_EQ(Place(), "3 1.6 0 to 1 0 0");

    Root().StartMoveUI();
    Open(VRUILocationType::Location3Dof, "Next");
    Look({0, 1.6f, 0}, -30, 180);
    Run(1.1);
    EXPECT_EQ(Place(), "0 3.1 -2.6 to 0 0.5 -0.87");
}

TEST_F(HeadsetTest, ToastsOpenBeforeTheEyesOfWhoeverHasSteppedUpToAWindow) {
    Look({0, 1.6f, 0}, 0, 0);
    Open(VRUILocationType::Location2Dof);
    const Vector3 eyes{0, 1.6f, 1};
    Look(eyes, 0, 20);
    Root().Open(CreateView("Toast", UIMode::Tips));
    EXPECT_EQ(Place(), "0 1.6 3 to 0 0 1");
    const Vector3 way = Layer("Tips").Transform().Position() - eyes,
                  wanted = engine::Quaternion::Euler({0, 20, 0}) * Vector3::Forward() * 1.8f;
    EXPECT_LT(engine::Distance(way, wanted), 0.01f);
}

TEST_F(HeadsetTest, TheMousePressesThemThere) {
    Look({0, 1.6f, 0}, 0, 90);
    SceneObject* box = SceneObject::Create("Button", &Open(VRUILocationType::Location6Dof).Owner(), true);
    box->AddComponent<engine::ui::Image>();
    int pressed = 0;
    box->AddComponent<engine::ui::Button>()->onClick += [&] { ++pressed; };
    app->RunFrame();

    engine::Input& input = engine::Input::Get();
    input.MoveMouse(engine::ui::WorldToScreen(engine::Camera::Main(), box->Transform().Position()));
    app->RunFrame();
    input.PressButton();
    app->RunFrame();
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(pressed, 1);
}

TEST_F(HeadsetTest, TheSelectButtonClicksOnWhateverItPointsAt) {
    BaseUI& view = Open(VRUILocationType::Location6Dof);
    int clicks = 0;
    view.onOutsideClick += [&] { ++clicks; };
    engine::Input& input = engine::Input::Get();
    input.SetControllers({"Orb Right"});
    for (const bool inside : {false, true}) {
        view.isPointerInside = inside;
        for (const bool down : {true, false}) {
            input.SetNamedButton("SelectRight", down);
            app->RunFrame();
        }
    }
    EXPECT_EQ(clicks, 1);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
