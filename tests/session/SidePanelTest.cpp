#include "session/SidePanel.h"

#include "client/entrance/MetaLogic.h"
#include "client/entrance/guide/Assembly.h"
#include "client/framework/Assembly.h"
#include "client/world/protocol/IFriendService.h"
#include "engine/device/Preferences.h"
#include "session/Guide.h"
#include "session/Menu.h"
#include "session/User.h"
#include "session/UserPreferenceKey.h"
#include "session/assistant/Assistant.h"
#include "session/guests/ScreenChoices.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"
#include "tests/session/FakeAnswers.h"

namespace Hotfix {

using engine::Scenes;

/// The panels that can be opened in a space, on each device: the parameter is "phone", "desktop" or
/// "headset". Before each test, all of them are closed.
class SidePanelTest : public PanelTest, public testing::WithParamInterface<const char*> {
protected:
    SidePanelTest() : PanelTest(GetParam()) {
        const auto know = []<typename... T>() { (engine::ComponentType::Register<T>(), ...); };
        know.operator()<Face, FriendPage, FriendsPage, MessageColumn, MessageLine, PersonRow, ScreenChoices,
                        SettingsPart, SocialPanel, TalkPage, TalkRow, TalksPage>();
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
            Telvo::APPFramework::Assembly::Of<FakeChatFetcher>("Telvo.Zuzi.QEL.AIChat"));
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
            Telvo::APPFramework::FrameworkServices());
        SceneObject::Create("Logic")->AddComponent<MetaEntrance::MetaLogic>();
        Views().GetHmdTrans = [this] { return &head->Transform(); };
        boot->AddComponent<Guide>();
        boot->AddComponent<Menu>();
        boot->AddComponent<Contacts>();
        boot->AddComponent<Talks>();
        boot->AddComponent<Assistant>();
        BeginnerGuide::RegisterGuideTypes();
        engine::Preferences::Get().SetInt(UserPreferenceKey("guide_seen"), 1);
        Views().OpenPanel("UI/TheatreBar.prefab");
        CloseLoadingScreen();
        EXPECT_TRUE(app.RunUntil([] {
            return Views().GetPanel("UI/TheatreBar.prefab") && Views().GetPanel("UI/StatusBar.prefab");
        }));
    }

    static UI::UIManager& Views() { return *UI::UIManager::Instance(); }
    static SceneObject& Choices() {
        return *Views().GetPanel("UI/TheatreBar.prefab")->Owner().Find("Choices");
    }

    struct View {
        const char* name;
        std::function<void()> open, close;
        std::function<bool()> isOpen;
    };
    void OpenAndWait(const View& view) {
        view.open();
        EXPECT_TRUE(app.RunUntil(view.isOpen));
        Run(0.2);
    }

    const View menu{"the menu's list", [this] { Press("UI/StatusBar.prefab", "TopRight/Menu"); },
                    [] { Scenes::Get().FindFirst<SettingsPart>()->Owner().Destroy(); },
                    [] { return bool(Scenes::Get().FindFirst<SettingsPart>()); }};
    const View guide{"the guide", [] { UserPart<Guide>().Open(); }, [] { UserPart<Guide>().Close(); },
                     [] {
                         return Scenes::Get().Find("BeginnerGuideMobile") ||
                                Scenes::Get().Find("BeginnerGuidePC") ||
                                Scenes::Get().Find("BeginnerGuideVR");
                     }};
    const View assistant{"the assistant", [] { UserPart<Assistant>().Open(); },
                         [] { UserPart<Assistant>().Close(); },
                         [] {
                             const auto panel = Views().GetPanel("UI/AssistantPanel.prefab");
                             return panel && panel->Owner().Active();
                         }};
    const View talks{"the talks", [] { SocialPanel::Open(); }, [] { SocialPanel::Find()->Close(); },
                     [] { return bool(SocialPanel::Find()); }};
    const View choices{"the screen's choices", [] { Choices().SetActive(true); },
                       [] { Choices().SetActive(false); }, [] { return Choices().Active(); }};
};

TEST_P(SidePanelTest, PanelClosesOthersInSamePlace) {
    const std::string device = GetParam();
    std::vector<const View*> views{&menu, &assistant, &talks, &choices};
    // PhonePanelTest has the phone's guide, which fills the screen.
    if (device != "phone") views.push_back(&guide);
    // On a phone or desktop, the menu and the guide can be open together with another panel.
    const auto hasOwnPlace = [&](const View* view) {
        return device != "headset" && (view == &menu || view == &guide);
    };

    for (const View* first : views) {
        for (const View* second : views) {
            if (first == second) continue;
            SCOPED_TRACE(engine::Format("{0}, and then {1}", first->name, second->name));
            OpenAndWait(*first);
            OpenAndWait(*second);
            EXPECT_TRUE(second->isOpen());
            EXPECT_EQ(first->isOpen(), hasOwnPlace(first) || hasOwnPlace(second));

            for (const View* view : views)
                if (view->isOpen()) view->close();
            Run(0.1);
        }
    }
}

TEST_P(SidePanelTest, OpenPanelStaysAfterReconnectButClosesInAnotherSpace) {
    SceneObject& bar = Views().GetPanel("UI/TheatreBar.prefab")->Owner();
    const auto enterSpace = [&](uint64_t space) {
        EnterSpace(1, space);
        // The theatre's bar is closed until the client announces the space.
        Views().Close(&bar);
        SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        Views().Open(&bar);
        Run(0.1);
    };
    enterSpace(2);
    for (const View* view : {&menu, &choices}) {
        OpenAndWait(*view);

        // After a reconnect, the client enters the same space again.
        enterSpace(2);
        EXPECT_TRUE(view->isOpen()) << view->name;

        enterSpace(3);
        enterSpace(2);
        EXPECT_FALSE(view->isOpen()) << view->name;
    }
}

INSTANTIATE_TEST_SUITE_P(Profiles, SidePanelTest, testing::Values("phone", "desktop", "headset"));

class PhonePanelTest : public SidePanelTest {};

TEST_P(PhonePanelTest, GuideClosesAllOtherPanels) {
    for (const View* view : {&assistant, &talks, &choices}) {
        OpenAndWait(*view);
        OpenAndWait(guide);
        EXPECT_FALSE(view->isOpen()) << view->name;
        guide.close();
    }
}

INSTANTIATE_TEST_SUITE_P(Profiles, PhonePanelTest, testing::Values("phone"));

}  // namespace Hotfix
