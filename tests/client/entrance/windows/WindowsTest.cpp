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

    static VaskUI& Stack() { return *VaskUI::Instance(); }
    static SceneObject* Window(const std::string& name) { return SceneObject::Create(name, nullptr, true); }
    static engine::Transform* At(const Ref<SceneObject>& window) { return &window->Transform(); }
    /// Returns the names of the visible windows, from the back to the front.
    static std::string Shown() {
        std::string names;
        const SceneObject& root = Stack().MobileTrans->Owner();
        for (size_t i = 0; i < root.ChildCount(); ++i) {
            if (root.Child(i).ActiveInHierarchy()) names += root.Child(i).Name();
        }
        return names;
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
    const Ref<SceneObject> a = Window("A"), b = Window("B"), c = Window("C");
    const auto close = [](const Ref<SceneObject>& window) { Stack().Close(window.Get()); };
    const auto open = [](const Ref<SceneObject>& window) { Stack().Open(window.Get()); };

    // A window that is opened again comes to the front, and closing it shows the one below.
    open(a);
    open(b);
    open(a);
    EXPECT_EQ(Shown(), "A");
    EXPECT_EQ(Stack().WindowCount(), 2u);
    close(a);
    EXPECT_EQ(Shown(), "B");
    close(b);
    EXPECT_EQ(Shown(), "");

    // Closing a window below the top one changes nothing.
    for (const auto& window : {a, b, c, a}) open(window);
    close(b);
    EXPECT_EQ(Shown(), "A");

    // A destroyed window doesn't come back.
    open(c);
    c->Destroy();
    close(a);
    EXPECT_EQ(Shown(), "");

    // After CloseAll(), the stack works as before.
    open(a);
    Stack().CloseAll();
    open(a);
    EXPECT_EQ(Shown(), "A");
}

TEST_F(EntryWindows, WindowOutsideTheStackCanHideTheTopOneOrStayInFront) {
    const Ref<SceneObject> a = Window("A"), b = Window("B"), c = Window("C");
    for (const auto& window : {a, c, a}) Stack().Open(window.Get());

    constexpr bool HidesTopWindow = true;
    Stack().Open(At(b), HidesTopWindow);
    EXPECT_EQ(Shown(), "B");
    Stack().Open(a.Get());  // shows the hidden window again
    EXPECT_EQ(Shown(), "BA");
    Stack().HideWindowOnly(At(b));

    // A notice doesn't hide the top window. It stays in front of windows that open later.
    Stack().Open(At(b), !HidesTopWindow);
    Stack().Open(c.Get());
    EXPECT_EQ(Shown(), "CB");
}

TEST_F(EntryWindows, BusMessagesOpenAndCloseWindows) {
    const Ref<SceneObject> a = Window("A"), b = Window("B");

    // The payload is the window's object or its transform. Other payloads change nothing.
    app->bus.Post("OpenVaskUI", a);
    app->bus.Post("OpenVaskUI", Ref<engine::Transform>(At(b)));
    EXPECT_EQ(Shown(), "B");
    app->bus.Post("OpenVaskUI", "A");

    // Only the object closes a window.
    app->bus.Post("CloseVaskUI", Ref<engine::Transform>(At(b)));
    EXPECT_EQ(Shown(), "B");
    app->bus.Post("CloseVaskUI", b);
    EXPECT_EQ(Shown(), "A");
}

TEST_F(EntryWindows, WindowStaysInFrontAfterASceneChange) {
    const Ref<SceneObject> a = Window("A");
    Stack().Open(a.Get());
    engine::Scenes::Get().Open("Next", engine::JsonData::Object(), engine::SceneMode::Single);
    EXPECT_EQ(Shown(), "A");
    const auto& canvases = engine::ui::Canvas::Roots();
    EXPECT_EQ(canvases.back(), engine::ui::Canvas::FindAbove(a.Get()));
}

