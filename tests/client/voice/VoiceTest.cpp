#include <cmath>

#include "client/player/camera/PlayerThirdCamera.h"
#include "client/voice/Ears.h"
#include "client/voice/RtcHandlers.h"
#include "client/voice/RtcSubscribeManager.h"
#include "engine/audio/AudioSource.h"
#include "engine/device/Preferences.h"
#include "tests/client/voice/VoiceTest.h"

namespace Telvo::Zuzi::QEL::Rtc {
namespace {

using engine::Vector3;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

/// Matches the line that the client logs when the near room releases the microphone.
const auto IsMicrophoneReleased = testing::EndsWith("StopRecord type=RecordTypeRtcNearby flags=0");

/// Statuses of refused requests, as the server sends them.
constexpr int32_t UserIsBanned = 1087, DatabaseError = 1011;

// ---- The near room

TEST_F(VoiceTest, FirstStartVoiceMessageDecidesAboutTheMicrophone) {
    RequestVoice(/*enableMic=*/false);
    EXPECT_THAT(TakeCalls(), Contains("world_get_rtc_token"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_start T R 5 1", "nearroom_mute_microphone 1",
                                             "nearroom_mute_speaker 0"));
    // When the room has been joined, the client sends the same settings again.
    ReportRoomJoined();
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 1", "nearroom_mute_speaker 0"));

    // Another message asks for the microphone, but the room has been joined without it.
    RequestVoice(/*enableMic=*/true);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    EXPECT_TRUE(voice->needEnableMic);
    EXPECT_FALSE(voice->GetMicrophoneEnable());
}

TEST_F(VoiceTest, NearRoomHasItsOwnMicrophoneAndSpeakerSettings) {
    JoinNearRoom();
    // By default, the first function sets the near room's microphone, but the second one the calls' speaker.
    voice->SetMicrophoneEnable(true);
    voice->SetSpeakerEnable(false);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 0"));

    // In spite of its name, this function mutes the other players. The messages undo both settings.
    voice->EnableNearVolume();
    app.bus.Post(Topics::EnableSpeaker, true);
    app.bus.Post(Topics::EnableMic, false);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_speaker 1", "nearroom_mute_speaker 0",
                                             "nearroom_mute_microphone 1"));
}

TEST_F(VoiceTest, BackgroundSoundsFollowTheUserAndEndWithTheNearRoom) {
    JoinNearRoom();
    // GiveToken() has also given the background room: its token is "B", and its levels are 3 and 4.
    voice->LoginBgRoom();
    EXPECT_THAT(TakeRoomCalls(),
                ElementsAre("bgroom_set_converter_args 3 4", "bgroom_start B S 5", "bgroom_enable_bgm 1"));

    // Both rooms get the position once a second. The first one was sent when the near room was joined.
    head->Transform().SetPosition({1.9f, 0, -2.9f});
    Run(3);
    EXPECT_EQ(rooms.Count("rtc_nearroom_publish_stream_position"), rooms.Count("rtc_bgroom_update_bg_sound"));
    EXPECT_THAT(rooms.Count("rtc_nearroom_publish_stream_position"),
                testing::AllOf(testing::Ge(3), testing::Le(4)));

    app.bus.Post(Topics::EndVoice);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("bgroom_enable_bgm 0", "bgroom_stop", "nearroom_stop"));
}

TEST_F(VoiceTest, TokenRequestIsRepeatedUntilItIsAnsweredOrGivenUp) {
    // There is a request every five seconds.
    RequestVoice();
    Run(4.8);
    EXPECT_EQ(TakeCalls().size(), 1u);
    Run(0.5);
    EXPECT_EQ(TakeCalls().size(), 1u) << "there must be a second request";

    // The response to the first request arrives late, and then the one to the second.
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_start T R 5 1"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    app.bus.Post(Topics::EndVoice);
    TakeRoomCalls();

    // A token that arrives after EndVoice is ignored.
    RequestVoice();
    app.bus.Post(Topics::EndVoice);
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Not(Contains("nearroom_start T R 5 1")));

    // Without any response, the client repeats this request ten times, whatever came before. Then it releases
    // the microphone.
    RequestVoice();
    TakeCalls();
    Run(70);
    EXPECT_EQ(TakeCalls().size(), 10u);
    EXPECT_THAT(trace.back(), IsMicrophoneReleased);
    library.AnswerAll(3);
}

