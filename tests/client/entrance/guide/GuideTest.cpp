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
#include "client/framework/device/AndroidDevice.h"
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
        controller = rig->GetComponent<PlayerJoystickController>();
        view = rig->AddComponent<MetaCore::PlayerThirdCamera>();
        RecordTopics({"BeginnerGuideShowMainUI", "BeginnerGuideShowBubleTip", "StartNolloVoiceCheck",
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

    /// Gives the player a joystick, which the phone guide replaces by its own until it ends.
    engine::Ref<MetaCore::AbstractJoystick> AddUsualJoystick() const {
        SceneObject* joystick = SceneObject::Create("Usual");
        joystick->SetActive(false);  // it has none of the pictures that it would need
        controller->moveJoystick = joystick->AddComponent<MetaCore::FixedJoystick>().Get();
        return controller->moveJoystick;
    }

    SceneObject *rig, *guide = nullptr;
    engine::Maybe<PlayerJoystickController> controller;
    engine::Maybe<MetaCore::PlayerThirdCamera> view;
    Lines heard;
    int completed = 0;
};

TEST_F(GuideTest, PhoneGuideTeachesToWalkLookAroundAndCallTheAssistant) {
    const auto usualJoystick = AddUsualJoystick();
    // The camera turns until it looks along the x axis.
    view->rotationY = 90;
    Run(3);
    const Vector3 forward{0.7f, 0, 0}, sideways{0, 0, -0.7f};

    // The greeting lasts nine seconds.
    Open<BeginnerGuideMobile>("BeginnerGuideMobile");
    EXPECT_EQ(Text("Background/Title"), "欢迎来到欧斯楚");  // "welcome"
    EXPECT_FALSE(Sees("Guide"));
    Run(9.1);

    // First lesson: walk forward. The progress bar then moves to 20 percent for half a second.
    const auto progress = [this] {
        return std::lround(Part("Background/Track/Progress").GetComponent<engine::ui::Image>()->FillAmount() *
                           100);
    };
    EXPECT_EQ(Text("Background/Title"), "四处转转");  // "walk around"
    EXPECT_TRUE(Sees("Guide/Joystick"));
    EXPECT_NE(controller->moveJoystick, usualJoystick);
    EXPECT_EQ(rig->GetComponents<PlayerJoystickController>().size(), 1u);
    EXPECT_TRUE(Sees("Guide/Hand"));
    Walk(sideways);
    Run(0.6);
    EXPECT_EQ(progress(), 0);
    Walk(forward);
    Walk(sideways);  // doesn't count, because the progress bar is still moving
    Run(0.6);
    EXPECT_EQ(progress(), 20);

    // Second lesson: walk sideways.
    Walk(sideways);
    Run(0.6);
    EXPECT_EQ(progress(), 40);

    // Third lesson: look more than 60 degrees to the side.
    EXPECT_EQ(Text("Background/Title"), "看看四周");  // "look around"
    view->rotationY += 70;
    Run(2);
    EXPECT_EQ(progress(), 60);

    // Fourth lesson: look up and down, by more than 30 degrees altogether.
    EXPECT_FALSE(Sees("Background/Assistant/Nollo"));
    for (const float tilt : {20, -20}) {
        view->rotationX += tilt;
        Run(1);
    }
    Run(1);
    EXPECT_EQ(progress(), 80);

    // Last lesson: call the assistant, which ends the guide. The button for closing it does nothing more.
    EXPECT_TRUE(Sees("Background/Assistant/Nollo"));
    EXPECT_EQ(controller->moveJoystick, usualJoystick);
    EXPECT_EQ(completed, 0);
    Press("Background/Assistant/Nollo");
    Press("Background/CloseButton");
    Run(2);
    EXPECT_EQ(completed, 1);
    EXPECT_THAT(heard,
                ElementsAre("BeginnerGuideShowMainUI 0", "BeginnerGuideShowMainUI 1", "StartNolloVoiceCheck",
                            "BeginnerGuideShowBubleTip", "BeginnerGuideShowMainUI 1"));
}

TEST_F(GuideTest, PhoneGuideCanEndAtAnyMomentAndGivesTheJoystickBack) {
    const auto usualJoystick = AddUsualJoystick();
    const auto completeFirstLesson = [this] {
        Run(4);
        Walk(view->thirdCamera->Transform().Forward() * 2);
    };
    const std::pair<const char*, std::function<void()>> moments[] = {
        {"during the greeting", [&] { Run(1); }},
        {"while the progress bar moves", [&] { completeFirstLesson(); }},
        {"during the second lesson",
         [&] {
             completeFirstLesson();
             Run(6);
         }},
    };
    for (const auto& [moment, runUntilMoment] : moments) {
        SCOPED_TRACE(moment);
        completed = 0;
        Open<BeginnerGuideMobile>("BeginnerGuideMobile");
        runUntilMoment();
        Press("Background/CloseButton");
        Run(12);  // longer than the greeting, so no lesson may begin any more
        EXPECT_EQ(completed, 1);
        EXPECT_FALSE(Sees("Guide"));
        EXPECT_EQ(controller->moveJoystick, usualJoystick);
        guide->Destroy();
        EXPECT_EQ(rig->GetComponents<PlayerJoystickController>().size(), 1u);
    }

    // The guide is destroyed while it runs.
    Open<BeginnerGuideMobile>("BeginnerGuideMobile");
    guide->Destroy();
    Run(12);
    EXPECT_EQ(controller->moveJoystick, usualJoystick);
    EXPECT_THAT(log, testing::IsEmpty());  // no warnings
}

TEST_F(GuideTest, HandIsAtItsPlaceForLookingAroundEvenAfterEarlyLessons) {
    Run(3);  // the camera follows the user from now on
    Open<BeginnerGuideMobile>("BeginnerGuideMobile");

    // Already during the greeting, the user walks forward and sideways, and looks to the side.
    const engine::Transform& eye = view->thirdCamera->Transform();
    for (const Vector3 way : {eye.Forward(), eye.Right()}) {
        Walk(way * 2);
        Run(1);
    }
    view->rotationY += 70;
    Run(8);

    // After the greeting, an animated hand shows how to look up and down.
    EXPECT_EQ(Part("Guide/Hand").Transform().Position(), Part("Guide/HandAtLook").Transform().Position());
    EXPECT_THAT(log, testing::IsEmpty());  // no warnings
}

class DesktopGuideTest : public GuideTest {
protected:
    DesktopGuideTest() : GuideTest("desktop") {}
    void PressEnter() { Hold('\r'); }
    void PressRightMouseButton() {
        constexpr int RightButton = 1;
        engine::Input::Get().PressButton(RightButton);
        Run(0.1);
        engine::Input::Get().ReleaseButton(RightButton);
    }
};

TEST_F(DesktopGuideTest, DesktopGuideTeachesToLookAroundWalkAndCallTheAssistant) {
    using Operation = PlayerJoystickController::Operation;
    const auto& allowed = controller->opSet;  // what the user can do with the player
    // The guide looks up the menu at the top right of the screen by these names.
    SceneObject* bar = SceneObject::Create("TopRight", SceneObject::Create("StatusBar"), true);
    const auto& menu = *bar->AddComponent<engine::ui::Image>();
    Open<BeginnerGuidePC>("BeginnerGuidePC");

    // First page: a greeting. The Enter key has no effect until the page's button appears after two seconds.
    EXPECT_FALSE(menu.raycastTarget);  // ignores clicks
    EXPECT_THAT(allowed, ElementsAre());
    PressEnter();
    EXPECT_TRUE(Sees("VoiceTip"));
    Run(2.1);
    PressEnter();

    // Second page: look around with the right mouse button.
    EXPECT_THAT(allowed, ElementsAre(Operation::LOOK));
    Run(2.1);
    Press("Look/MouseGuide/MouseRightBtnGuide/NextButton");
    EXPECT_TRUE(Sees("Look"));
    PressRightMouseButton();
    EXPECT_TRUE(Sees("Look/MouseGuide/MouseRightBtnGuide/MouseRightBtnHighlight"));
    Press("Look/MouseGuide/MouseRightBtnGuide/NextButton");

    // Third page: press W, A, S and D. While W is held, A doesn't count.
    const std::string keys = "Move/WASDGuide/WASD/";
    engine::Input::Get().SetKey(KeyCode('w'), true);
    Hold('a');
    EXPECT_FALSE(Sees(keys + "AKeyActivated"));
    engine::Input::Get().SetKey(KeyCode('w'), false);
    Run(0.1);
    for (const char key : {'a', 's'}) Hold(key);
    PressEnter();
    EXPECT_TRUE(Sees("Move"));  // D is missing
    Hold('d');
    EXPECT_TRUE(Sees(keys + "WKeyActivated"));
    EXPECT_FALSE(Sees(keys + "WKeyNoneActivated"));

    // The progress bar is loaded from the disk, and then becomes the last part of the card. It shows 0.4 for
    // looking around, and 0.1 for each key.
    const SceneObject& card = Part("Move/WASDGuide");
    const auto progress = [&]() -> SceneObject& { return card.Child(card.ChildCount() - 1); };
    ASSERT_TRUE(app->RunUntil([&] { return progress().ChildCount() > 1; }));
    EXPECT_NEAR(progress().Child(1).Transform().LocalScale().x, 0.8f, 1e-4f);

    // Last page: call the assistant with U, which ends the guide. Keys that are typed into a text field don't
    // count.
    PressEnter();
    EXPECT_TRUE(Sees("Assistant"));
    SceneObject* field = SceneObject::Create("Field", bar, true);
    field->AddComponent<engine::ui::InputField>();
    engine::ui::EventSystem::Current()->SetSelected(field);
    Hold('u');
    PressEnter();
    EXPECT_EQ(completed, 0);
    engine::ui::EventSystem::Current()->SetSelected(nullptr);
    Hold('u', /*seconds=*/1);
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
    const std::string next = "Panel/Buttons/Next", back = "Panel/Buttons/Back";
    const auto expectPage = [&](const std::string& page, bool hasBackButton, const char* textOfNextButton) {
        SCOPED_TRACE(page);
        for (const std::string name : {"Left", "Right", "Menu"})
            EXPECT_EQ(Sees("Panel/Pages/" + name), name == page) << name;
        EXPECT_EQ(Sees(back), hasBackButton);
        EXPECT_EQ(Text(next), textOfNextButton);
    };
    constexpr const char *NextPage = "下一步", *Close = "关闭";
    Open<BeginnerGuideVR>("BeginnerGuideVR");
    expectPage("Left", /*hasBackButton=*/false, NextPage);
    Press(next);
    expectPage("Right", /*hasBackButton=*/true, NextPage);
    Press(back);
    expectPage("Left", /*hasBackButton=*/false, NextPage);
    Press(next);
    Press(next);
    expectPage("Menu", /*hasBackButton=*/true, Close);

    // Both buttons that close the guide only report its end.
    EXPECT_EQ(completed, 0);
    Press(next);
    EXPECT_EQ(completed, 1);
    Press("Panel/CloseButton");
    EXPECT_EQ(completed, 2);
    expectPage("Menu", /*hasBackButton=*/true, Close);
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
    // Each of the five pages has a toggle: the parts 0 to 4. The last part is a strip on which the pages lie
    // side by side, each 1680 wide.
    auto& panel = MakePage<GuidePanel>(/*parts=*/9);
    const auto& strip = *engine::RectangleTransform::Of(panel.Owner().Child(8));
    const auto expectPage = [&](size_t page, float stripPosition) {
        Run(0.05);
        for (size_t i = 0; i < 5; ++i)
            EXPECT_EQ(panel.Owner().Child(i).GetComponent<engine::ui::Toggle>()->IsOn(), i == page) << i;
        EXPECT_FLOAT_EQ(strip.AnchoredPosition().x, stripPosition);
    };
    expectPage(0, 0);
    panel.LeftClick();
    expectPage(4, -6720);
    panel.RightClick();
    expectPage(0, 0);
    panel.RightClick();
    expectPage(1, -1680);
}

TEST_F(GuideTest, IntroductionWithADamagedTemplateDoesNotCrash) {
    auto& panel = MakePage<GuidePanel>(/*parts=*/0);
    Run(0.05);
    panel.LeftClick();
    Run(0.05);
}

/// Fixture for the page about the voice assistant, which needs the microphone.
class AssistantPage : public GuideTest {
protected:
    using PermissionType = APPFramework::Native::PermissionType;

    struct Device : APPFramework::Native::AndroidDevice {
        bool HasUserAuthorizedPermission(PermissionType) override { return isMicrophoneAllowed; }
        void RequestPermission(const std::vector<PermissionType>& permissions) override {
            requested = permissions;
        }

        bool isMicrophoneAllowed = false;
        std::vector<PermissionType> requested;
    };

    /// Parts of the page. `Assistant` and `Request` are panels, of which only one is visible. The panel
    /// `Assistant` shows the tips or, without access to the microphone, a hint about that.
    enum PagePart : size_t { Tips, Hint, AskButton, AllowButton, Assistant = 5, Request, CancelButton = 8 };

    AssistantPage() { APPFramework::Native::DeviceInterface::Instance()->RegiestDevice(device); }
    void OpenPage() {
        page = &MakePage<BeginnerGuideNollo>(/*parts=*/9);
        Run(0.05);
    }
    bool Shows(PagePart part) const { return page->Owner().Child(part).Active(); }
    void Click(PagePart button) const { page->Owner().Child(button).GetComponent<Button>()->Press(); }

    const std::shared_ptr<Device> device = std::make_shared<Device>();
    BeginnerGuideNollo* page = nullptr;
};

TEST_F(AssistantPage, TipsAreShownIfTheMicrophoneIsAllowed) {
    device->isMicrophoneAllowed = true;
    OpenPage();
    EXPECT_TRUE(Shows(Assistant) && Shows(Tips));
    EXPECT_FALSE(Shows(Hint) || Shows(Request));
    EXPECT_THAT(heard, ElementsAre("StartNolloVoiceCheck"));
}

TEST_F(AssistantPage, UserCanRefuseOrAllowTheMicrophone) {
    SceneObject::Create("Manager")->AddComponent<GuideManager>();
    OpenPage();
    EXPECT_TRUE(Shows(Assistant) && Shows(Hint));
    EXPECT_FALSE(Shows(Tips) || Shows(Request));
    EXPECT_THAT(heard, ElementsAre());
    Click(AskButton);
    EXPECT_TRUE(Shows(Request));
    EXPECT_FALSE(Shows(Assistant));

    // The page only reports a refusal, and stays open.
    int refusals = 0;
    page->OnNotAgreeOpenSysPermissions += [&] { ++refusals; };
    Click(CancelButton);
    EXPECT_EQ(refusals, 1);
    EXPECT_EQ(GuideManager::Instance()->currStep, 1);

    Click(AllowButton);
    EXPECT_THAT(device->requested, ElementsAre(PermissionType::Microphone));
    EXPECT_TRUE(Shows(Assistant) && Shows(Tips));
    EXPECT_FALSE(Shows(Hint) || Shows(Request));
    EXPECT_THAT(heard, ElementsAre("StartNolloVoiceCheck"));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
