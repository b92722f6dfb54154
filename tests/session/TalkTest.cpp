#include "client/backend/Assembly.h"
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

/// A space on a phone, in which Ann stands near the user. Her id is 9. Before each test, there is no call, no
/// card is open, and no microphone is connected. The user has joined the space's voice room.
class TalkTest : public PanelTest {
protected:
    explicit TalkTest(const std::string& profile = "phone") : PanelTest(profile) {
        session->SetCurrentState(MetaCore::NetworkManager::State::EnterSpace);
        session->onCustomInstantiatePlayerAvatar = [this](uint64_t, const auto& answer) {
            ann = SceneObject::Create("Ann");
            ann->AddComponent<MetaCore::NetworkAvatar>();
            answer(ann);
        };
        // The card requests portraits from the back end.
        Telvo::APPFramework::ServiceManager::RegisterServiceByAssembly(RestApi::BackendServices());
        Telvo::Vask::Internal::UI::RegisterEntryWindows();
        Boot::OpenBoot(engine::SceneMode::Additive, [](const std::string& name) { return name == "VaskUI"; });
        MetaCore::Localization::LoadCSV("KEY=zh\ncall_missed={0}-called\ncall_somebody=?\n");
        boot->AddComponent<Contacts>();
        calls = boot->AddComponent<Calls>();
        boot->AddComponent<VoiceBar>();
        SendNearby("arrAddOrUpdObjs{msgPlayer{" + PlayerFields(9, "Ann") + "}}");
        Join();
    }
    void TearDown() override {
        engine::Microphone::SetDevices({});
        PanelTest::TearDown();
    }

    // --- The card, which shows a tapped player or a call

    void TapAnn() { ann->GetComponentBelow<Tap>()->onTap.Raise(); }
    /// Waits until the card has this button, and presses it.
    void PressOnCard(const std::string& button) { Press("UI/PersonCard.prefab", "Card/Buttons/" + button); }
    static SceneObject& Card() {
        return UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab")->Owner();
    }
    /// When a call changes the card, presses in the next half second are ignored: they may have been meant
    /// for the buttons that were there before.
    void WaitUntilCardReacts() { Run(0.6); }

    // --- Calls

