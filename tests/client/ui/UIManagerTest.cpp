#include "client/player/rig/Player.h"
#include "engine/render/Camera.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/widgets/Selectable.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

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
    /// Requests the window with this path. `results` gets the window's name when it opens, or "failed" if it
    /// doesn't open.
    void RequestWindow(const std::string& path) {
        Root().OpenWindow(path, [this](engine::Maybe<BaseUI> view) {
            results.push_back(view ? view->Owner().Name() : "failed");
        });
    }
    void WaitForResults(size_t count) {
        ASSERT_TRUE(app->RunUntil([&] { return results.size() == count; }));
    }
    /// Opens window A, and then window B, which hides it.
    void OpenBothWindows() {
        RequestWindow("A.prefab");
        WaitForResults(1);
        RequestWindow("B.prefab");
        WaitForResults(2);
    }

    Lines results;
};

TEST_F(PathTest, WindowIsLoadedOnceAndKeptUntilItIsDestroyed) {
    // While the window is loading, further requests for it are ignored.
    RequestWindow("A.prefab");
    RequestWindow("A.prefab");
    EXPECT_FALSE(Root().GetWindow("A.prefab"));
    EXPECT_TRUE(Root().IsLoading());
    WaitForResults(1);
    EXPECT_FALSE(Root().IsLoading());
    EXPECT_THAT(results, ElementsAre("A"));

    // A closed window opens again without loading.
    const Ref<BaseUI> first = Root().GetWindow("A.prefab");
    Root().Close(*first);
    RequestWindow("A.prefab");
    EXPECT_EQ(Root().GetWindow("A.prefab"), first.Get());
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("A"));

    // CloseAllUI() skips a destroyed window, and the next request loads it again.
    first->Owner().Destroy();
    Root().CloseAllUI();
    RequestWindow("A.prefab");
    WaitForResults(3);
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("A"));
}

TEST_F(PathTest, FailedAndCancelledRequestsCallBackAndCanBeRepeated) {
    RequestWindow("Missing.prefab");
    RequestWindow("A.prefab");
    Root().CloseWindowAndDestroy("A.prefab");  // cancels the request
    RequestWindow("B.prefab");
    WaitForResults(3);
    EXPECT_THAT(results, testing::UnorderedElementsAre("failed", "failed", "B"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("Can't load the template mobile/Missing.prefab")));

    // CloseAllUI() closes B, but doesn't cancel the new requests.
    RequestWindow("Missing.prefab");
    RequestWindow("A.prefab");
    Root().CloseAllUI();
    WaitForResults(5);
    EXPECT_THAT(results, testing::UnorderedElementsAre("failed", "failed", "B", "failed", "A"));
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("A"));
}

TEST_F(PathTest, EverythingButOneWindowIsHidden) {
    OpenBothWindows();
    Root().HideOrShowAllUI(/*hide=*/true, {"A.prefab"});
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("A"));
    EXPECT_FALSE(Layer("Panels").Active());
    Root().HideOrShowAllUI(/*hide=*/false);
    EXPECT_TRUE(Layer("Panels").Active());

    Root().HideOrShowOtherLayerExceptThisUI(/*hide=*/true, "A.prefab");
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("A"));
    EXPECT_TRUE(Layer("Windows").Active());
    EXPECT_FALSE(Layer("Background").Active());
}

TEST_F(PathTest, WindowsAreDestroyedByNameOrAllTogether) {
    OpenBothWindows();
    Root().CloseAllWindowDestroy({"A"});
    EXPECT_FALSE(Root().GetWindow("A.prefab"));
    EXPECT_TRUE(Root().GetWindow("B.prefab"));

    RequestWindow("A.prefab");
    WaitForResults(3);
    Root().CloseAllWindowDestroy({});  // no names: all windows
    EXPECT_EQ(Layer("Windows").ChildCount(), 0u);
}

TEST_F(UiTest, OpeningAndClosingViewsRaisesEvents) {
    Lines events;
    Root().OnOpenUI += [&](BaseUI& view) { events.push_back("open " + view.Owner().Name()); };
    Root().OnCloseUI += [&](BaseUI& view) { events.push_back("close " + view.Owner().Name()); };
    BaseUI &panel = CreateView("Panel", UIMode::Panel), &toast = CreateView("Toast", UIMode::Tips);
    Root().Open(&panel.Owner());
    Root().Close(panel);
    EXPECT_THAT(events, ElementsAre("open Panel", "close Panel"));

    // An opened toast raises no event, and neither do objects without a view.
    events.clear();
    Root().Open(toast);
    Root().Close(toast);
    Root().Open(SceneObject::Create("No view"));
    Root().Close(static_cast<SceneObject*>(nullptr));
    EXPECT_THAT(events, ElementsAre("close Toast"));
    EXPECT_THAT(log, ElementsAre(HasSubstr("@UICanvas Close , go is null!")));
}

TEST_F(UiTest, OpenPanelSurvivesSceneChange) {
    Root().Open(CreateView("Panel", UIMode::Panel));

    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    app->RunFrame();
    EXPECT_THAT(VisibleViews("Panels"), ElementsAre("Panel"));
}

// --- In a headset

/// Fixture for a user with a headset. The UI opens 3 m in front of the head.
class HeadsetTest : public UiTest {
protected:
    HeadsetTest() : UiTest("headset") {}

