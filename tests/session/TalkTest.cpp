#include "client/core/Localization.h"
#include "client/entrance/windows/Assembly.h"
#include "client/entrance/windows/Question.h"
#include "client/facade/PlayerControls.h"
#include "client/player/camera/PlayerThirdCamera.h"
#include "session/boards/Tap.h"
#include "session/social/Contacts.h"
#include "session/talk/Calls.h"
#include "session/talk/VoiceBar.h"
#include "tests/session/PanelTest.h"

namespace Hotfix {

using testing::Contains;
using testing::IsEmpty;
using testing::Not;
using State = Calls::State;

/// The card of a tapped player, and the voice bar.
class TalkTest : public PanelTest {
protected:
    explicit TalkTest(const std::string& profile = "phone") : PanelTest(profile) {
        session->SetCurrentState(MetaCore::NetworkManager::State::EnterSpace);
        session->onCustomInstantiatePlayerAvatar = [this](uint64_t, const auto& answer) {
            figure = SceneObject::Create("Ann");
            figure->AddComponent<MetaCore::NetworkAvatar>();
            answer(figure);
        };
        Telvo::Vask::Internal::UI::RegisterEntryWindows();
        Boot::OpenBoot(engine::SceneMode::Additive, [](const std::string& name) { return name == "VaskUI"; });
        MetaCore::Localization::LoadCSV("KEY=zh\ncall_missed={0}-called\ncall_somebody=?\n");
        boot->AddComponent<Contacts>();
        talks = boot->AddComponent<Calls>();
        boot->AddComponent<VoiceBar>();
        SendNearby("arrAddOrUpdObjs{msgPlayer{" + Player(9, "Ann") + "}}");
        Join();
    }
    void TearDown() override {
        engine::Microphone::SetDevices({});
        PanelTest::TearDown();
    }

    void Tap() { figure->GetComponentBelow<Hotfix::Tap>()->onTap.Raise(); }
    void PressOnCard(const std::string& button) { Press("UI/PersonCard.prefab", "Card/Buttons/" + button); }
    void Ring() {
        library.Event("world_set_phone_event_callback", 0,
                      Read<Rtc::Proto::SCMsgPhoneCallUpd>("msgSrcObjID{nID:9}"));
    }

    SceneObject* figure = nullptr;
    Calls* talks;
};

TEST_F(TalkTest, WhoIsTappedCanBeMutedAndCalled) {
    Tap();
    PressOnCard("Mute");
    EXPECT_TRUE(settings->GetMuteUser(9));
    PressOnCard("Call");
    EXPECT_THAT(TakeCalls(), Contains("world_phone_call 9"));
    // Ann calls the user at the same moment. The server merges the two calls into one.
    Ring();
    EXPECT_THAT(TakeCalls(), IsEmpty());
    library.Answer("world_phone_call", 0, Read<Rtc::Proto::SCMsgPhoneCallRes>("roomName:'C' chatToken:'K'"));
    AnswerCall("Accept");
    EXPECT_EQ(talks->CurrentState(), State::Talking);
    talks->CallPlayer(10, "Bo");
    EXPECT_THAT(TakeCalls(), Not(Contains("world_phone_call 10"))) << "one call at a time";

    // The client hasn't joined the call's voice room yet, but the microphone button already controls the
    // microphone for the call.
    engine::Microphone::SetDevices({std::make_shared<FakeMicrophone>()});
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
    Run(1.1);
    Press("UI/VoiceBar.prefab", "Corner/Microphone");
    EXPECT_FALSE(voice->GetMicrophoneEnable(false));
    EXPECT_FALSE(voice->GetMicrophoneEnable(true));
    Run(2.1);
    EXPECT_THAT(TakeRoomCalls(),
                testing::IsSupersetOf({"phoneroom_start K C 5 1", "phoneroom_mute_microphone 1"}));
    voice->SetMicrophoneEnable(true);
    voice->SetSpeakerEnable(false, true);
    PressOnCard("HangUp");
    EXPECT_FALSE(voice->GetMicrophoneEnable()) << "those around hear who thinks to be muted";
    EXPECT_TRUE(voice->GetMicrophoneEnable(true)) << "the next caller hears nobody";
    EXPECT_TRUE(voice->GetSpeakerEnable(true)) << "the next caller isn't heard";
    EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));
    EXPECT_THAT(TakeRoomCalls(), Contains("phoneroom_stop"));
    EXPECT_EQ(talks->CurrentState(), State::Closed);
    talks->CallPlayer(9, "Ann");
    EXPECT_THAT(TakeCalls(), Contains("world_phone_call 9")) << "from their talk, wherever they are";
}

