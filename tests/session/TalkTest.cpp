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

/// The call of the voice library with which the client joins a call's room: the room "C" with the token "K",
/// as player 5. Because of the 1, this doesn't mute the microphone.
constexpr const char* StartCallRoom = "phoneroom_start K C 5 1";
/// The calls of the world library that answer Ann. The last two numbers are whether the user accepts, and
/// the answer: 1 for "accepted", 3 for "not in time".
constexpr const char *AcceptAnn = "world_phone_answer 9 1 1", *MissAnn = "world_phone_answer 9 0 3";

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
        JoinNearRoom();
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

    void AnnCallsUser() {
        library.SendEvent("world_set_phone_event_callback", 0,
                          Read<Rtc::Proto::SCMsgPhoneCallUpd>("msgSrcObjID{nID:9}"));
    }
    void AnnCallsUserAndCardOpens() {
        AnnCallsUser();
        ASSERT_TRUE(
            app.RunUntil([] { return bool(UI::UIManager::Instance()->GetPanel("UI/PersonCard.prefab")); }));
        WaitUntilCardReacts();
    }
    void CallAnnFromCard() {
        TapAnn();
        PressOnCard("Call");
    }
    /// Ann accepts the user's call. The server tells its voice room, "C" with the token "K".
    void AnnAccepts() {
        library.Answer("world_phone_call", Success,
                       Read<Rtc::Proto::SCMsgPhoneCallRes>("roomName:'C' chatToken:'K'"));
        AnswerCall("Accept");
    }
    /// The client joins a call's voice room two seconds after the call has begun.
    void WaitUntilRoomIsJoined() { Run(2.1); }
    void AnnHangsUp() {
        library.SendEvent("world_set_phone_event_callback", 2,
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
    TapAnn();
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
    EXPECT_EQ(calls->CurrentState(), State::Closed);

    TapAnn();
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    AnnLeavesSpace();
    Run(1);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
}

TEST_F(TalkTest, TapReachesNearestObjectButPassesThroughPlayersDuringCall) {
    // Ann and a board are both in the middle of the screen. The board is 6 m away from the camera.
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
            engine::Input::Get().Touch(/*finger=*/3, phase, middle);
            Run(0.1);
        }
    };

    tapWithAnnAt(3);
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    EXPECT_EQ(tapsOnBoard, 0);
    PressOnCard("Close");

    tapWithAnnAt(9);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
    EXPECT_EQ(tapsOnBoard, 1);

    calls->CallPlayer(9, "Ann");
    tapWithAnnAt(3);
    EXPECT_EQ(tapsOnBoard, 2);

    WaitUntilCardReacts();
    PressOnCard("HangUp");
    tapWithAnnAt(3);
    EXPECT_EQ(calls->CurrentState(), State::ShowingPlayer);
    EXPECT_EQ(tapsOnBoard, 2);
}

// --- Calling somebody

TEST_F(TalkTest, CallsInBothDirectionsBecomeOneWithoutAnswer) {
    CallAnnFromCard();
    EXPECT_THAT(TakeWorldCalls(), Contains("world_phone_call 9"));
    // The server makes one call of both, so the client doesn't answer hers.
    AnnCallsUser();
    EXPECT_THAT(TakeWorldCalls(), IsEmpty());
    AnnAccepts();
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

    // The first response belongs to the first call.
    library.Answer("world_phone_call", Failure);
    EXPECT_EQ(calls->CurrentState(), State::Calling);
    library.Answer("world_phone_call", Failure);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
}

/// Ann has just accepted the user's call. The client hasn't joined the call's voice room yet.
class RunningCallTest : public TalkTest {
protected:
    void SetUp() override {
        CallAnnFromCard();
        AnnAccepts();
        ASSERT_EQ(calls->CurrentState(), State::Talking);
        TakeWorldCalls();
    }

    /// Arguments for RtcClient, which has separate settings for the call and for the space.
    static constexpr bool InCall = true, InSpace = false;
};

