#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/loading/SceneLoadingManager.h"
#include "client/player/rig/TeleportEventListener.h"
#include "engine/ui/widgets/Selectable.h"
#include "outside/logic/hotfix/talk/Calls.h"
#include "outside/logic/hotfix/talk/VoiceBar.h"
#include "tests/client/ui/UiTest.h"
#include "tests/client/voice/VoiceTest.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using engine::SceneObject;
using MetaCore::AssetsCenter;
using testing::Contains;
using testing::IsEmpty;
using testing::Not;
using State = Calls::State;

/// The card for people and the bar for voices, with the shipped windows.
class TalkTest : public Rtc::VoiceTest {
protected:
    struct Boot : UI::UiTest {
        using UiTest::OpenBoot;
    };

    TalkTest() {
        engine::Settings::Get().content = BUILD_FOLDER "/content";
        engine::Settings::Get().headless = true;
        engine::Settings::Get().profile = "phone";
        engine::assets::Start(app);
        engine::input::Start(app);
        engine::physics::Start(app);
        engine::animation::Start(app);
        engine::render::RegisterRenderTypes();
        engine::ui::Start(app);
        engine::ComponentType::Register<engine::AudioListener>();
        engine::ComponentType::Register<engine::AudioSource>();
        MetaCore::RegisterCoreTypes();
        UI::RegisterUiTypes();
        Boot::OpenBoot(engine::SceneMode::Additive,
                       [](const std::string& name) { return name == "EventSystem" || name == "UiRoot"; });
        session->SetCurrentState(MetaCore::NetworkManager::State::EnterSpace);
        session->onCustomInstantiatePlayerAvatar = [this](uint64_t, const auto& answer) {
            figure = SceneObject::Create("Ann");
            figure->AddComponent<MetaCore::NetworkAvatar>();
            answer(figure);
        };
        talks = boot->AddComponent<Calls>();
        boot->AddComponent<VoiceBar>();
        Near("arrAddOrUpdObjs{msgPlayer{" + Player(9, "Ann") + "}}");
        Join();
    }

    void Tap() { figure->GetComponent<MetaCore::Event::TeleportEventListener>()->onTriggerClick.Raise({}); }
    /// Once it can be pressed.
    void Press(const char* panel, const std::string& button) {
        const std::string path = AssetsCenter::GetAssetsPath(panel);
        engine::ui::Button* found = nullptr;
        ASSERT_TRUE(app.StepUntil([&] {
            const auto view = UI::UIManager::Instance()->GetPanel(path);
            const auto object = view ? view->Owner().Find(button) : nullptr;
            found = object && object->Active() ? object->GetComponent<engine::ui::Button>().Get() : nullptr;
            return found != nullptr;
        })) << button;
        found->Press();
    }
    void Card(const std::string& button) { Press("UI/PersonCard.prefab", "Card/Buttons/" + button); }
    void Ring() {
        library.Event("world_set_phone_event_callback", 0,
                      Read<Rtc::Proto::SCMsgPhoneCallUpd>("msgSrcObjID{nID:9}"));
    }

    SceneObject* figure = nullptr;
    Calls* talks;
};

TEST_F(TalkTest, WhoIsTappedCanBeMutedAndCalled) {
    Tap();
    Card("Mute");
    EXPECT_TRUE(settings->GetMuteUser(9));
    Card("Call");
    EXPECT_THAT(TakeCalls(), Contains("world_phone_call 9"));
    // She calls at the same moment: the server makes one call of it.
    Ring();
    EXPECT_THAT(TakeCalls(), IsEmpty());
    library.Answer("world_phone_call", 0, Read<Rtc::Proto::SCMsgPhoneCallRes>("roomName:'C' chatToken:'K'"));
    Answered("Accept");
    EXPECT_EQ(talks->CurrentState(), State::Talking);

    // The call's room isn't joined, but its microphone is meant.
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
    Press("UI/VoiceBar.prefab", "Corner/Microphone");
    EXPECT_FALSE(voice->GetMicrophoneEnable(false));
    EXPECT_FALSE(voice->GetMicrophoneEnable(true));
    Run(2.1);
    EXPECT_THAT(Rooms(), testing::IsSupersetOf({"phoneroom_start K C 5 1", "phoneroom_mute_microphone 1"}));
    Card("HangUp");
    EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));
    EXPECT_THAT(Rooms(), Contains("phoneroom_stop"));
    EXPECT_EQ(talks->CurrentState(), State::Closed);
}

TEST_F(TalkTest, ACallIsAcceptedOnceAndCanStillBeGivenUp) {
    const auto answer = [&] {
        library.Answer("world_phone_answer", 0,
                       Read<Rtc::Proto::SCMsgPhoneAnswerRes>("roomName:'C' chatToken:'K'"));
        Answered("Accept");
        Run(2.1);
    };
    for (const bool givenUp : {false, true}) {
        Ring();
        Card("Accept");
        UI::UIManager::Instance()
            ->GetPanel(AssetsCenter::GetAssetsPath("UI/PersonCard.prefab"))
            ->Owner()
            .Find("Card/Buttons/Accept")
            ->GetComponent<engine::ui::Button>()
            ->onClick.Raise();
        EXPECT_THAT(TakeCalls(), testing::ElementsAre("world_phone_answer 9 1 1"));
        if (givenUp) Card("HangUp");
        Rooms();
        answer();
        EXPECT_EQ(talks->CurrentState(), givenUp ? State::Closed : State::Talking);
        EXPECT_THAT(Rooms(), givenUp ? testing::Matcher<Lines>(Not(Contains("phoneroom_start K C 5 1")))
                                     : Contains("phoneroom_start K C 5 1"));
        // Whoever logs out leaves the call, and the card goes.
        if (!givenUp) Tell(MetaCore::Message::CoreEventType::Logout);
        EXPECT_EQ(talks->CurrentState(), State::Closed);
        EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));
    }
}

}  // namespace Hotfix