TEST_F(VoiceTest, RoomThatDoesNotRespondIsJoinedAgainWithANewToken) {
    RequestVoice();
    GiveToken();
    TakeRoomCalls();
    TakeCalls();

    // The client waits 15 seconds for the room.
    Run(14.5);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    Run(1);
    EXPECT_THAT(TakeCalls(), ElementsAre("world_get_rtc_token"));
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));

    // This time, the room responds.
    GiveToken();
    ReportRoomJoined();
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_start T R 5 1"));
    Run(20);
    EXPECT_THAT(TakeCalls(), IsEmpty());
}

TEST_F(VoiceTest, RefusedTokenRequestReleasesTheMicrophoneAndIsNotRepeated) {
    for (const int32_t status : {UserIsBanned, DatabaseError}) {
        SCOPED_TRACE(status);
        RequestVoice();
        GiveToken(status);
        EXPECT_THAT(TakeRoomCalls(), IsEmpty());
        EXPECT_EQ(TakeHeard(), status == UserIsBanned ? Lines{"banned"} : Lines{});
        EXPECT_THAT(trace.back(), IsMicrophoneReleased);
        Run(12);
        EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    }
    EXPECT_TRUE(settings->voiceUserBan);
}

TEST_F(VoiceTest, MicrophoneStaysOpenIfAListenerRequestsVoiceWhenTheUserIsBanned) {
    app.bus.Subscribe(
        Topics::VoiceUserBan, [this] { voice->StartVoice(); }, true);
    RequestVoice();
    trace.clear();
    GiveToken(UserIsBanned);
    EXPECT_THAT(trace, Not(Contains(IsMicrophoneReleased)));
}

TEST_F(VoiceTest, OnlyMessagesWithForbiddenWordsAreReported) {
    JoinNearRoom();
    const auto sendRoomMessage = [&](const std::string& text) {
        const FakeRooms::Heard& listener = rooms.Callback("rtc_nearroom_set_message_callback");
        reinterpret_cast<rtc_message_cb>(listener.callback)(library.Buffer(text), int32_t(text.size()),
                                                            listener.host);
    };
    for (const char* harmless : {// No object
                                 "", "x", "[]",
                                 // No words, or an invalid list
                                 R"({"type":"audio"})", R"({"type":"audio","result":{"words":[]}})",
                                 R"({"type":"audio","result":5})",
                                 // Words that weren't spoken
                                 R"({"type":"text","result":{"words":["x"]}})"})
        sendRoomMessage(harmless);
    EXPECT_THAT(TakeCalls(), IsEmpty());

    const std::string report = R"({"type":"audio","result":{"words":["secret"]}})";
    sendRoomMessage(report);
    EXPECT_THAT(TakeCalls(), ElementsAre("world_chat_forbid '" + report + "'"));
    EXPECT_THAT(trace, Not(Contains(testing::HasSubstr("secret")))) << "the words must not be logged";
    library.AnswerAll(3);
}

TEST_F(VoiceTest, MicrophoneIsMutedDuringABan) {
    JoinNearRoom();
    voice->SetMicrophoneEnable(true);
    TakeRoomCalls();

    // The user hasn't changed the setting, but the client applies it again.
    session->unForbidTime = 60;
    voice->SetMicrophoneEnable(voice->GetMicrophoneEnable());
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 1"));

    session->unForbidTime = 0;
    voice->SetMicrophoneEnable(voice->GetMicrophoneEnable());
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 0"));
}

// ---- Calls and interruptions