TEST_F(RunningCallTest, MicrophoneButtonAppliesToCallBeforeItsRoomIsJoined) {
    ConnectMicrophone();
    CloseLoadingScreen();
    // The client looks for microphones once a second.
    Run(1.1);
    Press("UI/VoiceBar.prefab", "Corner/Microphone");
    EXPECT_FALSE(voice->GetMicrophoneEnable(InCall));
    EXPECT_FALSE(voice->GetMicrophoneEnable(InSpace));

    WaitUntilRoomIsJoined();
    EXPECT_THAT(TakeRoomCalls(), testing::IsSupersetOf({StartCallRoom, "phoneroom_mute_microphone 1"}));
}

TEST_F(RunningCallTest, NextCallIsPossibleOnlyAfterHangingUp) {
    calls->CallPlayer(10, "Bo");
    EXPECT_THAT(TakeWorldCalls(), Not(Contains("world_phone_call 10")));

    WaitUntilRoomIsJoined();
    TakeRoomCalls();
    PressOnCard("HangUp");
    EXPECT_THAT(TakeWorldCalls(), Contains("world_phone_hang_up"));
    EXPECT_THAT(TakeRoomCalls(), Contains("phoneroom_stop"));
    EXPECT_EQ(calls->CurrentState(), State::Closed);

    calls->CallPlayer(10, "Bo");
    EXPECT_THAT(TakeWorldCalls(), Contains("world_phone_call 10"));
}

TEST_F(RunningCallTest, UserMutedInCallStaysMutedInSpaceButNotInNextCall) {
    WaitUntilRoomIsJoined();
    voice->SetMicrophoneEnable(true, InSpace);
    voice->SetMicrophoneEnable(false, InCall);
    voice->SetSpeakerEnable(false, InCall);

    PressOnCard("HangUp");

    // The user may not notice that the call has ended, so the people around mustn't hear them.
    EXPECT_FALSE(voice->GetMicrophoneEnable(InSpace));
    // These settings are for the next call.
    EXPECT_TRUE(voice->GetMicrophoneEnable(InCall));
    EXPECT_TRUE(voice->GetSpeakerEnable(InCall));
}

// --- Being called

TEST_F(TalkTest, DoubleClickAcceptsCallOnceAndEarlyClickDoesnt) {
    // The card has just appeared under the user's finger.
    AnnCallsUser();
    PressOnCard("Accept");
    EXPECT_THAT(TakeWorldCalls(), IsEmpty());

    // The button disappears after the first click, so the second one has to be raised directly.
    WaitUntilCardReacts();
    PressOnCard("Accept");
    Card().Find("Card/Buttons/Accept")->GetComponent<engine::ui::Button>()->onClick.Raise();
    EXPECT_THAT(TakeWorldCalls(), testing::ElementsAre(AcceptAnn));
}

TEST_F(TalkTest, AcceptedCallJoinsItsRoomUnlessUserHasHungUp) {
    const auto acceptCall = [&] {
        AnnCallsUserAndCardOpens();
        PressOnCard("Accept");
        TakeWorldCalls();
        TakeRoomCalls();
    };
    const auto answerWithRoom = [&] {
        library.Answer("world_phone_answer", Success,
                       Read<Rtc::Proto::SCMsgPhoneAnswerRes>("roomName:'C' chatToken:'K'"));
        AnswerCall("Accept");
        WaitUntilRoomIsJoined();
    };

    acceptCall();
    answerWithRoom();
    EXPECT_EQ(calls->CurrentState(), State::Talking);
    EXPECT_THAT(TakeRoomCalls(), Contains(StartCallRoom));

    // Signing out ends the call.
    SendCoreEvent(MetaCore::Message::CoreEventType::Logout);
    EXPECT_EQ(calls->CurrentState(), State::Closed);
    EXPECT_THAT(TakeWorldCalls(), Contains("world_phone_hang_up"));

    acceptCall();
    PressOnCard("HangUp");
    answerWithRoom();
    EXPECT_EQ(calls->CurrentState(), State::Closed);
    EXPECT_THAT(TakeRoomCalls(), Not(Contains(StartCallRoom)));
    EXPECT_THAT(TakeWorldCalls(), Contains("world_phone_hang_up"));
}

// --- Calls that nobody takes