TEST_F(EntryWindows, ButtonsLieWithinTheScreenOnEveryWindow) {
    const std::string page(3000, 'x');
    for (const Vector2 size : {Vector2{1280, 720}, Vector2{1920, 1080}, Vector2{800, 600}}) {
        engine::Settings::Get().width = static_cast<int>(size.x);
        engine::Settings::Get().height = static_cast<int>(size.y);
        Open<CommonRemindWindow>("ServiceRetaining")
            .Init("标题", page, Zuzi::QEL::UI::RemindWindowType::TwoChoosen);
        Open<PrivacyProtection>("PrivacyProtection");
        Open<UINoticePanel>("UINoticePanel").Init("标题", page);
        Zuzi::QEL::Config::Define::VersionData version;
        version.UpdateInfo = page;
        Open<VersionWindow>("UpdateWindow").InitWindow(version);
        Open<ProtocolWebView>("ProtocolWebView");
        // Check the window in front, then close it to show the one below.
        while (Stack().WindowCount() > 0) {
            for (int i = 0; i < 3; ++i) app->RunFrame();
            SceneObject& root = Stack().MobileTrans->Owner();
            SceneObject& window = root.Child(root.ChildCount() - 1);
            SCOPED_TRACE(window.Name() + engine::Format(" on {0} x {1}", size.x, size.y));
            int buttons = 0;
            for (const auto* button : window.GetComponentsBelow<engine::ui::Button>()) {
                ++buttons;
                Vector3 corners[4];
                engine::RectangleTransform::Of(button->Owner())->WorldCorners(corners);
                SCOPED_TRACE(button->Owner().Name());
                EXPECT_GT(corners[0].x, 0);
                EXPECT_GT(corners[0].y, 0);
                EXPECT_LT(corners[2].x, size.x);
                EXPECT_LT(corners[2].y, size.y);
            }
            EXPECT_GT(buttons, 0);
            Stack().Close(&window);
            window.Destroy();
        }
    }
    EXPECT_EQ(log, Lines());
}