TEST_F(VoiceTest, CallReplacesTheNearRoomUntilItEnds) {
    JoinNearRoom();
    // Without a room for the call, the answer is ignored.
    AnswerCall("Accept");
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());

    // The user has muted the microphone for calls.
    voice->phoneInfo = {"Call", "C"};
    voice->phoneCallID = "77";
    voice->SetMicrophoneEnable(false, /*isPhone=*/true);
    AnswerCall("Accept");
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("bgroom_enable_bgm 0", "bgroom_stop", "nearroom_stop"));

    // The client joins the call's room after two seconds.
    Run(1.9);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    Run(0.2);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("phoneroom_start C Call 5 1", "phoneroom_mute_microphone 1",
                                             "phoneroom_mute_speaker 0"));

    // The other user hangs up. The client reports the call's id (3001), and its start and end (3003 and 3004)
    // in milliseconds since 1970.
    library.Event("world_set_phone_event_callback", /*type=*/2,
                  Read<Proto::SCMsgPhoneHungUpUpd>("msgHungUpObjID{nID:9}"));
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("phoneroom_stop"));
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(testing::MatchesRegex("1094107 003001=77 003003=17000000[0-9]+ 003004=17000000[0-9]+")));
    TakeCalls();

    // Two seconds later, the client returns to the near room.
    Run(1.9);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    Run(0.2);
    EXPECT_THAT(TakeCalls(), ElementsAre("world_get_rtc_token"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_start T R 5 1"));

    // The next call is refused, so the user stays there.
    voice->phoneInfo = {"Call", "C"};
    AnswerCall("Refuse");
    Run(3);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
}

TEST_F(VoiceTest, NearRoomIsJoinedAgainAfterAPauseOrAReconnectButNotAfterANewLogin) {
    struct Case {
        const char* name;
        std::function<void()> interrupt, resume;
        bool joinsAgain;
    };
    using Event = MetaCore::Message::CoreEventType;
    const Case cases[] = {
        {"pause", [&] { app.SetPaused(true); }, [&] { app.SetPaused(false); }, true},
        {"reconnect", [&] { GlobalData::SendCoreEvent(Event::Reconnecting); },
         [&] { GlobalData::SendCoreEvent(Event::ReconnectSussess); }, true},
        {"new login", [&] { GlobalData::SendCoreEvent(Event::Disconnected); },
         [&] { GlobalData::SendCoreEvent(Event::LoginSuccessed); }, false},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        JoinNearRoom();
        each.interrupt();
        EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
        Run(5);
        EXPECT_THAT(TakeCalls(), Not(Contains("world_get_rtc_token")));

        // The client waits another second before it joins again.
        each.resume();
        Run(0.9);
        EXPECT_THAT(TakeCalls(), Not(Contains("world_get_rtc_token")));
        Run(0.2);
        EXPECT_EQ(TakeCalls(), each.joinsAgain ? Lines{"world_get_rtc_token"} : Lines{});

        app.bus.Post(Topics::EndVoice);
        library.AnswerAll(3);
    }
}

TEST_F(VoiceTest, PauseEndsTheCallAndLeavesAllRooms) {
    JoinNearRoom();
    voice->phoneInfo = {"Call", "C"};
    AnswerCall("Accept");
    Run(2.1);
    TakeRoomCalls();

    app.SetPaused(true);
    EXPECT_THAT(TakeCalls(), Contains("world_phone_hang_up"));
    EXPECT_THAT(TakeRoomCalls(), testing::AllOf(Contains("phoneroom_stop"), Contains("nearroom_stop")));
    Run(5);
    EXPECT_THAT(TakeCalls(), IsEmpty());
}

TEST_F(VoiceTest, NextUserBeginsWithTheDefaultSettings) {
    // The first user opens the microphone, and changes all other settings to the opposite of the defaults.
    JoinNearRoom();
    voice->SetMicrophoneEnable(true);
    voice->SetMuteUser(12, true);
    voice->SetMicrophoneEnable(false, /*isPhone=*/true);
    voice->SetSpeakerEnable(false, /*isPhone=*/false);

    GlobalData::SendCoreEvent("Logout");
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
    GlobalData::SendCoreEvent("LoginSuccessed");
    RequestVoice();
    GiveToken();

    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_mute_microphone 1"));
    EXPECT_FALSE(voice->GetMicrophoneEnable());
    EXPECT_TRUE(voice->GetMicrophoneEnable(/*isPhone=*/true));
    EXPECT_TRUE(voice->GetSpeakerEnable(/*isPhone=*/false));
    EXPECT_FALSE(settings->GetMuteUser(12));
}

TEST_F(VoiceTest, OverriddenVoiceRangeHidesTheUsersOwnUntilItIsRemoved) {
    voice->SetVoiceRange(8);
    voice->OverrideVoiceRange(0);
    EXPECT_EQ(settings->LIMITDISTANCE(), 0);

    // The user's new range is saved at once, but has no effect yet.
    voice->SetVoiceRange(9);
    EXPECT_EQ(settings->LIMITDISTANCE(), 0);
    EXPECT_EQ(engine::Preferences::Get().GetFloat("VOICERANGE"), 9);

    voice->OverrideVoiceRange(std::nullopt);
    EXPECT_EQ(settings->LIMITDISTANCE(), 9);
}

TEST_F(VoiceTest, ValidVoiceRangeAndVolumeAreSavedForTheNextStart) {
    voice->SetVoiceRange(9);
    voice->SetVoiceVolume(3);
    for (const float invalid : {std::nanf(""), HUGE_VALF, -1.0f}) {
        voice->SetVoiceRange(invalid);
        EXPECT_EQ(settings->LIMITDISTANCE(), 9) << invalid;
    }
    const auto next = SceneObject::Create("Next")->AddComponent<RtcClient>();
    EXPECT_EQ(next->GetVoiceRange(), 9);
    EXPECT_EQ(next->GetVoiceVolume(), 3);
    next->Owner().Destroy();

    // With a saved range of 0, the user would hear nobody. So it isn't used.
    engine::Preferences::Get().SetFloat("VOICERANGE", 0);
    const auto later = SceneObject::Create("Later")->AddComponent<RtcClient>();
    EXPECT_GT(later->GetVoiceRange(), 0);
    later->Owner().Destroy();
}

// ---- Voices of other players

/// Checks where Ears hears sounds from all sides. `position` and `turn` are the ears' expected position, and
/// their rotation around the vertical axis in degrees.
void ExpectEars(Vector3 position, float turn) {
    struct Case {
        const char* side;
        /// Position of the sound, as seen from the ears.
        Vector3 sound;
        float horizontal, vertical;
    };
    const Case cases[] = {{"ahead", {0, 0, 2}, 90, 0},
                          {"right", {2, 0, 0}, 0, 0},
                          {"left", {-2, 0, 0}, 180, 0},
                          {"behind", {0, 0, -2}, 270, 0},
                          {"ahead and above", {0, 2, 2}, 90, 45},
                          {"right and below", {2, -2, 0}, 0, 315},
                          {"above", {0, 2, 0}, 90, 90}};
    const Ears ears = *Ears::Find();
    for (const Case& each : cases) {
        SCOPED_TRACE(each.side);
        const Ears::Direction found =
            ears.Towards(position + engine::Quaternion::Euler({0, turn, 0}) * each.sound);
        EXPECT_NEAR(std::remainder(found.horiAngle - each.horizontal, 360), 0, 0.1);
        EXPECT_NEAR(found.vertAngle, each.vertical, 0.1);
        EXPECT_FLOAT_EQ(found.distance, each.sound.Length());
    }
}

TEST_F(VoiceTest, UserHearsFromTheHeadInTheDirectionOfTheView) {
    ExpectEars({}, 0);
    head->Transform().SetPosition({5, 1, 5});
    head->Transform().SetEuler({0, 30, 0});
    ExpectEars({5, 1, 5}, 30);

    // A third-person camera sets the direction, but not the position.
    head->AddComponent<engine::Camera>();
    const auto view = rig->AddComponent<MetaCore::PlayerThirdCamera>();
    view->rotationY = 120;
    view->SetRotLerp(false);
    app.RunFrame();
    ExpectEars({5, 1, 5}, 120);

    // The AudioListener, which hears all other sounds, must have the same position and direction.
    const engine::Transform& listener = engine::Scenes::Get().FindFirst<engine::AudioListener>()->Transform();
    EXPECT_EQ(listener.Position(), Vector3(5, 1, 5));
    EXPECT_EQ(listener.Forward(), view->GetThirdCamera()->Transform().Forward());

    // Without a head, the user hears nothing.
    head->Destroy();
    EXPECT_FALSE(Ears::Find());
}

/// Fixture for other players around the local player, each with an RtcOtherPlayerHandler.
class CrowdTest : public VoiceTest {
protected:
    /// Adds a player with this id at this position. The user is at the origin and looks along the z axis.
    SceneObject* Add(uint64_t id, Vector3 position) {
        SceneObject* object = SceneObject::Create("Other");
        const auto avatar = object->AddComponent<MetaCore::NetworkAvatar>();
        avatar->Id = id;
        avatar->HeadAnchor = &SceneObject::Create("Head", object)->Transform();
        object->Transform().SetPosition(position);
        object->AddComponent<RtcOtherPlayerHandler>();
        return object;
    }
    /// Returns the calls of the library for voice rooms during the last Run() that concern this player. Each
    /// call is returned only once.
    Lines TakeCallsFor(uint64_t id) {
        Lines told;
        std::erase_if(m_calls, [&](const std::string& call) {
            const size_t name = call.find(' ');
            if (name == call.npos || !(call.substr(name) + " ").starts_with(" " + engine::ToText(id) + " "))
                return false;
            told.push_back(call);
            return true;
        });
        return told;
    }
    void Run(double seconds) {
        VoiceTest::Run(seconds);
        m_calls = TakeRoomCalls();
    }
    /// Runs until a change has reached the library: after half a second at the latest, the client notices it,
    /// and after another second it updates the subscriptions.
    void RunUntilSubscribed() { Run(1.6); }

private:
    Lines m_calls;
};

TEST_F(CrowdTest, NobodyIsHeardBeforeTheNearRoomIsJoined) {
    Add(11, {0, 0, 5});
    Run(2);
    EXPECT_THAT(TakeCallsFor(11), IsEmpty());
}

/// Fixture in which the user has just joined the near room. The players 11 to 16 are 5 metres ahead, which is
/// the longest distance at which they can be heard. Player 17 is a little farther away.
class FullRoomTest : public CrowdTest {
protected:
    FullRoomTest() {
        for (uint64_t id = 11; id <= 16; ++id) others.push_back(Add(id, {0, 0, 5}));
        Add(17, {0, 0, 5.1f});
        Run(2);
        JoinNearRoom();
        RunUntilSubscribed();
    }

    std::vector<SceneObject*> others;
};

TEST_F(FullRoomTest, OnlyFivePlayersAreHeardWithUpdatesOnceASecond) {
    for (uint64_t id = 11; id <= 15; ++id)
        EXPECT_EQ(TakeCallsFor(id).front(),
                  engine::Format("nearroom_subscribe_stream_with_position {0} 90 0 5 2 1", id));
    EXPECT_THAT(TakeCallsFor(16), IsEmpty());
    EXPECT_EQ(settings->PLAYERCOUNT(), 5);

    Run(1);
    EXPECT_THAT(TakeCallsFor(12), ElementsAre("nearroom_update_subscribe_position 12 90 0 5 2 1",
                                              "nearroom_set_user_playback_volume 12 100"));
}

TEST_F(FullRoomTest, UpdatedDirectionIsCurrentEvenIfTheHeadKeepsTurning) {
    // The client measures the direction of each voice twice a second, and passes it to the library once a
    // second. If the head turns in between, the library must still get the current direction.
    Run(1);
    for (int turn = 0; turn < 20; ++turn) {
        const bool looksRight = turn % 2 == 1;
        head->Transform().SetEuler({0, looksRight ? 90.0f : 0.0f, 0});
        Run(0.05);
        for (const std::string& call : TakeCallsFor(13)) {
            if (call.find("_position") == call.npos) continue;
            // The voice is ahead (90), or on the left (180) of a user who looks to the right.
            EXPECT_EQ(call, engine::Format("nearroom_update_subscribe_position 13 {0} 0 5 2 1",
                                           looksRight ? 180 : 90));
        }
    }
}

TEST_F(FullRoomTest, SubscriptionsFollowWhoCanBeHeard) {
    // Player 11 leaves, and player 16 takes the free place. Player 17 is too far away.
    others[0]->Destroy();
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(11), ElementsAre("nearroom_unsubscribe 11"));
    EXPECT_THAT(TakeCallsFor(16), Contains("nearroom_subscribe_stream_with_position 16 90 0 5 2 1"));
    EXPECT_THAT(TakeCallsFor(17), IsEmpty());

    // The user mutes player 12, and hears them again.
    voice->SetMuteUser(12, true);
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(12), Contains("nearroom_unsubscribe 12"));
    voice->SetMuteUser(12, false);
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(12), Contains("nearroom_subscribe_stream_with_position 12 90 0 5 2 1"));

    // With a voice range of 0, nobody is heard.
    voice->OverrideVoiceRange(0);
    RunUntilSubscribed();
    EXPECT_EQ(settings->PLAYERCOUNT(), 0);
    voice->OverrideVoiceRange(std::nullopt);
    RunUntilSubscribed();
    EXPECT_EQ(settings->PLAYERCOUNT(), 5);

    // The user leaves the room.
    voice->EndVoice();
    EXPECT_EQ(std::ranges::count_if(
                  TakeRoomCalls(), [](const auto& call) { return call.starts_with("nearroom_unsubscribe"); }),
              5);
    Run(1.1);
    EXPECT_THAT(TakeCallsFor(13), IsEmpty());
}