    /// Ann calls the user.
    void Ring() {
        library.Event("world_set_phone_event_callback", 0,
                      Read<Rtc::Proto::SCMsgPhoneCallUpd>("msgSrcObjID{nID:9}"));
    }
    void RingAndWaitForCard() {
        Ring();
        ASSERT_TRUE(
            app.RunUntil([] { return bool(UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab")); }));
        WaitUntilCardReacts();
    }
    void CallAnnFromCard() {
        TapAnn();
        PressOnCard("Call");
    }
    /// Ann hangs up.
    void AnnHangsUp() {
        library.Event("world_set_phone_event_callback", 2,
                      Read<Rtc::Proto::SCMsgPhoneHungUpUpd>("msgHungUpObjID{nID:9}"));
    }
    void AnnLeavesSpace() { SendNearby("arrDelIDs{nID:9 eType:Player}"); }

    /// Ann's figure.
    SceneObject* ann = nullptr;
    Calls* calls;
};

// --- The card of a tapped player

TEST_F(TalkTest, TappedPlayerCanBeMuted) {
    TapAnn();
    PressOnCard("Mute");
    EXPECT_TRUE(settings->GetMuteUser(9));
}

TEST_F(TalkTest, CardClosesWhenUserOrPlayerLeaves) {
    // The user enters another space.
    TapAnn();
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    Tell(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
    EXPECT_EQ(calls->CurrentState(), State::Closed);

    // Ann leaves.
    TapAnn();
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    AnnLeavesSpace();
    Run(1);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
}

TEST_F(TalkTest, TapReachesWhatIsInFrontButPassesPlayersDuringCall) {
    // Ann and a board that can be tapped are both in the middle of the screen. The board is 6 m away from the
    // camera.
    head->AddComponent<engine::Camera>();
    const auto camera = rig->AddComponent<MetaCore::PlayerThirdCamera>()->GetThirdCamera();
    rig->AddComponent<Telvo::VR::Vask::PlayerThirdCamera>();
    app.RunFrame();
    const engine::Vector2 middle = camera->PixelRectangle().Centre();
    const engine::Ray sight = camera->ScreenPointToRay(middle);
    SceneObject* board = SceneObject::Create("Board");
    board->Transform().SetPosition(sight.origin + sight.direction * 6);
    board->AddComponent<engine::BoxCollider>();
    int tapsOnBoard = 0;
    board->AddComponent<Tap>()->onTap += [&] { ++tapsOnBoard; };
    const auto tapWithAnnAt = [&](float metres) {
        // Her middle is 0.9 m above her feet.
        ann->Transform().SetPosition(sight.origin + sight.direction * metres - engine::Vector3{0, 0.9f, 0});
        app.RunFrame();
        for (const auto phase : {engine::ui::TouchPhase::Began, engine::ui::TouchPhase::Ended}) {
            engine::Input::Get().Touch(3, phase, middle);
            Run(0.1);
        }
    };

    // Ann is in front of the board.
    tapWithAnnAt(3);
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    EXPECT_EQ(tapsOnBoard, 0);
    PressOnCard("Close");

    // Ann is behind the board.
    tapWithAnnAt(9);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
    EXPECT_EQ(tapsOnBoard, 1);

    // During a call, no other card can open, so the tap goes through Ann.
    calls->CallPlayer(9, "Ann");
    tapWithAnnAt(3);
    EXPECT_EQ(tapsOnBoard, 2);

    // After the call, it reaches her again.
    WaitUntilCardReacts();
    PressOnCard("HangUp");
    tapWithAnnAt(3);
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    EXPECT_EQ(tapsOnBoard, 2);
}

// --- Calling somebody

TEST_F(TalkTest, MutualCallsAreConnectedWithoutAnswer) {
    CallAnnFromCard();
    EXPECT_THAT(TakeCalls(), Contains("world_phone_call 9"));

    // Ann calls the user at the same moment. The server merges the two calls into one.
    Ring();
    EXPECT_THAT(TakeCalls(), IsEmpty());
    library.Answer("world_phone_call", 0, Read<Rtc::Proto::SCMsgPhoneCallRes>("roomName:'C' chatToken:'K'"));
    AnswerCall("Accept");
    EXPECT_EQ(calls->CurrentState(), State::Talking);
}

TEST_F(TalkTest, DoubleClickOnCallButtonDoesntHangUp) {
    // After the first click, the button to hang up appears in the same place.
    CallAnnFromCard();
    PressOnCard("HangUp");
    EXPECT_EQ(calls->CurrentState(), State::Calling);
}

TEST_F(TalkTest, LateResponseToEarlierCallDoesntEndNewOne) {
    CallAnnFromCard();
    WaitUntilCardReacts();
    PressOnCard("HangUp");
    CallAnnFromCard();

    // The server refuses the first call, and then the second one.
    library.Answer("world_phone_call", 3);
    EXPECT_EQ(calls->CurrentState(), State::Calling);
    library.Answer("world_phone_call", 3);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
}

/// Ann has just accepted the user's call. The client joins the call's voice room two seconds later: room "C",
/// with the token "K".
class RunningCallTest : public TalkTest {
protected:
    void SetUp() override {
        CallAnnFromCard();
        library.Answer("world_phone_call", 0,
                       Read<Rtc::Proto::SCMsgPhoneCallRes>("roomName:'C' chatToken:'K'"));
        AnswerCall("Accept");
        ASSERT_EQ(calls->CurrentState(), State::Talking);
        TakeCalls();
    }
};

TEST_F(RunningCallTest, MicrophoneButtonAppliesToCallBeforeItsRoomIsJoined) {
    ConnectMicrophone();
    app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true);
    Run(1.1);

    // The microphone is on for the call, and off for the space. Now it's off for both.
    Press("UI/VoiceBar.prefab", "Corner/Microphone");
    EXPECT_FALSE(voice->GetMicrophoneEnable(/*isPhone=*/false));
    EXPECT_FALSE(voice->GetMicrophoneEnable(/*isPhone=*/true));

    Run(2.1);
    EXPECT_THAT(TakeRoomCalls(),
                testing::IsSupersetOf({"phoneroom_start K C 5 1", "phoneroom_mute_microphone 1"}));
}

TEST_F(RunningCallTest, NextCallIsPossibleOnlyAfterHangingUp) {
    calls->CallPlayer(10, "Bo");
    EXPECT_THAT(TakeCalls(), Not(Contains("world_phone_call 10")));
    Run(2.1);
    TakeRoomCalls();

    PressOnCard("HangUp");
    EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));
    EXPECT_THAT(TakeRoomCalls(), Contains("phoneroom_stop"));
    EXPECT_EQ(calls->CurrentState(), State::Closed);

    // A player can also be called from the conversation with them, without a card.
    calls->CallPlayer(9, "Ann");
    EXPECT_THAT(TakeCalls(), Contains("world_phone_call 9"));
}

TEST_F(RunningCallTest, UserMutedInCallStaysMutedInSpaceButNotInNextCall) {
    Run(2.1);
    voice->SetMicrophoneEnable(false, /*isPhone=*/true);
    voice->SetSpeakerEnable(false, /*isPhone=*/true);
    voice->SetMicrophoneEnable(true, /*isPhone=*/false);

    PressOnCard("HangUp");

    // The user may not notice that the call has ended, so the people around mustn't hear them.
    EXPECT_FALSE(voice->GetMicrophoneEnable(/*isPhone=*/false));
    // In the next call, both sides must hear each other.
    EXPECT_TRUE(voice->GetMicrophoneEnable(/*isPhone=*/true));
    EXPECT_TRUE(voice->GetSpeakerEnable(/*isPhone=*/true));
}

// --- Being called

TEST_F(TalkTest, DoubleClickAcceptsCallOnce) {
    // The card has just appeared under the user's finger.
    Ring();
    PressOnCard("Accept");
    EXPECT_THAT(TakeCalls(), IsEmpty());

    // The second click comes after the button has disappeared, so press it directly.
    WaitUntilCardReacts();
    PressOnCard("Accept");
    Card().Find("Card/Buttons/Accept")->GetComponent<engine::ui::Button>()->onClick.Raise();
    // The caller is 9. The first 1 means that the call is accepted, and the second one says the same as a
    // status.
    EXPECT_THAT(TakeCalls(), testing::ElementsAre("world_phone_answer 9 1 1"));
}

TEST_F(TalkTest, AcceptedCallJoinsItsRoomUnlessUserHasHungUp) {
    const auto acceptCall = [&] {
        RingAndWaitForCard();
        PressOnCard("Accept");
        TakeCalls();
        TakeRoomCalls();
    };
    // The server tells the call's voice room, "C" with the token "K". The client joins it two seconds later.
    const auto answerWithRoom = [&] {
        library.Answer("world_phone_answer", 0,
                       Read<Rtc::Proto::SCMsgPhoneAnswerRes>("roomName:'C' chatToken:'K'"));
        AnswerCall("Accept");
        Run(2.1);
    };

    // The first call lasts until the user signs out.
    acceptCall();
    answerWithRoom();
    EXPECT_EQ(calls->CurrentState(), State::Talking);
    EXPECT_THAT(TakeRoomCalls(), Contains("phoneroom_start K C 5 1"));
    Tell(MetaCore::Message::CoreEventType::Logout);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
    EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));