TEST_F(TalkTest, UnansweredCallEndsWithOneToast) {
    const auto wait30Seconds = [&] { Run(30.1); };
    const auto answerWith = [&](const char* answer) { return [=, this] { AnswerCall(answer); }; };
    const auto annHangsUp = [&] { AnnHangsUp(); };
    const auto loseConnection = [&] { SendCoreEvent(MetaCore::Message::CoreEventType::Reconnecting); };
    const auto pauseApp = [&] {
        app.SetPaused(true);
        app.SetPaused(false);
    };
    // Calling: the user calls Ann. Ringing: Ann calls the user.
    constexpr auto Calling = State::Calling, Ringing = State::Ringing;
    const struct {
        State state;
        const char* end;
        std::function<void()> endCall;
        const char* toast;
        /// The client's request to the server; null if the server already knows that the call has ended.
        const char* request;
    } cases[] = {
        {Calling, "Ann doesn't react", wait30Seconds, "call_unanswered", "world_phone_hang_up"},
        {Calling, "Ann's client gives up", answerWith("TimeoutRefuse"), "call_unanswered", nullptr},
        {Calling, "Ann refuses", answerWith("Refuse"), "call_refused", nullptr},
        {Calling, "Ann is in a call", answerWith("OnCalling"), "call_busy", nullptr},
        {Calling, "Ann hangs up", annHangsUp, "call_unanswered", nullptr},
        {Calling, "the connection breaks", loseConnection, "call_fails", nullptr},
        {Calling, "the user leaves the app", pauseApp, "call_ended", "world_phone_hang_up"},
        {Ringing, "the user doesn't react", wait30Seconds, "Ann-called", MissAnn},
        {Ringing, "Ann gives up", annHangsUp, "Ann-called", nullptr},
        {Ringing, "the connection breaks", loseConnection, "Ann-called", nullptr},
    };
    for (const auto& [state, end, endCall, toast, request] : cases) {
        SCOPED_TRACE(end);
        state == Calling ? CallAnnFromCard() : AnnCallsUser();
        ASSERT_EQ(calls->CurrentState(), state);
        TakeWorldCalls();

        endCall();
        const Lines requests = TakeWorldCalls();
        if (request)
            EXPECT_THAT(requests, Contains(request));
        else
            EXPECT_THAT(requests, IsEmpty());

        // Ann's side ends the call at the same time. That changes nothing.
        AnswerCall("TimeoutRefuse");
        AnnHangsUp();
        EXPECT_EQ(calls->CurrentState(), State::Closed);
        EXPECT_THAT(WaitForToasts(), testing::ElementsAre(toast));
    }
}

TEST_F(TalkTest, CallerIsNamedInsideAndOutsideSpace) {
    const auto shownName = [] { return Card().Find("Card/Name")->GetComponent<engine::ui::Label>()->Text(); };

    // Ann leaves the space while she's calling. After 30 seconds, the toast about the missed call still has
    // her name.
    AnnCallsUserAndCardOpens();
    AnnLeavesSpace();
    Run(30.1);
    EXPECT_THAT(WaitForToasts(), testing::ElementsAre("Ann-called"));

    // She calls from another space. The client has to ask the server for her name, and shows "?" until then.
    AnnCallsUser();
    EXPECT_EQ(shownName(), "?");
    library.Answer("world_query_user_info", Success,
                   Read<QELBase::Proto::SCMsgQueryUserRes>("arrInfos{nRoleID:9 strName:'Ann'}"));
    EXPECT_EQ(shownName(), "Ann");

    // She enters the user's space with a new name.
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
    // The window with this question covers the screen, and blocks everything below it.
    Telvo::Vask::Internal::UI::Question window;
    int answers = 0;
    const auto openWindow = [&] { window.Ask("Really?", "", "", "", [&](bool) { ++answers; }); };

    openWindow();
    AnnCallsUserAndCardOpens();
    click(Card().Find("Card/Buttons/Accept"));
    EXPECT_EQ(calls->CurrentState(), State::Connecting);
    click(&window->confirmBtn->Owner());
    EXPECT_EQ(answers, 1);

    // A window that opens during the call doesn't cover the card either.
    openWindow();
    Run(0.2);
    click(Card().Find("Card/Buttons/HangUp"));
    EXPECT_EQ(calls->CurrentState(), State::Closed);

    // Without a call, the card is in the layer below the windows.
    TapAnn();
    EXPECT_EQ(Card().Parent()->Name(), "Interactive");
}

