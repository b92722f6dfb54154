#include "client/entrance/scenes/Welcome.h"
#include "client/entrance/windows/Assembly.h"
#include "client/entrance/windows/CommonRemindWindow.h"
#include "client/entrance/windows/PrivacyProtection.h"
#include "client/entrance/windows/ProtocolWebView.h"
#include "client/entrance/windows/UINoticePanel.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/entrance/windows/VersionWindow.h"
#include "client/player/rig/Player.h"
#include "engine/assets/Resources.h"
#include "engine/device/Device.h"
#include "engine/input/RobotEyes.h"
#include "engine/render/Camera.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/ScreenSpace.h"
#include "outside/server/LocalServer.h"
#include "tests/client/ui/UiTest.h"
#include "tests/engine/media/web/FakeBrowser.h"

namespace Telvo::Vask::Internal::UI {
namespace {

using engine::Ref;
using engine::SceneObject;
using engine::Vector2;
using engine::Vector3;
using Zuzi::QEL::Config::Define::VersionData;
using Lines = std::vector<std::string>;

/// Fixture for the entry windows, which open before the user enters the first space. Has their root from the
/// boot scene, and the UI root.
class EntryWindows : public Zuzi::QEL::UI::UiTest {
protected:
    explicit EntryWindows(const std::string& profile = "phone") : UiTest(profile) {
        engine::web::Start(*app);
        RegisterEntryWindows();
        OpenEntryRoot();
        app->RunFrame();
    }
    ~EntryWindows() override { engine::Device::Get() = {}; }

    static VaskUI& Stack() { return *VaskUI::Instance(); }
    static SceneObject* CreateWindow(const std::string& name) {
        return SceneObject::Create(name, nullptr, true);
    }
    // The next two functions open a window outside the stack.

    static void OpenInPlaceOfTopWindow(SceneObject& window) {
        Stack().Open(&window.Transform(), /*isHideShowingUI=*/true);
    }
    static void OpenInFrontOfTopWindow(SceneObject& window) {
        Stack().Open(&window.Transform(), /*isHideShowingUI=*/false);
    }
    /// Returns the names of the visible windows, from the back to the front.
    static Lines VisibleWindows() {
        Lines names;
        const SceneObject& root = Stack().MobileTrans->Owner();
        for (size_t i = 0; i < root.ChildCount(); ++i) {
            if (root.Child(i).ActiveInHierarchy()) names.push_back(root.Child(i).Name());
        }
        return names;
    }
    static std::string TextOf(const engine::ui::Button& button) {
        return button.Owner().GetComponentBelow<engine::ui::Label>()->Text();
    }
    template <typename T>
    T& Open(const std::string& name) {
        const auto prefab = engine::Resources::Load<engine::Template>("mobile/UI/" + name);
        SceneObject* window = engine::Instantiate(prefab->Root());
        Stack().Open(window);
        return *window->GetComponent<T>();
    }