    // The user hangs up the second call before the server has told its room.
    acceptCall();
    PressOnCard("HangUp");
    answerWithRoom();
    EXPECT_EQ(calls->CurrentState(), State::Closed);
    EXPECT_THAT(TakeRoomCalls(), Not(Contains("phoneroom_start K C 5 1")));
    EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));
}

// --- Calls that nobody takes

TEST_F(TalkTest, UnansweredCallEndsWithOneToast) {
    // A call may ring for 30 seconds.
    const auto waitForTimeout = [&] { Run(30.1); };
    const auto answerWith = [&](const char* answer) { return [=, this] { AnswerCall(answer); }; };
    const auto annHangsUp = [&] { AnnHangsUp(); };
    const auto loseConnection = [&] { Tell(MetaCore::Message::CoreEventType::Reconnecting); };
    const auto pauseApp = [&] {
        app.SetPaused(true);
        app.SetPaused(false);
    };
    const struct {
        const char* description;
        /// Calling: the user calls Ann. Ringing: Ann calls the user.
        State state;
        std::function<void()> endCall;
        /// What the user reads, and what the server is told, if anything.
        const char *toast, *serverCall;
    } cases[] = {
        {"Ann doesn't react", State::Calling, waitForTimeout, "call_unanswered", "world_phone_hang_up"},
        {"Ann's client gives up", State::Calling, answerWith("TimeoutRefuse"), "call_unanswered", ""},
        {"Ann refuses", State::Calling, answerWith("Refuse"), "call_refused", ""},
        {"Ann is in a call", State::Calling, answerWith("OnCalling"), "call_busy", ""},
        {"Ann hangs up", State::Calling, annHangsUp, "call_unanswered", ""},
        {"the connection breaks", State::Calling, loseConnection, "call_fails", ""},
        {"the user leaves the app", State::Calling, pauseApp, "call_ended", "world_phone_hang_up"},
        // The 0 means that the call isn't accepted, and the 3 that its time is over.
        {"the user doesn't react", State::Ringing, waitForTimeout, "Ann-called", "world_phone_answer 9 0 3"},
        {"Ann gives up", State::Ringing, annHangsUp, "Ann-called", ""},
        {"the connection breaks", State::Ringing, loseConnection, "Ann-called", ""},
    };
    for (const auto& [description, state, endCall, toast, serverCall] : cases) {
        SCOPED_TRACE(description);
        if (state == State::Ringing)
            Ring();
        else
            CallAnnFromCard();
        ASSERT_EQ(calls->CurrentState(), state);
        TakeCalls();

        endCall();
        const Lines serverCalls = TakeCalls();
        if (*serverCall)
            EXPECT_THAT(serverCalls, Contains(serverCall));
        else
            EXPECT_THAT(serverCalls, IsEmpty());

        // Ann's side ends the call at the same time. That changes nothing.
        AnswerCall("TimeoutRefuse");
        AnnHangsUp();
        EXPECT_EQ(calls->CurrentState(), State::Closed);
        EXPECT_THAT(WaitForToasts(), testing::ElementsAre(toast));
    }
}

