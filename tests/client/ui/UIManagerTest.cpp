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

/// Fixture with the templates of two windows, "A.prefab" and "B.prefab", in a catalog beside the shipped one.
/// No window is open.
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
    /// Opens the window with this path. Once that has succeeded or failed, `opened` gets its name or "none".
    void RequestWindow(const std::string& path) {
        Root().OpenWindow(path, [this](engine::Maybe<BaseUI> view) {
            opened.push_back(view ? view->Owner().Name() : "none");
        });
    }
    void WaitForOpenWindows(size_t windows) {
        ASSERT_TRUE(app->RunUntil([&] { return Root().GetUIWindowCount() == windows; }));
    }

    Lines opened;
};

TEST_F(PathTest, WindowIsLoadedOnceAndKeptUntilItIsDestroyed) {
    // The second request is ignored, because the window is still loading.
    RequestWindow("A.prefab");
    RequestWindow("A.prefab");
    EXPECT_FALSE(Root().GetWindow("A.prefab"));
    EXPECT_TRUE(Root().IsLoading());
    WaitForOpenWindows(1);
    EXPECT_FALSE(Root().IsLoading());
    EXPECT_THAT(opened, ElementsAre("A"));

    // A closed window opens again without loading.
    const Ref<BaseUI> first = Root().GetWindow("A.prefab");
    Root().Close(*first);
    RequestWindow("A.prefab");
    EXPECT_EQ(Root().GetWindow("A.prefab"), first.Get());
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));

    // A destroyed window is loaded again.
    first->Owner().Destroy();
    Root().CloseAllUI();
    RequestWindow("A.prefab");
    WaitForOpenWindows(1);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
}

TEST_F(PathTest, FailedAndCancelledRequestsCallBackAndCanBeRepeated) {
    // The first window has no template, and the second is closed while it's loading.
    RequestWindow("Nowhere.prefab");
    RequestWindow("A.prefab");
    Root().CloseWindowAndDestroy("A.prefab");
    RequestWindow("B.prefab");

    WaitForOpenWindows(1);
    app->RunUntil([&] { return opened.size() == 3; });
    EXPECT_THAT(opened, testing::UnorderedElementsAre("none", "none", "B"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("Can't load the template mobile/Nowhere.prefab")));

    // CloseAllUI() closes B, but the window that is still loading opens afterwards.
    RequestWindow("A.prefab");
    RequestWindow("Nowhere.prefab");
    Root().CloseAllUI();
    WaitForOpenWindows(1);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
}

TEST_F(PathTest, SeveralWindowsAreHiddenOrDestroyedAtOnce) {
    RequestWindow("A.prefab");
    WaitForOpenWindows(1);
    RequestWindow("B.prefab");
    WaitForOpenWindows(2);

    // Hide everything except one window, then show the other layers again.
    Root().HideOrShowAllUI(true, {"A.prefab"});
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
    EXPECT_FALSE(Layer("Panels").Active());
    Root().HideOrShowAllUI(false);
    EXPECT_TRUE(Layer("Panels").Active());

    // Destroy one window by the name of its object.
    Root().CloseAllWindowDestroy({"A"});
    EXPECT_FALSE(Root().GetWindow("A.prefab"));
    EXPECT_TRUE(Root().GetWindow("B.prefab"));

    // Hide all layers except that of the other window.
    Root().HideOrShowOtherLayerExceptThisUI(true, "B.prefab");
    EXPECT_FALSE(Layer("Background").Active());

    // Without names, all windows are destroyed.
    Root().CloseAllWindowDestroy({});
    EXPECT_EQ(Layer("Windows").ChildCount(), 0u);
}

TEST_F(UiTest, OpeningAndClosingViewsRaisesEvents) {
    Lines heard;
    Root().OnOpenUI += [&](BaseUI& view) { heard.push_back("open " + view.Owner().Name()); };
    Root().OnCloseUI += [&](BaseUI& view) { heard.push_back("close " + view.Owner().Name()); };
    BaseUI &tip = CreateView("Tip", UIMode::Tips), &panel = CreateView("Panel", UIMode::Panel);

    // A toast raises no event when it opens. An object without a view is ignored.
    Root().Open(tip);
    Root().Open(&panel.Owner());
    Root().Close(tip);
    Root().Open(SceneObject::Create("No view"));
    EXPECT_THAT(heard, ElementsAre("open Panel", "close Tip"));

    Root().Close(static_cast<SceneObject*>(nullptr));
    EXPECT_THAT(log, ElementsAre(HasSubstr("@UICanvas Close , go is null!")));
}