TEST_F(CrowdTest, SpeakersOfAMeetingAreHeardFromAnywhereAndOthersMoreQuietly) {
    // The players 11 and 12 are near the user, and player 13 is far away.
    Add(11, {0, 0, 2});
    Add(12, {0, 0, 2});
    Add(13, {0, 0, 200});
    JoinNearRoom();
    settings->AddPlayersToSpeakerWhiteList({12});
    EXPECT_THAT(settings->MeetingSpeakerList(), IsEmpty()) << "without a meeting, there are no speakers";
    Run(2);

    // In the meeting, player 11 has 40 percent of the volume. The numbers after a speaker's id are the
    // direction and the distance. With distance 0, the voice comes from all sides.
    settings->EnterMeeting();
    settings->AddPlayersToSpeakerWhiteList({12, 13, 12});
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(11), Contains("nearroom_set_user_playback_volume 11 40"));
    EXPECT_THAT(TakeCallsFor(12),
                testing::AllOf(Contains("nearroom_subscribe_stream_with_position 12 0 0 0 2 1"),
                               Contains("nearroom_set_user_playback_volume 12 100"),
                               Not(Contains("nearroom_unsubscribe 12"))));
    EXPECT_THAT(TakeCallsFor(13), Contains("nearroom_subscribe_stream_with_position 13 0 0 0 2 1"));

    // The distant player has spoken.
    settings->RemovePlayersFromSpeakerWhiteList({13});
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(13), Contains("nearroom_unsubscribe 13"));

    // After the meeting, all nearby players are heard from their positions.
    settings->LeaveMeeting();
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(11), Contains("nearroom_set_user_playback_volume 11 100"));
    EXPECT_THAT(TakeCallsFor(12), Contains("nearroom_subscribe_stream_with_position 12 90 0 2 2 1"));
}