TEST_F(TalkTest, CallerIsNamedAsFarAsClientKnowsThem) {
    const auto shownName = [] { return Card().Find("Card/Name")->GetComponent<engine::ui::Label>()->Text(); };

    // Ann leaves the space while she's calling. The toast about the missed call still has her name.
    RingAndWaitForCard();
    AnnLeavesSpace();
    Run(30.1);
    EXPECT_THAT(WaitForToasts(), testing::ElementsAre("Ann-called"));

    // She calls again, from another space. The client has to ask the server for her name.
    Ring();
    EXPECT_EQ(shownName(), "?");
    library.Answer("world_query_user_info", 0,
                   Read<QELBase::Proto::SCMsgQueryUserRes>("arrInfos{nRoleID:9 strName:'Ann'}"));
    EXPECT_EQ(shownName(), "Ann");

    // She comes into the user's space, and has another name now.
    SendNearby("arrAddOrUpdObjs{msgPlayer{" + PlayerFields(9, "Anne") + "}}");
    Run(1);
    EXPECT_EQ(shownName(), "Anne");
}

// --- Calls and other windows

TEST_F(TalkTest, CallAndWindowCanBothBeClicked) {
    const auto click = [&](const SceneObject* button) {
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
    // A question covers the screen. Its window blocks everything below it.
    Telvo::Vask::Internal::UI::Question question;
    int answers = 0;
    const auto ask = [&] { question.Ask("?", "", "", "", [&](bool) { ++answers; }); };
    ask();

    RingAndWaitForCard();
    click(Card().Find("Card/Buttons/Accept"));
    EXPECT_EQ(calls->CurrentState(), State::Connecting);
    click(&question->confirmBtn->Owner());
    EXPECT_EQ(answers, 1);

    // A question that is asked during the call doesn't cover the card either.
    ask();
    Run(0.2);
    click(Card().Find("Card/Buttons/HangUp"));
    EXPECT_EQ(calls->CurrentState(), State::Closed);

    // Without a call, the card is no longer above all windows.
    TapAnn();
    EXPECT_EQ(Card().Parent()->Name(), "Interactive");
}

class HeadsetTalkTest : public TalkTest {
protected:
    HeadsetTalkTest() : TalkTest("headset") {}
};

TEST_F(HeadsetTalkTest, CallStaysInFrontOfUserAndOtherPanels) {
    RingAndWaitForCard();
    engine::Transform& otherPanels = UI::UIManager::Instance()->Transform();
    engine::Transform& userHead = *Telvo::APPFramework::InputSDK::Player::Instance()->hmdTransform();
    for (const float degrees : {90.0f, 0.0f}) {
        // The user turns the head. The other panels are 2 m away.
        userHead.SetEuler({0, degrees, 0});
        otherPanels.SetPosition(userHead.Position() + userHead.Forward() * 2);
        Run(0.1);

        const engine::Vector3 wayToCard = Card().Transform().Position() - userHead.Position();
        EXPECT_LT(engine::Angle(wayToCard, userHead.Forward()), 1);
        EXPECT_LT(wayToCard.Length(), 2);
    }
}

/// The voice bar's button for the microphone, which must always show whether other players can hear the user.
class MicrophoneButtonTest : public TalkTest {
protected:
    void SetUp() override { app.bus.Post(Loading::LoadingMessages::OnLoadingPanelEnd, true); }

    void PressButton() { Press("UI/VoiceBar.prefab", "Corner/Microphone"); }
    bool RunAndIsOn() { return RunAndShows("On"); }
    bool RunAndIsForbidden() { return RunAndShows("Forbidden"); }
    /// Connects these microphones instead of the present ones, and waits until the client has noticed that.
    /// It looks for them once a second.
    void Connect(std::vector<std::shared_ptr<engine::MicrophoneDevice>> devices) {
        engine::Microphone::SetDevices(std::move(devices));
        Run(2.2);
    }

    std::shared_ptr<FakeMicrophone> microphone = std::make_shared<FakeMicrophone>();

private:
    bool RunAndShows(const char* mark) {
        Run(0.3);
        return UI::UIManager::Instance()
            ->GetPanel("UI/VoiceBar.prefab")
            ->Owner()
            .Find(std::string("Corner/Microphone/") + mark)
            ->Active();
    }
};

TEST_F(MicrophoneButtonTest, ButtonIsOnlyOnWhileMicrophoneRecords) {
    // Without a microphone, a press has no effect, not even when one is connected later.
    PressButton();
    EXPECT_FALSE(RunAndIsOn());
    Connect({microphone});
    EXPECT_FALSE(RunAndIsOn());
    PressButton();
    EXPECT_TRUE(RunAndIsOn());

    // The microphone is unplugged for a while.
    Connect({});
    EXPECT_FALSE(RunAndIsOn());
    Connect({microphone});
    EXPECT_TRUE(RunAndIsOn());

    // The user switches the microphone off while it's unplugged.
    Connect({});
    PressButton();
    Connect({microphone});
    EXPECT_FALSE(RunAndIsOn());
    EXPECT_FALSE(voice->GetMicrophoneEnable());

    // Another program uses the microphone when the user presses the button. Later, it's free again, but
    // doesn't start by itself.
    microphone->isTaken = true;
    Connect({microphone});
    PressButton();
    microphone->isTaken = false;
    Run(2.2);
    EXPECT_FALSE(RunAndIsOn());
    PressButton();
    EXPECT_TRUE(RunAndIsOn());
}

TEST_F(MicrophoneButtonTest, PressAfterBanFromVoiceRoomTriesToJoinAgain) {
    Connect({microphone});
    PressButton();

    // The server refuses to let the user into the voice room.
    constexpr int32_t Banned = 1087;
    app.bus.Post(Rtc::Topics::EndVoice);
    RequestVoice();
    GiveToken(Banned);
    EXPECT_TRUE(RunAndIsForbidden());
    EXPECT_FALSE(RunAndIsOn());

    TakeCalls();
    PressButton();
    Run(0.1);
    EXPECT_THAT(TakeCalls(), Contains("world_get_rtc_token"));

    // The ban is over, and the user joins the room.
    GiveToken();
    rooms.Event("rtc_nearroom_set_event_callback", 100);
    EXPECT_FALSE(RunAndIsForbidden());
    EXPECT_TRUE(RunAndIsOn());
}

TEST_F(MicrophoneButtonTest, BanOnSpeakingCausesToast) {
    // While speaking, the user doesn't look at the button.
    Connect({microphone});
    PressButton();
    WaitForToasts();

    session->unForbidTime = 30;
    EXPECT_THAT(WaitForToasts(), testing::ElementsAre("voice_banned"));
}

}  // namespace Hotfix