TEST_F(TalkTest, WhoStandsBeforeABoardIsMeantAndNotTheBoard) {
    head->AddComponent<engine::Camera>();
    const auto camera = rig->AddComponent<MetaCore::PlayerThirdCamera>()->GetThirdCamera();
    rig->AddComponent<Telvo::VR::Vask::PlayerThirdCamera>();
    app.RunFrame();
    const engine::Vector2 middle = camera->PixelRectangle().Centre();
    const engine::Ray sight = camera->ScreenPointToRay(middle);
    SceneObject* board = SceneObject::Create("Board");
    board->Transform().SetPosition(sight.origin + sight.direction * 6);
    board->AddComponent<engine::BoxCollider>();
    int taps = 0;
    board->AddComponent<Hotfix::Tap>()->onTap += [&] { ++taps; };
    const auto tapAt = [&](engine::Vector3 position) {
        figure->Transform().SetPosition(position - engine::Vector3{0, 0.9f, 0});
        app.RunFrame();
        for (const auto phase : {engine::ui::TouchPhase::Began, engine::ui::TouchPhase::Ended}) {
            engine::Input::Get().Touch(3, phase, middle);
            Run(0.1);
        }
    };
    tapAt(sight.origin + sight.direction * 3);
    EXPECT_EQ(talks->CurrentState(), State::ShowingPlayer);
    EXPECT_EQ(taps, 0);
    PressOnCard("Close");
    tapAt(sight.origin + sight.direction * 9);
    EXPECT_EQ(talks->CurrentState(), State::Closed);
    EXPECT_EQ(taps, 1);
    // During a call, taps don't open another player's card. They reach the board behind the player.
    talks->CallPlayer(9, "Ann");
    tapAt(sight.origin + sight.direction * 3);
    EXPECT_EQ(taps, 2);
    Run(0.6);
    PressOnCard("HangUp");
    tapAt(sight.origin + sight.direction * 3);
    EXPECT_EQ(talks->CurrentState(), State::ShowingPlayer);
    EXPECT_EQ(taps, 2);
}

TEST_F(TalkTest, ALateAnswerToAnEarlierCallEndsNothing) {
    Tap();
    PressOnCard("Call");
    PressOnCard("HangUp");
    EXPECT_EQ(talks->CurrentState(), State::Calling) << "that was a double click";
    Run(0.6);
    PressOnCard("HangUp");
    Tap();
    PressOnCard("Call");
    library.Answer("world_phone_call", 3);
    EXPECT_EQ(talks->CurrentState(), State::Calling);
    library.Answer("world_phone_call", 3);
    EXPECT_EQ(talks->CurrentState(), State::Closed);
}

TEST_F(TalkTest, WhoIsBannedIsToldAndAsksAgainWithTheButton) {
    const auto sees = [&](const char* mark) {
        Run(0.3);
        return UI::UIManager::Instance()
            ->GetPanel("UI/VoiceBar.prefab")
            ->Owner()
            .Find(std::string("Corner/Microphone/") + mark)
            ->Active();
    };
    const auto press = [&] { Press("UI/VoiceBar.prefab", "Corner/Microphone"); };
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
    press();
    EXPECT_FALSE(sees("On")) << "there is no microphone";
    const auto plug = [&](std::vector<std::shared_ptr<engine::MicrophoneDevice>> devices) {
        engine::Microphone::SetDevices(std::move(devices));
        Run(2.2);
    };
    const auto microphone = std::make_shared<FakeMicrophone>();
    plug({microphone});
    EXPECT_FALSE(sees("On"));
    press();
    EXPECT_TRUE(sees("On"));
    // The microphone button must always show whether other players can hear the user, even when a microphone
    // is unplugged or plugged in again.
    plug({});
    EXPECT_FALSE(sees("On"));
    plug({microphone});
    EXPECT_TRUE(sees("On"));
    plug({});
    press();
    plug({microphone});
    EXPECT_FALSE(sees("On"));
    EXPECT_FALSE(voice->GetMicrophoneEnable());
    microphone->isTaken = true;
    plug({microphone});
    press();
    microphone->isTaken = false;
    Run(2.2);
    EXPECT_FALSE(sees("On")) << "open by itself, though it couldn't be had";
    press();

    app.bus.Post(Rtc::Topics::EndVoice);
    RequestVoice();
    GiveToken(1087);
    EXPECT_TRUE(sees("Forbidden"));
    EXPECT_FALSE(sees("On"));
    TakeCalls();
    press();
    Run(0.1);
    EXPECT_THAT(TakeCalls(), Contains("world_get_rtc_token"));
    GiveToken();
    rooms.Event("rtc_nearroom_set_event_callback", 100);
    EXPECT_FALSE(sees("Forbidden"));
    EXPECT_TRUE(sees("On"));
    Toasts();
    session->unForbidTime = 30;
    EXPECT_THAT(Toasts(), testing::ElementsAre("voice_banned")) << "who speaks doesn't look at the button";
}

