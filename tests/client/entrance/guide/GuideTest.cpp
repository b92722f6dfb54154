#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "client/entrance/guide/Assembly.h"
#include "client/entrance/guide/BeginnerGuideMobile.h"
#include "client/entrance/guide/BeginnerGuideNollo.h"
#include "client/entrance/guide/BeginnerGuidePC.h"
#include "client/entrance/guide/BeginnerGuideVR.h"
#include "client/entrance/guide/GuideManager.h"
#include "client/entrance/guide/GuidePanel.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/player/control/FixedJoystick.h"
#include "engine/assets/Catalog.h"
#include "engine/ui/events/EventSystem.h"
#include "engine/ui/widgets/InputField.h"
#include "engine/ui/widgets/Label.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {
namespace {

using engine::SceneObject;
using engine::Vector3;
using engine::ui::Button;
using engine::ui::KeyCode;
using MetaCore::PlayerJoystickController;
using testing::ElementsAre;
using Lines = std::vector<std::string>;

/// Fixture for the shipped beginner's guides. `rig` is the player's object from the shipped boot scene, and
/// `view` its camera. `heard` gets the guides' messages, and `completed` counts how often a guide has ended.
class GuideTest : public UI::UiTest {
protected:
    explicit GuideTest(const std::string& profile = "phone") : UiTest(profile) {
        RegisterGuideTypes();
        engine::ComponentType::Register<engine::AudioSource>();
        rig = &APPFramework::InputSDK::Player::Instance()->Owner();
        view = rig->AddComponent<MetaCore::PlayerThirdCamera>();
        Hear({"BeginnerGuideShowMainUI", "BeginnerGuideShowBubleTip", "StartNolloVoiceCheck",
              "OpenVoiceCheckWindow", "ShortkeyHideSettingWindow",
              "InitCompatibilityPlayerJoystickController"},
             heard);
    }