    FakeBrowser browser;
};

TEST_F(EntryWindows, OnlyTheTopWindowOfTheStackIsVisible) {
    SceneObject *a = CreateWindow("A"), *b = CreateWindow("B"), *c = CreateWindow("C");
    // Opening a window again brings it to the top. Closing it shows the one below.
    for (SceneObject* window : {a, b, a}) Stack().Open(window);
    EXPECT_EQ(VisibleWindows(), Lines{"A"});
    EXPECT_EQ(Stack().WindowCount(), 2u);
    Stack().Close(a);
    EXPECT_EQ(VisibleWindows(), Lines{"B"});
    Stack().Close(b);
    EXPECT_EQ(VisibleWindows(), Lines());

    // Closing a window below the top changes nothing.
    for (SceneObject* window : {a, b, c, a}) Stack().Open(window);
    Stack().Close(b);
    EXPECT_EQ(VisibleWindows(), Lines{"A"});

    // A destroyed window doesn't come back.
    Stack().Open(c);
    c->Destroy();
    Stack().Close(a);
    EXPECT_EQ(VisibleWindows(), Lines());

    // A window can open again after all were closed.
    Stack().Open(a);
    Stack().CloseAll();
    EXPECT_EQ(VisibleWindows(), Lines());
    Stack().Open(a);
    EXPECT_EQ(VisibleWindows(), Lines{"A"});
}

TEST_F(EntryWindows, WindowOutsideTheStackHidesTheTopOneOrStaysInFront) {
    SceneObject *top = CreateWindow("Top"), *later = CreateWindow("Later");
    SceneObject* outside = CreateWindow("Outside");
    Stack().Open(top);
    OpenInPlaceOfTopWindow(*outside);
    EXPECT_EQ(VisibleWindows(), Lines{"Outside"});
    // Opening the top window again shows it in front.
    Stack().Open(top);
    EXPECT_EQ(VisibleWindows(), (Lines{"Outside", "Top"}));
    Stack().HideWindowOnly(&outside->Transform());
    EXPECT_EQ(VisibleWindows(), Lines{"Top"});

    OpenInFrontOfTopWindow(*outside);
    EXPECT_EQ(VisibleWindows(), (Lines{"Top", "Outside"}));
    Stack().Open(later);
    EXPECT_EQ(VisibleWindows(), (Lines{"Later", "Outside"}));
}

TEST_F(EntryWindows, BusMessagesOpenAndCloseWindows) {
    const Ref<SceneObject> a = CreateWindow("A"), b = CreateWindow("B");
    const Ref<engine::Transform> transformOfB(&b->Transform());
    // The payload is the window's object or its transform. A name opens nothing.
    app->bus.Post("OpenVaskUI", a);
    EXPECT_EQ(VisibleWindows(), Lines{"A"});
    app->bus.Post("OpenVaskUI", transformOfB);
    EXPECT_EQ(VisibleWindows(), Lines{"B"});
    app->bus.Post("OpenVaskUI", "A");
    EXPECT_EQ(VisibleWindows(), Lines{"B"});

    // Only the object closes a window.
    app->bus.Post("CloseVaskUI", transformOfB);
    EXPECT_EQ(VisibleWindows(), Lines{"B"});
    app->bus.Post("CloseVaskUI", b);
    EXPECT_EQ(VisibleWindows(), Lines{"A"});
}

TEST_F(EntryWindows, WindowStaysInFrontAfterASceneChange) {
    SceneObject* window = CreateWindow("A");
    Stack().Open(window);
    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    EXPECT_EQ(VisibleWindows(), Lines{"A"});
    const auto& canvases = engine::ui::Canvas::Roots();  // the last one is in front
    EXPECT_EQ(canvases.back(), engine::ui::Canvas::FindAbove(window));
}

/// Checks that the window has buttons, and that all of them are on the screen.
void ExpectButtonsOnScreen(const SceneObject& window, Vector2 screen) {
    SCOPED_TRACE(window.Name() + engine::Format(" on {0} x {1}", screen.x, screen.y));
    const auto buttons = window.GetComponentsBelow<engine::ui::Button>();
    EXPECT_FALSE(buttons.empty());
    for (const auto* button : buttons) {
        SCOPED_TRACE(button->Owner().Name());
        Vector3 corners[4];  // the first one is at the lower left, the third one at the upper right
        engine::RectangleTransform::Of(button->Owner())->WorldCorners(corners);
        EXPECT_GT(corners[0].x, 0);
        EXPECT_GT(corners[0].y, 0);
        EXPECT_LT(corners[2].x, screen.x);
        EXPECT_LT(corners[2].y, screen.y);
    }
}

TEST_F(EntryWindows, ButtonsOfAllWindowsAreOnTheScreenDespiteLongTexts) {
    const std::string longText(3000, 'x');
    for (const Vector2 screen : {Vector2{1280, 720}, Vector2{1920, 1080}, Vector2{800, 600}}) {
        engine::Settings::Get().width = static_cast<int>(screen.x);
        engine::Settings::Get().height = static_cast<int>(screen.y);
        Open<CommonRemindWindow>("ServiceRetaining")
            .Init("Title", longText, Zuzi::QEL::UI::RemindWindowType::TwoChoosen);
        Open<PrivacyProtection>("PrivacyProtection");
        Open<UINoticePanel>("UINoticePanel").Init("Title", longText);
        VersionData version;
        version.UpdateInfo = longText;
        Open<VersionWindow>("UpdateWindow").InitWindow(version);
        Open<ProtocolWebView>("ProtocolWebView");

        // Check the window in front, then close it to show the one below.
        while (Stack().WindowCount() > 0) {
            for (int i = 0; i < 3; ++i) app->RunFrame();
            const SceneObject& root = Stack().MobileTrans->Owner();
            SceneObject& window = root.Child(root.ChildCount() - 1);
            ExpectButtonsOnScreen(window, screen);
            Stack().Close(&window);
            window.Destroy();
        }
    }
    EXPECT_EQ(log, Lines());  // no warnings
}

/// Fixture for the pages of the consent window. If the device has no browser, the client itself shows them.
class PagesOfConsent : public EntryWindows {
protected:
    /// Returns the window with the page.
    static engine::Maybe<ProtocolWebView> PageWindow() {
        return Stack().MobileTrans->Owner().GetComponentBelow<ProtocolWebView>();
    }
    /// Runs frames until `done` returns true, with pauses for the server. Returns false after two seconds.
    bool Until(const std::function<bool()>& done) {
        for (int i = 0; i < 1000; ++i) {
            if (done()) return true;
            app->RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return false;
    }
    /// Waits until the web view has got a command, and returns its commands.
    Lines AwaitBrowserCalls() {
        Lines calls;
        Until([&] {
            calls = browser.TakeCalls();
            return !calls.empty();
        });
        return calls;
    }

    PrivacyProtection& consent = Open<PrivacyProtection>("PrivacyProtection");
    outside::LocalServer server;
};

TEST_F(PagesOfConsent, PageOpensInTheDevicesBrowserOrOnceInTheClient) {
    // The terms of use and the privacy policy.
    Lines pages;
    engine::Device::Get().openUrl = [&](const std::string& url) { pages.push_back(url); };
    consent.protocolBtn->Press();
    consent.protectedBtn->Press();
    EXPECT_EQ(pages, (Lines{"https://ostrel.example/xr/#/ostrel/s/agreement",
                            "https://ostrel.example/xr/#/ostrel/s/privacy"}));

    // Without a browser, the client shows the page itself or, if no server answers, the reason.
    server.Route("GET", "/page", [](const outside::Request&, outside::Reply reply) {
        reply.Send("<h1>Terms</h1>", "text/html; charset=utf-8");
    });
    server.Start();
    const std::string withoutServer = "http://127.0.0.1:1/";
    for (const std::string& page : {server.Url("/page"), withoutServer}) {
        consent.currentOpenUrl = page;
        EXPECT_TRUE(PrivacyProtection::ShowPageInWebView());
        EXPECT_TRUE(PrivacyProtection::ShowPageInWebView());  // the page is open already
        EXPECT_EQ(AwaitBrowserCalls(), Lines{"load " + page});
        PageWindow()->refreshBtn->Press();
        EXPECT_EQ(AwaitBrowserCalls(), Lines{"reload"});

        PageWindow()->closeBtn->Press();
        EXPECT_EQ(VisibleWindows(), Lines{"PrivacyProtection"});
        app->RunFrame();
        EXPECT_EQ(browser.TakeCalls(), (Lines{"stop", "closed"}));
    }
}

TEST_F(PagesOfConsent, SecondLabelOfAPlainTextBeginsWithChapterFivePointOne) {
    std::string text = "First part. 5.1. Second part. 5.1.";
    server.Route("GET", "/terms", [&](const outside::Request&, outside::Reply reply) { reply.Send(text); });
    server.Start();
    consent.currentOpenUrl = server.Url("/terms");
    consent.OpenWebView();
    const Ref<ProtocolWebView> view = PageWindow();
    EXPECT_TRUE(Until([&] { return view->txtHead->Text() == "First part. "; }));
    EXPECT_EQ(view->txtEnd->Text(), "5.1. Second part. 5.1.");

    server.Run([&] { text = "Text without that chapter"; });
    view->refreshBtn->Press();
    EXPECT_TRUE(Until([&] { return view->txtHead->Text() == "Text without that chapter"; }));
    EXPECT_EQ(view->txtEnd->Text(), "");

    // Closing the text shows the consent window again.
    view->closeBtn->Press();
    EXPECT_FALSE(view);
    EXPECT_EQ(VisibleWindows(), Lines{"PrivacyProtection"});
}

TEST_F(EntryWindows, RefusingAnUpdateQuitsTheClientOnlyIfItIsRequired) {
    Lines answers;
    const auto openWindow = [&](bool isRequired) -> const VersionWindow& {
        auto& window = Open<VersionWindow>("UpdateWindow");
        VersionData version;
        version.ForcedUpdating = isRequired;
        version.UpdateTitle = "2.6";
        version.UpdateInfo = "Faster";
        window.InitWindow(version);
        EXPECT_EQ(window.versionTitle->Text(), "2.6\nFaster");
        window.onConfirmClick += [&] { answers.push_back("update"); };
        window.onCancelClick += [&] { answers.push_back("next time"); };
        return window;
    };

    const VersionWindow& optional = openWindow(/*isRequired=*/false);
    EXPECT_EQ(TextOf(*optional.cancleBtn), "下次再说");  // "next time"
    optional.updataBtn->Press();
    optional.cancleBtn->Press();
    EXPECT_EQ(answers, (Lines{"update", "next time"}));

    answers.clear();
    const VersionWindow& required = openWindow(/*isRequired=*/true);
    EXPECT_EQ(TextOf(*required.cancleBtn), "退出欧斯楚");  // "quit"
    required.updataBtn->Press();
    EXPECT_TRUE(app->IsRunning());
    required.cancleBtn->Press();
    EXPECT_TRUE(app->RunUntil([this] { return !app->IsRunning(); }));
    EXPECT_EQ(answers, Lines{"update"});
}

class EntryWindowsInAHeadset : public EntryWindows {
protected:
    EntryWindowsInAHeadset() : EntryWindows("headset") {}