TEST_F(TalkTest, TheCardOfWhoeverIsLeftBehindCloses) {
    const std::function<void()> partings[] = {
        [&] { Tell(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed); },
        [&] {
            SendNearby("arrDelIDs{nID:9 eType:Player}");
            Run(1);
        }};
    for (const auto& part : partings) {
        Tap();
        EXPECT_EQ(talks->CurrentState(), State::ShowingPlayer);
        part();
        EXPECT_EQ(talks->CurrentState(), State::Closed);
    }
}

TEST_F(TalkTest, ACallIsAcceptedOnceAndCanStillBeGivenUp) {
    const auto answer = [&] {
        library.Answer("world_phone_answer", 0,
                       Read<Rtc::Proto::SCMsgPhoneAnswerRes>("roomName:'C' chatToken:'K'"));
        AnswerCall("Accept");
        Run(2.1);
    };
    for (const bool givenUp : {false, true}) {
        Ring();
        PressOnCard("Accept");
        EXPECT_THAT(TakeCalls(), IsEmpty()) << "meant what was there before";
        Run(0.6);
        PressOnCard("Accept");
        UI::UIManager::Instance()
            ->GetPanel("UI/PersonCard.prefab")
            ->Owner()
            .Find("Card/Buttons/Accept")
            ->GetComponent<engine::ui::Button>()
            ->onClick.Raise();
        EXPECT_THAT(TakeCalls(), testing::ElementsAre("world_phone_answer 9 1 1"));
        if (givenUp) PressOnCard("HangUp");
        TakeRoomCalls();
        answer();
        EXPECT_EQ(talks->CurrentState(), givenUp ? State::Closed : State::Talking);
        EXPECT_THAT(TakeRoomCalls(), givenUp
                                         ? testing::Matcher<Lines>(Not(Contains("phoneroom_start K C 5 1")))
                                         : Contains("phoneroom_start K C 5 1"));
        // Signing out ends the call and closes the card.
        if (!givenUp) Tell(MetaCore::Message::CoreEventType::Logout);
        EXPECT_EQ(talks->CurrentState(), State::Closed);
        EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));
    }
}