TEST_F(EntryWindows, ConsentOpensItsPagesInTheBrowserOrInTheClient) {
    Lines pages;
    engine::Device::Get().openUrl = [&](const std::string& url) { pages.push_back(url); };
    auto& consent = Open<PrivacyProtection>("PrivacyProtection");

    // The device's browser shows the terms of use and the privacy policy.
    consent.protocolBtn->Press();
    consent.protectedBtn->Press();
    EXPECT_EQ(pages, (Lines{"https://ostrel.example/xr/#/ostrel/s/agreement",
                            "https://ostrel.example/xr/#/ostrel/s/privacy"}));

    // Without a browser, the client shows the page itself.
    outside::LocalServer server;
    std::string text = "第一章5.1.第二章5.1.";
    server.Route("GET", "/terms", [&](const outside::Request&, outside::Reply reply) { reply.Send(text); });
    server.Route("GET", "/page", [](const outside::Request&, outside::Reply reply) {
        reply.Send("<h1>Terms</h1>", "text/html; charset=utf-8");
    });
    server.Start();
    const auto opened = [] { return Stack().MobileTrans->Owner().GetComponentBelow<ProtocolWebView>(); };
    // ShowPageInWebView() is called when the user presses a link on a device without a browser. If the user
    // presses it twice, the page must open only once.
    for (const std::string& page : {server.Url("/page"), std::string("http://127.0.0.1:1/")}) {
        consent.currentOpenUrl = page;
        for (int i = 0; i < 2; ++i) EXPECT_TRUE(PrivacyProtection::ShowPageInWebView());
        // Waits until the client's web view has been asked for something, and returns that.
        const auto asked = [&] {
            Lines calls;
            for (int i = 0; i < 1000 && calls.empty(); ++i) {
                app->RunFrame();
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
                calls = browser.Calls();
            }
            return calls;
        };
        EXPECT_EQ(asked(), Lines{"load " + page});
        opened()->refreshBtn->Press();
        EXPECT_EQ(asked(), Lines{"reload"});
        opened()->closeBtn->Press();
        EXPECT_EQ(Shown(), "PrivacyProtection");
        app->RunFrame();
        EXPECT_EQ(browser.Calls(), (Lines{"stop", "closed"}));
    }
    engine::Device::Get() = engine::Device();

    // A plain text is shown in two labels. The second one begins with chapter 5.1.
    consent.currentOpenUrl = server.Url("/terms");
    consent.OpenWebView();
    const Ref<ProtocolWebView> view = opened();
    const auto shows = [&](const std::string& head, const std::string& end) {
        const auto now = [&] { return view->txtHead->Text() == head && view->txtEnd->Text() == end; };
        for (int i = 0; i < 1000 && !now(); ++i) {
            app->RunFrame();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return now();
    };
    EXPECT_TRUE(shows("第一章", "5.1.第二章5.1."));
    server.Run([&] { text = "只有一章"; });
    view->refreshBtn->Press();
    EXPECT_TRUE(shows("只有一章", ""));
    view->closeBtn->Press();
    EXPECT_FALSE(view);
    EXPECT_EQ(Shown(), "PrivacyProtection");
}

TEST_F(EntryWindows, RequiredUpdateCanOnlyBeRefusedByQuitting) {
    for (const bool must : {false, true}) {
        auto& window = Open<VersionWindow>("UpdateWindow");
        Zuzi::QEL::Config::Define::VersionData version;
        version.ForcedUpdating = must;
        version.UpdateTitle = "2.6";
        version.UpdateInfo = "更快";
        window.InitWindow(version);
        EXPECT_EQ(window.versionTitle->Text(), "2.6\n更快");
        EXPECT_EQ(window.cancleBtn->Owner().GetComponentBelow<engine::ui::Label>()->Text(),
                  must ? "退出欧斯楚" : "下次再说");
        std::string heard;
        window.onConfirmClick += [&] { heard += "update "; };
        window.onCancelClick += [&] { heard += "later"; };
        window.updataBtn->Press();
        if (!must) window.cancleBtn->Press();
        EXPECT_EQ(heard, must ? "update " : "update later");
    }
}

class EntryWindowsInAHeadset : public EntryWindows {
protected:
    EntryWindowsInAHeadset() : EntryWindows("headset") {}
};

TEST_F(EntryWindowsInAHeadset, WindowsStayInFrontOfTheUserAndOfOtherViews) {
    using APPFramework::InputSDK::Player;
    engine::Transform& head = *Player::Instance()->hmdTransform();
    const Ref<SceneObject> window = Window("A");

    // A window opens three metres in front of the head, at its height, wherever the user looks. It's half a
    // metre nearer than other views, which would hide it after a step forward.
    const std::pair<Vector3, Vector3> looks[] = {{{30, 90, 10}, {4, 1.6f, 2}}, {{0, 0, 0}, {1, 1.6f, 5}}};
    for (const auto& [euler, place] : looks) {
        head.SetPosition({1, 1.6f, 2});
        head.SetEuler(euler);
        Stack().Open(window.Get());
        EXPECT_LT(engine::Distance(Stack().VRTrans->Position(), place), 1e-3f);
        EXPECT_TRUE(window->IsWithin(Stack().VRTrans->Owner()));
        EXPECT_LT(engine::Distance(window->Transform().Position(), head.Position()), 2.6f);
        EXPECT_EQ(engine::ui::Canvas::FindAbove(window.Get())->Mode(), engine::ui::CanvasMode::World);
    }

    // It follows when the user turns round.
    head.SetEuler({0, 90, 0});
    app->RunFrame();
    EXPECT_LT(engine::Distance(Stack().VRTrans->Position(), {4, 1.6f, 2}), 1e-3f);

    // It also follows when the other views move, because they could hide it.
    head.SetPosition({0, 1.6f, 2});
    engine::Transform& views = Zuzi::QEL::UI::UIManager::Instance()->Transform();
    views.SetPosition({3, 1.6f, 2});
    views.SetEuler({0, 90, 0});
    app->RunFrame();
    EXPECT_LT(engine::Distance(Stack().VRTrans->Position(), {3, 1.6f, 2}), 1e-3f);

    // If the user has come nearer to the other views, the window opens in front of them: less than two metres
    // away, and still in the middle when the user looks past them.
    head.SetPosition({1, 1.6f, 2});
    Stack().Open(window.Get());
    EXPECT_LT(engine::Distance(window->Transform().Position(), head.Position()), 2);
    head.SetEuler({0, 60, 0});
    Stack().Open(window.Get());
    EXPECT_LT(engine::Angle(window->Transform().Position() - head.Position(), head.Forward()), 1);

    // When the user steps up to the window, it moves back to three metres.
    views.SetPosition({0, 1.6f, 90});
    app->RunFrame();
    head.SetPosition(head.Position() + head.Forward() * 1.8f);
    app->RunFrame();
    EXPECT_NEAR(engine::Distance(Stack().VRTrans->Position(), head.Position()), 3, 0.01f);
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
    window.Init("标题", "内容", Zuzi::QEL::UI::RemindWindowType::TwoChoosen);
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