    /// How far the head is turned down and to the right, in degrees.
    struct Turn {
        float down = 0, right = 0;
    };
    void MoveHead(Vector3 eyes, Turn turn) {
        const auto rotation = engine::Quaternion::Euler({turn.down, turn.right, 0});
        engine::Input::Get().SetPose(engine::TrackedNode::Head, engine::TrackedPose{eyes, rotation});
        app->RunFrame();
        app->RunFrame();
    }
    /// Expects the middle of the UI at `position`, and that users see it from the front if they look in this
    /// `direction`.
    static void ExpectUiAt(Vector3 position, Vector3 direction) {
        const Vector3 at = Root().Transform().Position(), towards = Root().Transform().Forward();
        EXPECT_LT(engine::Distance(at, position), 0.01f) << at.x << " " << at.y << " " << at.z;
        EXPECT_LT(engine::Distance(towards, direction), 0.01f)
            << towards.x << " " << towards.y << " " << towards.z;
    }
    /// Opens a window. `type` decides how the UI stays in front of the user while that window is open.
    static BaseUI& OpenWindow(VRUILocationType type, const std::string& name = "Window") {
        BaseUI& view = CreateView(name);
        view.VRUiLocationType = type;
        Root().Open(view);
        return view;
    }
    /// Runs until the UI has checked, as it does once a second, whether it's still in front of the user.
    void WaitForNextCheck() { Run(1.1); }

    static constexpr auto StaysInPlace = VRUILocationType::Location6Dof,
                          FollowsAtEyeHeight = VRUILocationType::Location2Dof,
                          FollowsAlsoUpAndDown = VRUILocationType::Location3Dof;
    /// The head of a standing user.
    static constexpr Vector3 Eyes{0, 1.6f, 0};
};

TEST_F(HeadsetTest, UiStaysWhereTheFirstWindowHasOpened) {
    // The UI opens 3 m in front of the head and at eye height, even if the user looks down.
    const Vector3 eyes{1, 1.6f, 2};
    MoveHead(eyes, {.down = 30, .right = 90});
    OpenWindow(StaysInPlace);
    ExpectUiAt({4, 1.6f, 2}, Vector3::Right());

    // The user turns back, and opens another window.
    MoveHead(eyes, {});
    OpenWindow(StaysInPlace, "Next");
    WaitForNextCheck();
    ExpectUiAt({4, 1.6f, 2}, Vector3::Right());
}

TEST_F(HeadsetTest, UiFollowsOnlyLargeTurnsOfTheHeadAndCanBeStopped) {
    MoveHead(Eyes, {});
    OpenWindow(FollowsAtEyeHeight);

    MoveHead(Eyes, {.right = 20});
    WaitForNextCheck();
    ExpectUiAt({0, 1.6f, 3}, Vector3::Forward());

    MoveHead(Eyes, {.right = 90});
    WaitForNextCheck();
    ExpectUiAt({3, 1.6f, 0}, Vector3::Right());

    Root().StopMoveUI();
    MoveHead(Eyes, {});
    WaitForNextCheck();
    ExpectUiAt({3, 1.6f, 0}, Vector3::Right());

    Root().StartMoveUI();
    WaitForNextCheck();
    ExpectUiAt({0, 1.6f, 3}, Vector3::Forward());
}

TEST_F(HeadsetTest, UiFollowsUpwardsOnlyIfTheLastWindowWantsIt) {
    MoveHead(Eyes, {});
    OpenWindow(FollowsAtEyeHeight);
    MoveHead(Eyes, {.down = -60});
    WaitForNextCheck();
    ExpectUiAt({0, 1.6f, 3}, Vector3::Forward());

    OpenWindow(FollowsAlsoUpAndDown, "Last");
    WaitForNextCheck();
    // 3 m away from the eyes, 60 degrees up.
    ExpectUiAt({0, 1.6f + 2.6f, 1.5f}, {0, 0.866f, 0.5f});
}

TEST_F(HeadsetTest, ToastOpensInFrontOfTheUserEvenIfTheUiStaysInPlace) {
    MoveHead(Eyes, {});
    OpenWindow(StaysInPlace);

    // The user walks 1 m towards the window, and turns to the right.
    MoveHead({0, 1.6f, 1}, {.right = 90});
    Root().Open(CreateView("Toast", UIMode::Tips));
    ExpectUiAt({0, 1.6f, 3}, Vector3::Forward());

    // Toasts are 1.8 m away from the eyes.
    const Vector3 toast = Layer("Tips").Transform().Position();
    EXPECT_LT(engine::Distance(toast, {1.8f, 1.6f, 1}), 0.01f);
}

TEST_F(HeadsetTest, MousePressesButtonOfWindow) {
    MoveHead(Eyes, {.right = 90});
    BaseUI& window = OpenWindow(StaysInPlace);
    SceneObject* button = SceneObject::Create("Button", &window.Owner(), true);
    button->AddComponent<engine::ui::Image>();
    int pressed = 0;
    button->AddComponent<engine::ui::Button>()->onClick += [&] { ++pressed; };
    app->RunFrame();

    engine::Input& input = engine::Input::Get();
    input.MoveMouse(engine::ui::WorldToScreen(engine::Camera::Main(), button->Transform().Position()));
    app->RunFrame();
    input.PressButton();
    app->RunFrame();
    input.ReleaseButton();
    app->RunFrame();
    EXPECT_EQ(pressed, 1);
}

TEST_F(HeadsetTest, SelectButtonClicksViewOnlyIfPointerIsOverIt) {
    BaseUI& view = OpenWindow(StaysInPlace);
    int clicks = 0;
    view.onOutsideClick += [&] { ++clicks; };  // despite its name, raised for clicks on the view
    engine::Input::Get().SetControllers({"Orb Right"});
    const auto pressSelectButton = [&] {
        for (const bool isDown : {true, false}) {
            engine::Input::Get().SetNamedButton("SelectRight", isDown);
            app->RunFrame();
        }
    };

    pressSelectButton();
    EXPECT_EQ(clicks, 0);

    view.isPointerInside = true;
    pressSelectButton();
    EXPECT_EQ(clicks, 1);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