TEST_F(TalkTest, BothSidesReadHowACallEndedWhoeverIsFirst) {
    using Event = MetaCore::Message::CoreEventType;
    const auto nobodyActs = [&] { Run(30.1); };
    const auto leaves = [&] {
        library.Event("world_set_phone_event_callback", 2,
                      Read<Rtc::Proto::SCMsgPhoneHungUpUpd>("msgHungUpObjID{nID:9}"));
    };
    const auto answers = [&](const char* how) { return [=, this] { AnswerCall(how); }; };
    const auto breaks = [&] { Tell(Event::Reconnecting); };
    const auto pauses = [&] {
        for (const bool paused : {true, false}) engine::Application::Get().SetPaused(paused);
    };
    const struct {
        State state;
        std::function<void()> ends;
        const char *toast, *told;
    } cases[] = {{State::Calling, nobodyActs, "call_unanswered", "world_phone_hang_up"},
                 {State::Calling, answers("TimeoutRefuse"), "call_unanswered", ""},
                 {State::Calling, answers("Refuse"), "call_refused", ""},
                 {State::Calling, answers("OnCalling"), "call_busy", ""},
                 {State::Calling, leaves, "call_unanswered", ""},
                 {State::Calling, breaks, "call_fails", ""},
                 {State::Calling, pauses, "call_ended", "world_phone_hang_up"},
                 {State::Ringing, nobodyActs, "Ann-called", "world_phone_answer 9 0 3"},
                 {State::Ringing, leaves, "Ann-called", ""},
                 {State::Ringing, breaks, "Ann-called", ""}};
    for (const auto& [state, ends, toast, told] : cases) {
        SCOPED_TRACE(std::string(toast) + " " + told);
        if (state == State::Ringing) {
            Ring();
        } else {
            Tap();
            PressOnCard("Call");
        }
        ASSERT_EQ(talks->CurrentState(), state);
        TakeCalls();
        ends();
        EXPECT_THAT(TakeCalls(), *told ? testing::Matcher<Lines>(Contains(told)) : IsEmpty());
        // The other player gives up at the same time.
        AnswerCall("TimeoutRefuse");
        leaves();
        EXPECT_EQ(talks->CurrentState(), State::Closed);
        EXPECT_THAT(Toasts(), testing::ElementsAre(toast));
    }

    // The caller may leave the user's space while the call is ringing, or come into it.
    Ring();
    SendNearby("arrDelIDs{nID:9 eType:Player}");
    nobodyActs();
    EXPECT_THAT(Toasts(), testing::ElementsAre("Ann-called"));
    const auto name = [] {
        const auto card = UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab");
        return card->Owner().Find("Card/Name")->GetComponent<engine::ui::Label>()->Text();
    };
    Ring();
    EXPECT_EQ(name(), "?");
    library.Answer("world_query_user_info", 0,
                   Read<QELBase::Proto::SCMsgQueryUserRes>("arrInfos{nRoleID:9 strName:'Ann'}"));
    EXPECT_EQ(name(), "Ann");
    SendNearby("arrAddOrUpdObjs{msgPlayer{" + Player(9, "Anne") + "}}");
    Run(1);
    EXPECT_EQ(name(), "Anne");
}

TEST_F(TalkTest, ACallCanBePressedOverAllWindowsAndTheyBesideIt) {
    const auto press = [&](const SceneObject* button) {
        ASSERT_TRUE(button);
        engine::Input& mouse = engine::Input::Get();
        const engine::Vector3 position = button->Transform().Position();
        mouse.MoveMouse({position.x, position.y});
        Run(0.05);
        mouse.PressButton();
        Run(0.05);
        mouse.ReleaseButton();
        Run(0.05);
    };
    Telvo::Vask::Internal::UI::Question question;
    int answers = 0;
    const auto ask = [&] { question.Ask("?", "", "", "", [&](bool) { ++answers; }); };
    ask();
    Ring();
    const auto isThere = [] { return bool(UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab")); };
    ASSERT_TRUE(app.RunUntil(isThere));
    Run(0.6);
    const SceneObject& card = UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab")->Owner();
    press(card.Find("Card/Buttons/Accept"));
    EXPECT_EQ(talks->CurrentState(), State::Connecting);
    press(&question->confirmBtn->Owner());
    EXPECT_EQ(answers, 1);
    ask();
    Run(0.2);
    press(card.Find("Card/Buttons/HangUp"));
    EXPECT_EQ(talks->CurrentState(), State::Closed);
    Tap();
    EXPECT_EQ(card.Parent()->Name(), "Interactive") << "who is only looked at lies over everything";
}

class HeadsetTalkTest : public TalkTest {
protected:
    HeadsetTalkTest() : TalkTest("headset") {}
};

TEST_F(HeadsetTalkTest, ACallStaysBeforeTheUserAndTheViews) {
    Ring();
    const auto isThere = [] { return bool(UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab")); };
    ASSERT_TRUE(app.RunUntil(isThere));
    const SceneObject& card = UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab")->Owner();
    engine::Transform& views = UI::UIManager::Instance()->Transform();
    engine::Transform& head = *Telvo::APPFramework::InputSDK::Player::Instance()->hmdTransform();
    for (const float turn : {90.0f, 0.0f}) {
        head.SetEuler({0, turn, 0});
        views.SetPosition(head.Position() + head.Forward() * 2);
        Run(0.1);
        const engine::Vector3 way = card.Transform().Position() - head.Position();
        EXPECT_LT(engine::Angle(way, head.Forward()), 1);
        EXPECT_LT(way.Length(), 2) << "the views cover it";
    }
}

}  // namespace Hotfix