class HeadsetTalkTest : public TalkTest {
protected:
    HeadsetTalkTest() : TalkTest("headset") {}
};

TEST_F(HeadsetTalkTest, CallStaysInFrontOfUserAndOtherPanels) {
    AnnCallsUserAndCardOpens();
    engine::Transform& otherPanels = UI::UIManager::Instance()->Transform();
    engine::Transform& userHead = *Telvo::APPFramework::InputSDK::Player::Instance()->hmdTransform();
    for (const float headTurn : {90.0f, 0.0f}) {
        userHead.SetEuler({0, headTurn, 0});
        constexpr float MetresToPanels = 2;
        otherPanels.SetPosition(userHead.Position() + userHead.Forward() * MetresToPanels);
        Run(0.1);

        const engine::Vector3 wayToCard = Card().Transform().Position() - userHead.Position();
        EXPECT_LT(engine::Angle(wayToCard, userHead.Forward()), 1);
        EXPECT_LT(wayToCard.Length(), MetresToPanels);
    }
}

/// The voice bar's button for the microphone, which must always show whether other players can hear the user.
class MicrophoneButtonTest : public TalkTest {
protected:
    void SetUp() override { CloseLoadingScreen(); }

    void PressButton() {
        Press("UI/VoiceBar.prefab", "Corner/Microphone");
        Run(0.3);
    }
    static bool IsOn() { return HasMark("On"); }
    static bool IsForbidden() { return HasMark("Forbidden"); }
    /// Connects these microphones instead of the present ones, and waits until the client has noticed that.
    void Connect(std::vector<std::shared_ptr<engine::MicrophoneDevice>> devices) {
        engine::Microphone::SetDevices(std::move(devices));
        Run(2.5);
    }

    std::shared_ptr<FakeMicrophone> microphone = std::make_shared<FakeMicrophone>();

private:
    static bool HasMark(const char* mark) {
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
    EXPECT_FALSE(IsOn());
    Connect({microphone});
    EXPECT_FALSE(IsOn());
    PressButton();
    EXPECT_TRUE(IsOn());

    // The microphone is unplugged for a while.
    Connect({});
    EXPECT_FALSE(IsOn());
    Connect({microphone});
    EXPECT_TRUE(IsOn());

    // The user switches the microphone off while it's unplugged.
    Connect({});
    PressButton();
    Connect({microphone});
    EXPECT_FALSE(IsOn());
    EXPECT_FALSE(voice->GetMicrophoneEnable());

    // While another program uses the microphone, a press has no effect either.
    microphone->isTaken = true;
    Connect({microphone});
    PressButton();
    microphone->isTaken = false;
    Run(2.5);
    EXPECT_FALSE(IsOn());
    PressButton();
    EXPECT_TRUE(IsOn());
}

TEST_F(MicrophoneButtonTest, PressAfterBanFromVoiceRoomTriesToJoinAgain) {
    Connect({microphone});
    PressButton();

    // The user leaves the voice room and wants to join it again, but has been banned meanwhile.
    constexpr int32_t Banned = 1087;
    app.bus.Post(Rtc::Topics::EndVoice);
    RequestVoice();
    GiveToken(Banned);
    Run(0.3);
    EXPECT_TRUE(IsForbidden());
    EXPECT_FALSE(IsOn());

    TakeWorldCalls();
    PressButton();
    EXPECT_THAT(TakeWorldCalls(), Contains("world_get_rtc_token"));

    // The ban is over, so the user gets into the room.
    GiveToken();
    ReportRoomJoined();
    Run(0.3);
    EXPECT_FALSE(IsForbidden());
    EXPECT_TRUE(IsOn());
}

TEST_F(MicrophoneButtonTest, BanOnSpeakingCausesToast) {
    Connect({microphone});
    PressButton();
    WaitForToasts();

    // A ban of 30 seconds begins.
    session->unForbidTime = 30;
    EXPECT_THAT(WaitForToasts(), testing::ElementsAre("voice_banned"));
}

}  // namespace Hotfix