TEST_F(UiTest, OpenPanelSurvivesSceneChange) {
    Root().Open(CreateView("Panel", UIMode::Panel));

    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    app->RunFrame();
    EXPECT_THAT(Shown("Panels"), ElementsAre("Panel"));
}

// --- In a headset

/// Fixture for a user with a headset. The UI opens 3 m in front of the head.
class HeadsetTest : public UiTest {
protected:
    HeadsetTest() : UiTest("headset") {}

    /// Sets the head's position, and how far it's turned down and to the right, in degrees.
    void MoveHead(Vector3 eyes, float down, float right) {
        engine::Input::Get().SetPose(engine::TrackedNode::Head,
                                     engine::TrackedPose{eyes, engine::Quaternion::Euler({down, right, 0})});
        app->RunFrame();
        app->RunFrame();
    }
    /// Returns the position of the UI and the direction in which the user looks at it: "x y z to x y z".
    static std::string PlaceOfUi() {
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

TEST_F(HeadsetTest, NextWindowOpensAtThePlaceOfTheFirst) {
    MoveHead({1, 1.6f, 2}, 30, 90);
    Open(VRUILocationType::Location6Dof);
    EXPECT_EQ(PlaceOfUi(), "4 1.6 2 to 1 0 0");

    MoveHead({1, 1.6f, 2}, 0, 0);
    Open(VRUILocationType::Location6Dof, "Next");
    Run(3);
    EXPECT_EQ(PlaceOfUi(), "4 1.6 2 to 1 0 0");
}

TEST_F(HeadsetTest, UiFollowsHeadAfterLargeTurn) {
    // The UI checks once a second whether it's more than 2 m away from its place in front of the head.
    constexpr double NextCheck = 1.1;
    MoveHead({0, 1.6f, 0}, 0, 0);
    Open(VRUILocationType::Location2Dof);

    MoveHead({0, 1.6f, 0}, 0, 20);
    Run(NextCheck);
    EXPECT_EQ(PlaceOfUi(), "0 1.6 3 to 0 0 1");

    MoveHead({0, 1.6f, 0}, 0, 90);
    Run(NextCheck);
    EXPECT_EQ(PlaceOfUi(), "3 1.6 0 to 1 0 0");

    // Following can be switched off.
    Root().StopMoveUI();
    MoveHead({0, 1.6f, 0}, 0, 180);
    Run(NextCheck);
    EXPECT_EQ(PlaceOfUi(), "3 1.6 0 to 1 0 0");

    // With Location3Dof, the UI also moves up when the user looks up.
    Root().StartMoveUI();
    Open(VRUILocationType::Location3Dof, "Next");
    MoveHead({0, 1.6f, 0}, -30, 180);
    Run(NextCheck);
    EXPECT_EQ(PlaceOfUi(), "0 3.1 -2.6 to 0 0.5 -0.87");
}

TEST_F(HeadsetTest, ToastOpensInFrontOfEyesAfterUserHasMoved) {
    MoveHead({0, 1.6f, 0}, 0, 0);
    Open(VRUILocationType::Location2Dof);

    const Vector3 eyes{0, 1.6f, 1};
    MoveHead(eyes, 0, 20);
    Root().Open(CreateView("Toast", UIMode::Tips));
    EXPECT_EQ(PlaceOfUi(), "0 1.6 3 to 0 0 1");

    // Toasts are 1.2 m nearer than the rest of the UI.
    const Vector3 toToast = Layer("Tips").Transform().Position() - eyes,
                  expected = engine::Quaternion::Euler({0, 20, 0}) * Vector3::Forward() * 1.8f;
    EXPECT_LT(engine::Distance(toToast, expected), 0.01f);
}

TEST_F(HeadsetTest, MousePressesButtonOfWindow) {
    MoveHead({0, 1.6f, 0}, 0, 90);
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

TEST_F(HeadsetTest, SelectButtonClicksViewOnlyIfPointerIsOverIt) {
    BaseUI& view = Open(VRUILocationType::Location6Dof);
    int clicks = 0;
    // Despite its name, this event is for clicks on the view.
    view.onOutsideClick += [&] { ++clicks; };
    engine::Input& input = engine::Input::Get();
    input.SetControllers({"Orb Right"});

    for (const bool inside : {false, true}) {
        view.isPointerInside = inside;
        for (const bool down : {true, false}) {
            input.SetNamedButton("SelectRight", down);
            app->RunFrame();
        }
        EXPECT_EQ(clicks, inside ? 1 : 0);
    }
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