TEST_F(VoiceTest, ConferenceAddsAFlagToTheVolumeOfNearbyVoices) {
    // With this flag, voices don't get quieter with the distance.
    constexpr int32_t ConferenceFlag = 0x8000;
    EXPECT_EQ(settings->NEARVOLUME(), 2);
    EXPECT_EQ(settings->MIXERVOLUME(), 1);

    settings->EnterConference();
    EXPECT_EQ(settings->NEARVOLUME(), ConferenceFlag | 2);
    EXPECT_EQ(settings->MIXERVOLUME(), 1);

    // The user chooses a volume.
    voice->SetVoiceVolume(3);
    EXPECT_EQ(settings->NEARVOLUME(), ConferenceFlag | 3);
    EXPECT_EQ(settings->MIXERVOLUME(), 3);

    settings->LeaveConference();
    EXPECT_EQ(settings->NEARVOLUME(), 3);
    EXPECT_EQ(settings->MIXERVOLUME(), 3);

    // Without the user's own volume, the server's volumes for the time after a conference apply: 4 and 1.
    settings->voiceVolume = -1;
    EXPECT_EQ(settings->NEARVOLUME(), 4);
    EXPECT_EQ(settings->MIXERVOLUME(), 1);
}

TEST_F(VoiceTest, VolumeDuringAMeetingIsAtMostAHundredPercent) {
    settings->SetMEETINGNEARVOLUMEPERCENT(150);
    EXPECT_EQ(settings->MEETINGNEARVOLUMEPERCENT(), 100);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