    /// Returns the position of the windows' root, in metres.
    static Vector3 RootPosition() { return Stack().VRTrans->Position(); }

    engine::Transform& head = *APPFramework::InputSDK::Player::Instance()->hmdTransform();
    /// The root of all other views.
    engine::Transform& otherViews = Zuzi::QEL::UI::UIManager::Instance()->Transform();
};

TEST_F(EntryWindowsInAHeadset, WindowOpensInFrontOfTheHeadAndOfOtherViews) {
    SceneObject* window = CreateWindow("A");
    head.SetPosition({1, 1.6f, 2});
    // The windows' root is three metres away, at the height of the head, even if the user looks down.
    const std::pair<Vector3, Vector3> looks[] = {{{30, 90, 10}, {4, 1.6f, 2}}, {{0, 0, 0}, {1, 1.6f, 5}}};
    for (const auto& [euler, place] : looks) {
        head.SetEuler(euler);
        Stack().Open(window);
        EXPECT_LT(engine::Distance(RootPosition(), place), 1e-3f);
        EXPECT_TRUE(window->IsWithin(Stack().VRTrans->Owner()));
        EXPECT_EQ(engine::ui::Canvas::FindAbove(window)->Mode(), engine::ui::CanvasMode::World);
        // The window itself is half a metre nearer, so that other views don't hide it.
        EXPECT_LT(engine::Distance(window->Transform().Position(), head.Position()), 2.6f);
    }

    // If other views are only two metres away, the window is still nearer.
    head.SetEuler({0, 90, 0});
    otherViews.SetPosition({3, 1.6f, 2});
    otherViews.SetEuler({0, 90, 0});
    Stack().Open(window);
    EXPECT_LT(engine::Distance(window->Transform().Position(), head.Position()), 2);

    // The window is in the middle of the view, even if the user looks past the other views.
    head.SetEuler({0, 60, 0});
    Stack().Open(window);
    EXPECT_LT(engine::Angle(window->Transform().Position() - head.Position(), head.Forward()), 1);
}

TEST_F(EntryWindowsInAHeadset, WindowFollowsTheUserAndTheOtherViews) {
    head.SetPosition({1, 1.6f, 2});
    head.SetEuler({0, 0, 0});
    Stack().Open(CreateWindow("A"));

    // The user turns round.
    head.SetEuler({0, 90, 0});
    app->RunFrame();
    EXPECT_LT(engine::Distance(RootPosition(), {4, 1.6f, 2}), 1e-3f);

    // A step back isn't enough to move the window, but it also follows the other views.
    head.SetPosition({0, 1.6f, 2});
    app->RunFrame();
    EXPECT_LT(engine::Distance(RootPosition(), {4, 1.6f, 2}), 1e-3f);
    otherViews.SetPosition({3, 1.6f, 2});
    otherViews.SetEuler({0, 90, 0});
    app->RunFrame();
    EXPECT_LT(engine::Distance(RootPosition(), {3, 1.6f, 2}), 1e-3f);

    // When the user steps up to the window, it moves back.
    otherViews.SetPosition({0, 1.6f, 90});  // far away
    app->RunFrame();
    head.SetPosition({1.8f, 1.6f, 2});
    app->RunFrame();
    EXPECT_NEAR(engine::Distance(RootPosition(), head.Position()), 3, 0.01f);
}

TEST_F(EntryWindowsInAHeadset, WindowAndWelcomePictureAreBothVisible) {
    engine::render::Start(*app);
    engine::ComponentType::Register<WelcomeScene::Welcome>();
    const std::string file = engine::Settings::Get().content + "/scenes/Welcome@headset.json";
    engine::Scenes::Get().Open("Welcome", engine::JsonData::Parse(engine::files::Read(file)),
                               engine::SceneMode::Additive);
    const engine::Ref<SceneObject> board = engine::Scenes::Get().Find("Board");
    engine::RectangleTransform::Of(*board)->SetSize({2880, 2080});  // covers the whole wall
    const auto& consent = Open<PrivacyProtection>("PrivacyProtection");
    Run(0.5);
    EXPECT_TRUE(engine::ui::eyes::IsVisible(consent.agreeBtn->Owner()));
    EXPECT_TRUE(engine::ui::eyes::IsVisible(*board));
    engine::render::Stop();
}

TEST_F(EntryWindowsInAHeadset, MouseCanPressTheButtonsOfAWindow) {
    auto& window = Open<CommonRemindWindow>("ServiceRetaining");
    window.Init("Title", "Text", Zuzi::QEL::UI::RemindWindowType::TwoChoosen);
    int pressed = 0;
    window.onConfirmClick() += [&] { ++pressed; };
    Run(0.1);
    const Vector3 position =
        engine::Camera::Main()->WorldToScreenPoint(window.confirmBtn->Transform().Position());
    engine::Input& mouse = engine::Input::Get();
    mouse.MoveMouse({position.x, position.y});
    Run(0.05);
    mouse.PressButton();
    Run(0.05);
    mouse.ReleaseButton();
    Run(0.05);
    EXPECT_EQ(pressed, 1);
}

}  // namespace
}  // namespace Telvo::Vask::Internal::UI
