#include "session/SidePanel.h"

#include "client/entrance/MetaLogic.h"
#include "client/entrance/guide/Assembly.h"
#include "client/framework/Assembly.h"
#include "client/world/protocol/IFriendService.h"
#include "engine/device/Preferences.h"
#include "session/Guide.h"
#include "session/Menu.h"
#include "session/OwnKey.h"
#include "session/User.h"
#include "session/assistant/Assistant.h"
#include "session/guests/ScreenChoices.h"
#include "session/social/SocialPanel.h"
#include "session/social/Talks.h"
#include "tests/session/PlayedAnswers.h"

namespace Hotfix {

using engine::Scenes;

/// All that opens in a space, each over each other.
class SidePanelTest : public PanelTest, public testing::WithParamInterface<const char*> {
protected:
    SidePanelTest() : PanelTest(GetParam()) {
        const auto know = []<typename... T>() { (engine::ComponentType::Register<T>(), ...); };
        know.operator()<Face, FriendPage, FriendsPage, MessageColumn, MessageLine, PersonRow, ScreenChoices,
                        SettingsPart, SocialPanel, TalkPage, TalkRow, TalksPage>();
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(
            Telvo::APPFramework::Assembly::Of<PlayedFetcher>("Telvo.Zuzi.QEL.AIChat"));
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
        engine::Preferences::Get().SetInt(OwnKey("guide_seen"), 1);
        Views().OpenPanel("UI/TheatreBar.prefab");
        app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
        EXPECT_TRUE(app.StepUntil([] {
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
    const View menu{"the menu's list", [this] { Press("UI/StatusBar.prefab", "TopRight/Menu"); },
                    [] { Scenes::Get().FindFirst<SettingsPart>()->Owner().Destroy(); },
                    [] { return bool(Scenes::Get().FindFirst<SettingsPart>()); }};
    const View guide{
        "the guide", [] { Model<Guide>().Open(); }, [] { Model<Guide>().Close(); },
        [] {
            return Scenes::Get().Find("BeginnerGuideMobile") || Scenes::Get().Find("BeginnerGuidePC") ||
                   Scenes::Get().Find("BeginnerGuideVR");
        }};
    const View assistant{"the assistant", [] { Model<Assistant>().Open(); },
                         [] { Model<Assistant>().Close(); },
                         [] {
                             const auto panel = Views().GetPanel("UI/AssistantPanel.prefab");
                             return panel && panel->Owner().Active();
                         }};
    const View talks{"the talks", [] { SocialPanel::Open(); }, [] { SocialPanel::Find()->Close(); },
                     [] { return bool(SocialPanel::Find()); }};
    const View choices{"the screen's choices", [] { Choices().SetActive(true); },
                       [] { Choices().SetActive(false); }, [] { return Choices().Active(); }};
};

TEST_P(SidePanelTest, WhatOpensIsSeenAndCoversNothing) {
    const std::string profile = GetParam();
    std::vector<const View*> views{&menu, &assistant, &talks, &choices};
    // A phone's guide has the screen for itself.
    if (profile != "phone") views.push_back(&guide);
    // On a screen these two lie elsewhere.
    const auto liesAside = [&](const View* view) {
        return profile != "headset" && (view == &menu || view == &guide);
    };
    const auto open = [&](const View* view) {
        view->open();
        EXPECT_TRUE(app.StepUntil(view->isOpen));
        Run(0.2);
    };
    for (const View* first : views) {
        for (const View* second : views) {
            if (first == second) continue;
            SCOPED_TRACE(engine::Format("{0}, and then {1}", first->name, second->name));
            open(first);
            open(second);
            EXPECT_TRUE(second->isOpen());
            EXPECT_EQ(first->isOpen(), liesAside(first) || liesAside(second));
            for (const View* view : views)
                if (view->isOpen()) view->close();
            Run(0.1);
        }
    }
    if (profile != "phone") return;
    for (const View* view : {&assistant, &talks, &choices}) {
        open(view);
        open(&guide);
        EXPECT_FALSE(view->isOpen()) << "the guide is over " << view->name;
        guide.close();
    }
}

TEST_P(SidePanelTest, WhatIsOpenStaysAfterALostLineButNotInAnotherSpace) {
    SceneObject& bar = Views().GetPanel("UI/TheatreBar.prefab")->Owner();
    const auto arrive = [&](uint64_t space) {
        Enter(1, space);
        // It goes first.
        Views().Close(&bar);
        Tell(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        Views().Open(&bar);
        Run(0.1);
    };
    arrive(2);
    for (const View* view : {&menu, &choices}) {
        view->open();
        ASSERT_TRUE(app.StepUntil(view->isOpen));
        Run(0.2);
        arrive(2);
        EXPECT_TRUE(view->isOpen()) << view->name;
        arrive(3);
        arrive(2);
        EXPECT_FALSE(view->isOpen()) << view->name;
    }
}

INSTANTIATE_TEST_SUITE_P(Profiles, SidePanelTest, testing::Values("phone", "desktop", "headset"));

}  // namespace Hotfix