    template <typename T>
    T& Open(const std::string& name) {
        const auto load =
            engine::Catalog::OfClient().LoadAsset<engine::Template>("mobile/UI/" + name + ".prefab");
        for (int i = 0; i < 5000 && !load->Result(); ++i) {
            app->RunFrame(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        guide = engine::Instantiate(load->Result()->Root());
        UI::UIManager::Instance()->Open(guide);
        T& steps = *guide->GetComponent<T>();
        if constexpr (requires { steps.onComplete; }) steps.onComplete += [this] { ++completed; };
        return steps;
    }
    SceneObject& Part(const std::string& path) const { return *guide->Find(path); }
    void Press(const std::string& path) const { Part(path).GetComponent<Button>()->Press(); }
    bool Sees(const std::string& path) const { return Part(path).ActiveInHierarchy(); }
    std::string Text(const std::string& path) const {
        return Part(path).GetComponentBelow<engine::ui::TextGraphic>(true)->Text();
    }
    void Walk(Vector3 way) {
        rig->Transform().SetPosition(rig->Transform().Position() + way);
        Run(0.1);
    }
    void Hold(char key, double seconds = 0.1) {
        engine::Input::Get().SetKey(KeyCode(key), true);
        Run(seconds);
        engine::Input::Get().SetKey(KeyCode(key), false);
        Run(0.05);
    }

    SceneObject *rig, *guide = nullptr;
    engine::Maybe<MetaCore::PlayerThirdCamera> view;
    Lines heard;
    int completed = 0;
};

TEST_F(GuideTest, PhoneGuideLeadsThroughWalkingLookingAndTheAssistant) {
    auto& controller = *rig->GetComponent<PlayerJoystickController>();
    const engine::Ref<MetaCore::AbstractJoystick> usual(
        SceneObject::Create("Usual")->AddComponent<MetaCore::FixedJoystick>().Get());
    controller.moveJoystick = usual;
    view->rotationY = 90;  // the camera looks along the x axis
    Run(3);

    // The greeting lasts nine seconds.
    Open<BeginnerGuideMobile>("BeginnerGuideMobile");
    EXPECT_EQ(Text("Background/Title"), "欢迎来到欧斯楚");
    EXPECT_FALSE(Sees("Guide"));
    Run(9.1);

    // The lessons about walking begin. The guide has a joystick of its own.
    EXPECT_TRUE(Sees("Guide/Joystick"));
    EXPECT_TRUE(Sees("Guide/Hand"));
    EXPECT_EQ(Text("Background/Title"), "四处转转");
    EXPECT_EQ(rig->GetComponents<PlayerJoystickController>().size(), 1u);
    EXPECT_NE(controller.moveJoystick, usual);

    // Each lesson adds 20 percent to the progress bar, which moves for half a second.
    const auto progress = [this] {
        return std::lround(Part("Background/Track/Progress").GetComponent<engine::ui::Image>()->FillAmount() *
                           100);
    };
    // The first lesson is about walking forward. A walk along the z axis is one sideways, which doesn't
    // count.
    Walk({0, 0, -0.7f});
    Run(0.6);
    EXPECT_EQ(progress(), 0);
    Walk({0.7f, 0, 0});
    // While the progress bar moves, the guide ignores what the user does.
    Walk({0, 0, -0.7f});
    Run(0.6);
    EXPECT_EQ(progress(), 20);

    // The second lesson is about walking sideways.
    Walk({0, 0, -0.7f});
    Run(0.6);
    EXPECT_EQ(progress(), 40);

    // The next lessons are about looking around: first by more than 60 degrees sideways, then by more than 30
    // degrees up and down.
    EXPECT_EQ(Text("Background/Title"), "看看四周");
    view->rotationY += 70;
    Run(2);
    EXPECT_EQ(progress(), 60);
    EXPECT_FALSE(Sees("Background/Assistant/Nollo"));
    for (const float tilt : {20, -20}) {
        view->rotationX += tilt;
        Run(1);
    }
    Run(1);
    EXPECT_EQ(progress(), 80);

    // The last lesson is about the voice assistant. The usual joystick is back. Calling the assistant ends
    // the guide, so the button for closing it does nothing more.
    EXPECT_TRUE(Sees("Background/Assistant/Nollo"));
    EXPECT_EQ(controller.moveJoystick, usual);
    EXPECT_EQ(completed, 0);
    Press("Background/Assistant/Nollo");
    Press("Background/CloseButton");
    Run(2);
    EXPECT_EQ(completed, 1);
    EXPECT_THAT(heard,
                ElementsAre("BeginnerGuideShowMainUI 0", "BeginnerGuideShowMainUI 1", "StartNolloVoiceCheck",
                            "BeginnerGuideShowBubleTip", "BeginnerGuideShowMainUI 1"));
}

TEST_F(GuideTest, PhoneGuideCanEndAtAnyMoment) {
    auto& controller = *rig->GetComponent<PlayerJoystickController>();
    // Seconds after which the guide is closed: during the greeting, while the progress bar moves, and during
    // a lesson.
    for (const double moment : {1.0, 4.2, 10.0}) {
        completed = 0;
        Open<BeginnerGuideMobile>("BeginnerGuideMobile");
        Run(std::min(moment, 4.0));
        if (moment > 4) {
            Walk(view->thirdCamera->Transform().Forward() * 2);
            Run(moment - 4.1);
        }
        Press("Background/CloseButton");
        Run(12);
        EXPECT_EQ(completed, 1) << moment;
        EXPECT_FALSE(Sees("Guide")) << moment;
        EXPECT_FALSE(controller.moveJoystick) << moment;
        guide->Destroy();
        EXPECT_EQ(rig->GetComponents<PlayerJoystickController>().size(), 1u);
    }

    // The guide replaces the player's joystick. It must restore the old one even if it's destroyed while it
    // runs.
    Open<BeginnerGuideMobile>("BeginnerGuideMobile");
    guide->Destroy();
    Run(12);
    EXPECT_FALSE(controller.moveJoystick);
    EXPECT_THAT(log, testing::IsEmpty());
}

/// The guide shows an animated picture of a hand, which makes the gesture to learn.
TEST_F(GuideTest, HandIsAtItsPlaceForLookingAroundIfTheUserWalkedDuringTheGreeting) {
    Run(3);  // the camera follows the user from now on
    Open<BeginnerGuideMobile>("BeginnerGuideMobile");
    const engine::Transform& eye = view->thirdCamera->Transform();
    for (const Vector3 way : {eye.Forward(), eye.Right()}) {
        Walk(way * 2);
        Run(1);
    }
    view->rotationY += 70;
    Run(8);  // until the greeting is over
    EXPECT_EQ(Part("Guide/Hand").Transform().Position(), Part("Guide/HandAtLook").Transform().Position());
    EXPECT_THAT(log, testing::IsEmpty());
}

class DesktopGuideTest : public GuideTest {
protected:
    DesktopGuideTest() : GuideTest("desktop") {}
};

TEST_F(DesktopGuideTest, DesktopGuideFollowsTheKeysThatTheUserPresses) {
    using Operation = PlayerJoystickController::Operation;
    auto& allowed = rig->GetComponent<PlayerJoystickController>()->opSet;
    SceneObject* bar = SceneObject::Create("TopRight", SceneObject::Create("StatusBar"), true);
    auto& menu = *bar->AddComponent<engine::ui::Image>();
    Open<BeginnerGuidePC>("BeginnerGuidePC");
    const auto enter = [this] { Hold('\r'); };

    // First page, a greeting: the user can neither use the menu nor move. The Enter key has no effect until
    // the page's button appears after two seconds.
    EXPECT_FALSE(menu.raycastTarget);
    EXPECT_THAT(allowed, ElementsAre());
    enter();
    EXPECT_TRUE(Sees("VoiceTip"));
    Run(2.1);
    enter();

    // Second page: the user has to look around with the right mouse button.
    EXPECT_THAT(allowed, ElementsAre(Operation::LOOK));
    Run(2.1);
    Press("Look/MouseGuide/MouseRightBtnGuide/NextButton");
    EXPECT_TRUE(Sees("Look"));
    engine::Input::Get().PressButton(1);
    Run(0.1);
    engine::Input::Get().ReleaseButton(1);
    EXPECT_TRUE(Sees("Look/MouseGuide/MouseRightBtnGuide/MouseRightBtnHighlight"));
    Press("Look/MouseGuide/MouseRightBtnGuide/NextButton");

    // Third page: the user has to press W, A, S and D. While W is held, A doesn't count.
    const std::string keys = "Move/WASDGuide/WASD/";
    engine::Input::Get().SetKey(KeyCode('w'), true);
    Hold('a');
    EXPECT_FALSE(Sees(keys + "AKeyActivated"));
    engine::Input::Get().SetKey(KeyCode('w'), false);
    Run(0.1);
    for (const char key : {'a', 's'}) Hold(key);
    enter();
    EXPECT_TRUE(Sees("Move"));  // D is missing
    Hold('d');
    EXPECT_TRUE(Sees(keys + "WKeyActivated"));
    EXPECT_FALSE(Sees(keys + "WKeyNoneActivated"));

    // The progress bar is loaded from the disk. Looking around has filled 0.4 of it, and each key 0.1.
    const SceneObject& card = Part("Move/WASDGuide");
    const auto progress = [&]() -> SceneObject& { return card.Child(card.ChildCount() - 1); };
    ASSERT_TRUE(app->RunUntil([&] { return progress().ChildCount() > 1; }));
    EXPECT_NEAR(progress().Child(1).Transform().LocalScale().x, 0.8f, 1e-4f);

    // Fourth page, which opens without waiting for the button: the user has to call the assistant with U.
    // Keys that are typed into a text field don't count.
    enter();
    EXPECT_TRUE(Sees("Assistant"));
    SceneObject* field = SceneObject::Create("Field", bar, true);
    field->AddComponent<engine::ui::InputField>();
    engine::ui::EventSystem::Current()->SetSelected(field);
    Hold('u');
    enter();
    EXPECT_EQ(completed, 0);
    engine::ui::EventSystem::Current()->SetSelected(nullptr);
    Hold('u', 1);
    EXPECT_EQ(completed, 1);
    EXPECT_THAT(heard, ElementsAre("OpenVoiceCheckWindow"));

    // After the guide, the user can move and use the menu.
    guide->Destroy();
    EXPECT_THAT(allowed, ElementsAre(Operation::MOVE, Operation::LOOK));
    EXPECT_TRUE(menu.raycastTarget);
}

class HeadsetGuideTest : public GuideTest {
protected:
    HeadsetGuideTest() : GuideTest("headset") {}
};

TEST_F(HeadsetGuideTest, HeadsetGuideTurnsItsPagesByButtons) {
    Open<BeginnerGuideVR>("BeginnerGuideVR");
    // Returns the name of the visible page, "back" if there is a button for going back, and the text of the
    // other button: "下一步" (next) or "关闭" (close).
    const auto page = [this] {
        std::string seen;
        for (const char* name : {"Left", "Right", "Menu"}) {
            if (Sees(std::string("Panel/Pages/") + name)) seen += name;
        }
        return seen + (Sees("Panel/Buttons/Back") ? " back " : " ") + Text("Panel/Buttons/Next");
    };
    const std::string next = "Panel/Buttons/Next", back = "Panel/Buttons/Back";
    EXPECT_EQ(page(), "Left 下一步");
    Press(next);
    EXPECT_EQ(page(), "Right back 下一步");
    Press(back);
    EXPECT_EQ(page(), "Left 下一步");
    Press(next);
    Press(next);
    EXPECT_EQ(page(), "Menu back 关闭");

    // Both buttons that close the guide only report its end.
    EXPECT_EQ(completed, 0);
    Press(next);
    Press("Panel/CloseButton");
    EXPECT_EQ(completed, 2);
    EXPECT_EQ(page(), "Menu back 关闭");
}

// ---- Pages without a shipped template

/// Creates a page with this number of child objects, and lists them in its ExtralDatas. Each child has a
/// button and a toggle, and its index as the name.
template <typename T>
T& MakePage(size_t parts) {
    SceneObject* page = SceneObject::Create("Page", nullptr, true);
    page->SetActive(false);
    T& behaviour = *page->AddComponent<T>();
    for (size_t i = 0; i < parts; ++i) {
        SceneObject* part = SceneObject::Create(std::to_string(i), page, true);
        part->AddComponent<Button>();
        part->AddComponent<engine::ui::Toggle>();
        behaviour.ExtralDatas.push_back({&part->Transform(), ""});
    }
    page->SetActive(true);
    return behaviour;
}

TEST_F(GuideTest, IntroductionTurnsFromTheFirstPageToTheLastAndBack) {
    auto& panel = MakePage<GuidePanel>(9);
    // The first five parts are the toggles of the pages. The last part is the strip with the pages, each 1680
    // wide.
    const auto& strip = *engine::RectangleTransform::Of(panel.Owner().Child(8));
    // Returns the index of the toggle that is on, and the position of the strip.
    const auto page = [&] {
        Run(0.05);
        std::string on;
        for (size_t i = 0; i < 5; ++i) {
            if (panel.Owner().Child(i).GetComponent<engine::ui::Toggle>()->IsOn()) on += std::to_string(i);
        }
        return on + " " + std::to_string(std::lround(strip.AnchoredPosition().x));
    };
    EXPECT_EQ(page(), "0 0");
    panel.LeftClick();
    EXPECT_EQ(page(), "4 -6720");
    panel.RightClick();
    EXPECT_EQ(page(), "0 0");
    panel.RightClick();
    EXPECT_EQ(page(), "1 -1680");
}

TEST_F(GuideTest, AnIntroductionWithoutPartsDoesNotEndTheClient) {
    auto& panel = MakePage<GuidePanel>(0);
    Run(0.05);
    panel.LeftClick();
    Run(0.05);
}

TEST_F(GuideTest, AssistantPageAsksForTheMicrophoneIfNeeded) {
    using APPFramework::Native::PermissionType;
    // Indices of the page's parts. The guide contains the tips or, without access to the microphone, a hint
    // about the permission.
    enum : size_t { Tips, Hint, AskButton, AllowButton, Guide = 5, Request, CancelButton = 8 };
    using Parts = std::vector<size_t>;
    auto& step = MakePage<BeginnerGuideNollo>(9);
    int refusals = 0;
    step.OnNotAgreeOpenSysPermissions += [&] { ++refusals; };
    Run(0.05);
    const auto press = [&](size_t part) { step.Owner().Child(part).GetComponent<Button>()->Press(); };
    const auto visible = [&] {
        Parts parts{Tips, Hint, Guide, Request};
        std::erase_if(parts, [&](size_t part) { return !step.Owner().Child(part).Active(); });
        return parts;
    };

    // Whether the access has been granted depends on the device.
    const bool granted = APPFramework::Native::DeviceInterface::Instance()->HasUserAuthorizedPermission(
        PermissionType::Microphone);
    const size_t content = granted ? Tips : Hint;
    EXPECT_EQ(visible(), (Parts{content, Guide}));
    EXPECT_EQ(heard.size(), granted ? 1u : 0u);

    press(AskButton);
    EXPECT_EQ(visible(), (Parts{content, Request}));
    press(AllowButton);
    EXPECT_EQ(visible(), (Parts{Tips, Guide}));
    EXPECT_EQ(heard.back(), "StartNolloVoiceCheck");

    SceneObject::Create("Manager")->AddComponent<GuideManager>();
    press(CancelButton);
    EXPECT_EQ(refusals, 1);
    EXPECT_EQ(GuideManager::Instance()->currStep, 1);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
