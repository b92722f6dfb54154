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
using Event = MetaCore::Message::CoreEventType;

/// RtcClient keeps one setting for the microphone and one for the speakers, each for calls and for the near
/// room.
constexpr bool ForCalls = true, ForNearRoom = false;

/// Matches the line that the client logs when the near room releases the microphone.
const auto IsMicrophoneReleased = testing::EndsWith("StopRecord type=RecordTypeRtcNearby flags=0");

/// Statuses of refused requests, as the server sends them.
constexpr int32_t UserIsBanned = 1087, DatabaseError = 1011;

// Lines of TakeRoomCalls().

/// The client joins the near room as player 5. Because of the 1, this doesn't mute the microphone: the client
/// does that afterwards.
constexpr const char* StartNearRoom = "nearroom_start NearToken Near 5 1";

/// Directions in degrees from which the user hears a voice.
constexpr int Ahead = 90, Left = 180;
/// The client begins to play this player's voice, or moves it: at the height of the ears (0), and with the
/// usual volumes (2 and 1).
std::string SubscribeLine(uint64_t player, int direction, int metres) {
    return engine::Format("nearroom_subscribe_stream_with_position {0} {1} 0 {2} 2 1", player, direction,
                          metres);
}
/// A speaker of a meeting has no direction and no distance.
std::string SubscribeSpeakerLine(uint64_t player) {
    return SubscribeLine(player, /*direction=*/0, /*metres=*/0);
}
std::string MoveLine(uint64_t player, int direction, int metres) {
    return engine::Format("nearroom_update_subscribe_position {0} {1} 0 {2} 2 1", player, direction, metres);
}

// ---- The near room

TEST_F(VoiceTest, OnlyTheFirstStartVoiceMessageSetsTheMicrophone) {
    RequestVoice(StartMicrophone::Muted);
    EXPECT_THAT(TakeWorldCalls(), Contains("world_get_rtc_token"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(),
                ElementsAre(StartNearRoom, "nearroom_mute_microphone 1", "nearroom_mute_speaker 0"));
    // When the room has been joined, the client sends the same settings again.
    ReportRoomJoined();
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 1", "nearroom_mute_speaker 0"));

    RequestVoice(StartMicrophone::Open);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    EXPECT_FALSE(voice->GetMicrophoneEnable());
    EXPECT_TRUE(voice->needEnableMic) << "the latest message's wish";
}

TEST_F(VoiceTest, MicrophoneAndSpeakerOfTheNearRoomCanBeMuted) {
    JoinNearRoom();
    voice->SetMicrophoneEnable(true);
    app.bus.Post(Topics::EnableMic, false);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 0", "nearroom_mute_microphone 1"));

    // In spite of its name, EnableNearVolume() mutes the speaker.
    voice->EnableNearVolume();
    app.bus.Post(Topics::EnableSpeaker, true);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_speaker 1", "nearroom_mute_speaker 0"));

    voice->SetSpeakerEnable(false);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty()) << "by default, SetSpeakerEnable() only applies to calls";
}

TEST_F(VoiceTest, BackgroundSoundsFollowTheUserUntilTheNearRoomIsLeft) {
    JoinNearRoom();
    // The server has given the room for these sounds the levels 3 and 4.
    voice->LoginBgRoom();
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("bgroom_set_converter_args 3 4",
                                             "bgroom_start SoundsToken Sounds 5", "bgroom_enable_bgm 1"));

    // Both rooms get the user's position at the beginning, and then once a second. The near room only gets
    // whole metres.
    const std::string toNearRoom = "rtc_nearroom_publish_stream_position";
    const std::string toSounds = "rtc_bgroom_update_bg_sound";
    head->Transform().SetPosition({1.5f, 2.5f, -3.5f});
    Run(3.5);
    EXPECT_EQ(rooms.LatestCall(toNearRoom), toNearRoom + " 5 1 2 -3");
    EXPECT_THAT(rooms.LatestCall(toSounds), testing::StartsWith(toSounds + " 1.5 2.5 -3.5 "));
    EXPECT_EQ(rooms.Count(toNearRoom), 1 + 3);
    EXPECT_EQ(rooms.Count(toSounds), 1 + 3);

    app.bus.Post(Topics::EndVoice);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("bgroom_enable_bgm 0", "bgroom_stop", "nearroom_stop"));
}

TEST_F(VoiceTest, UnansweredTokenRequestIsRepeatedTenTimesAndThenGivenUp) {
    // There is a request every five seconds.
    RequestVoice();
    Run(4.8);
    EXPECT_THAT(TakeWorldCalls(), ElementsAre("world_get_rtc_token"));
    Run(0.5);
    EXPECT_THAT(TakeWorldCalls(), ElementsAre("world_get_rtc_token"));

    // Each RequestVoice() begins anew, with one request and ten repetitions.
    for (const char* when : {"while requests are repeated", "after they were given up"}) {
        SCOPED_TRACE(when);
        RequestVoice();
        Run(70);
        EXPECT_EQ(TakeWorldCalls().size(), 1u + 10u);
        EXPECT_THAT(trace.back(), IsMicrophoneReleased);
    }
}

TEST_F(VoiceTest, SecondTokenAndTokenAfterEndVoiceAreIgnored) {
    // The client repeats its request after five seconds, so it gets two tokens.
    RequestVoice();
    Run(5.3);
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains(StartNearRoom));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    app.bus.Post(Topics::EndVoice);

    RequestVoice();
    app.bus.Post(Topics::EndVoice);
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Not(Contains(StartNearRoom)));
}

TEST_F(VoiceTest, RoomThatDoesNotRespondIsJoinedAgainWithANewToken) {
    RequestVoice();
    EXPECT_THAT(TakeWorldCalls(), ElementsAre("world_get_rtc_token"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains(StartNearRoom));

    // The client waits 15 seconds for the room.
    Run(14.5);
    EXPECT_THAT(TakeWorldCalls(), IsEmpty());
    Run(1);
    EXPECT_THAT(TakeWorldCalls(), ElementsAre("world_get_rtc_token"));
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));

    // This time, the room responds.
    GiveToken();
    ReportRoomJoined();
    EXPECT_THAT(TakeRoomCalls(), Contains(StartNearRoom));
    Run(20);
    EXPECT_THAT(TakeWorldCalls(), IsEmpty());
}

TEST_F(VoiceTest, RefusedTokenRequestReleasesTheMicrophoneAndIsNotRepeated) {
    // Only a ban is reported to the rest of the client.
    for (const auto& [status, reports] :
         {std::pair{UserIsBanned, Lines{"banned"}}, {DatabaseError, Lines{}}}) {
        SCOPED_TRACE(status);
        RequestVoice();
        GiveToken(status);
        EXPECT_THAT(trace.back(), IsMicrophoneReleased);
        EXPECT_EQ(TakeHeard(), reports);

        TakeWorldCalls();
        Run(12);
        EXPECT_THAT(TakeWorldCalls(), Not(Contains("world_get_rtc_token")));
        EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    }
    EXPECT_TRUE(settings->voiceUserBan);
}

TEST_F(VoiceTest, MicrophoneStaysOpenIfVoiceIsRequestedAgainDuringTheRefusal) {
    const auto requestAgain = [this] { voice->StartVoice(); };
    app.bus.Subscribe(Topics::VoiceUserBan, requestAgain, /*immediate=*/true);
    RequestVoice();
    trace.clear();
    GiveToken(UserIsBanned);
    EXPECT_THAT(trace, Not(Contains(IsMicrophoneReleased)));
}

TEST_F(VoiceTest, OnlyMessagesAboutForbiddenSpokenWordsAreReported) {
    JoinNearRoom();
    const std::string forbidden = R"({"type":"audio","result":{"words":["secret"]}})";
    SendRoomMessage(forbidden);
    EXPECT_THAT(TakeWorldCalls(), ElementsAre("world_chat_forbid '" + forbidden + "'"));
    EXPECT_THAT(trace, Not(Contains(testing::HasSubstr("secret")))) << "the words must not be logged";

    for (const char* other : {// No words
                              R"({"type":"audio"})", R"({"type":"audio","result":{"words":[]}})",
                              // Written words
                              R"({"type":"text","result":{"words":["x"]}})",
                              // Damaged
                              "", "x", "[]", R"({"type":"audio","result":5})"})
        SendRoomMessage(other);
    EXPECT_THAT(TakeWorldCalls(), IsEmpty());
}

TEST_F(VoiceTest, MicrophoneIsMutedWhileTheUserIsBanned) {
    JoinNearRoom();
    session->unForbidTime = 60;  // seconds
    voice->SetMicrophoneEnable(true);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 1"));

    // After the ban, the client applies the user's setting again.
    session->unForbidTime = 0;
    voice->SetMicrophoneEnable(voice->GetMicrophoneEnable());
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 0"));
}

// ---- Calls and interruptions

TEST_F(VoiceTest, CallReplacesTheNearRoomUntilItEnds) {
    JoinNearRoom();
    voice->SetMicrophoneEnable(false, ForCalls);
    BeginCall();
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("bgroom_enable_bgm 0", "bgroom_stop", "nearroom_stop"));

    // The client waits two seconds between two rooms.
    Run(1.9);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    Run(0.2);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("phoneroom_start CallToken Call 5 1",
                                             "phoneroom_mute_microphone 1", "phoneroom_mute_speaker 0"));

    HangUpCall();
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("phoneroom_stop"));
    Run(1.9);
    EXPECT_THAT(TakeWorldCalls(), Not(Contains("world_get_rtc_token")));
    Run(0.2);
    EXPECT_THAT(TakeWorldCalls(), ElementsAre("world_get_rtc_token"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains(StartNearRoom));
}

TEST_F(VoiceTest, UserStaysInTheNearRoomIfACallIsRefusedOrHasNoRoom) {
    JoinNearRoom();
    AnswerCall("Accept");
    EXPECT_THAT(TakeRoomCalls(), IsEmpty()) << "the call has no room";

    voice->phoneInfo = {"Call", "CallToken"};
    AnswerCall("Refuse");
    Run(3);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
}

TEST_F(VoiceTest, EndedCallIsReported) {
    voice->phoneCallID = "77";
    BeginCall();
    HangUpCall();
    // The report 1094107 has the call's id, its start and its end. The times are in milliseconds since 1970.
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(testing::MatchesRegex("1094107 003001=77 003003=17000000[0-9]+ 003004=17000000[0-9]+")));
}

TEST_F(VoiceTest, NearRoomIsJoinedAgainAfterAPauseOrAReconnectButNotAfterANewLogin) {
    const auto expectJoinAfterASecond = [&] {
        Run(0.9);
        EXPECT_THAT(TakeWorldCalls(), Not(Contains("world_get_rtc_token")));
        Run(0.2);
        EXPECT_THAT(TakeWorldCalls(), ElementsAre("world_get_rtc_token"));
        GiveToken();
        ReportRoomJoined();
    };
    JoinNearRoom();
    app.SetPaused(true);
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
    Run(5);
    app.SetPaused(false);
    expectJoinAfterASecond();

    SendCoreEvent(Event::Reconnecting);
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
    Run(5);
    SendCoreEvent(Event::ReconnectSussess);
    expectJoinAfterASecond();

    // After a new login, the user isn't in a space yet.
    SendCoreEvent(Event::Disconnected);
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
    Run(5);
    SendCoreEvent(Event::LoginSuccessed);
    Run(2);
    EXPECT_THAT(TakeWorldCalls(), Not(Contains("world_get_rtc_token")));
}

TEST_F(VoiceTest, PauseEndsTheCallAndLeavesAllRooms) {
    JoinNearRoom();
    BeginCall();
    // The client joins the call's room after two seconds.
    Run(2.1);
    TakeRoomCalls();

    app.SetPaused(true);
    EXPECT_THAT(TakeWorldCalls(), Contains("world_phone_hang_up"));
    EXPECT_THAT(TakeRoomCalls(), testing::AllOf(Contains("phoneroom_stop"), Contains("nearroom_stop")));
    Run(5);
    EXPECT_THAT(TakeWorldCalls(), IsEmpty());
}

TEST_F(VoiceTest, NextUserBeginsWithTheDefaultSettings) {
    // Change each setting to the opposite of its default.
    JoinNearRoom();
    voice->SetMicrophoneEnable(true, ForNearRoom);
    voice->SetMicrophoneEnable(false, ForCalls);
    voice->SetSpeakerEnable(false, ForNearRoom);
    voice->SetMuteUser(12, true);

    SendCoreEvent(Event::Logout);
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
    SendCoreEvent(Event::LoginSuccessed);
    RequestVoice();
    GiveToken();

    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_mute_microphone 1"));
    EXPECT_FALSE(voice->GetMicrophoneEnable(ForNearRoom));
    EXPECT_TRUE(voice->GetMicrophoneEnable(ForCalls));
    EXPECT_TRUE(voice->GetSpeakerEnable(ForNearRoom));
    EXPECT_FALSE(settings->GetMuteUser(12));
}

TEST_F(VoiceTest, OverriddenVoiceRangeAppliesUntilItIsRemoved) {
    voice->OverrideVoiceRange(0);
    EXPECT_EQ(settings->LIMITDISTANCE(), 0);

    // The user's own range is saved at once, but applies only later.
    voice->SetVoiceRange(9);
    EXPECT_EQ(engine::Preferences::Get().GetFloat("VOICERANGE"), 9);
    EXPECT_EQ(settings->LIMITDISTANCE(), 0);

    voice->OverrideVoiceRange(std::nullopt);
    EXPECT_EQ(settings->LIMITDISTANCE(), 9);
}

TEST_F(VoiceTest, NextStartUsesTheLastValidVoiceRangeAndVolume) {
    voice->SetVoiceVolume(3);
    voice->SetVoiceRange(9);
    for (const float invalid : {std::nanf(""), HUGE_VALF, -1.0f}) voice->SetVoiceRange(invalid);
    EXPECT_EQ(settings->LIMITDISTANCE(), 9);

    const auto next = SceneObject::Create("Next")->AddComponent<RtcClient>();
    EXPECT_EQ(next->GetVoiceRange(), 9);
    EXPECT_EQ(next->GetVoiceVolume(), 3);
    next->Owner().Destroy();

    // With a range of 0, the user would hear nobody.
    engine::Preferences::Get().SetFloat("VOICERANGE", 0);
    const auto later = SceneObject::Create("Later")->AddComponent<RtcClient>();
    EXPECT_GT(later->GetVoiceRange(), 0);
    later->Owner().Destroy();
}

// ---- Voices of other players

/// Checks that the user's ears are at `position`, and that they're turned by `turn` degrees around the
/// vertical axis: tells them about sounds on all sides, and compares the directions that they return.
void ExpectEars(Vector3 position, float turn) {
    struct Case {
        const char* side;
        /// Position of the sound, as seen from the ears.
        Vector3 sound;
        /// The expected direction in degrees. Horizontal: 0 is on the right, and 90 ahead. Vertical: 0 is
        /// level, and 90 above.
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

TEST_F(VoiceTest, EarsAreAtTheHeadAndTurnWithTheView) {
    ExpectEars(/*position=*/{}, /*turn=*/0);
    head->Transform().SetPosition({5, 1, 5});
    head->Transform().SetEuler({0, 30, 0});
    ExpectEars(/*position=*/{5, 1, 5}, /*turn=*/30);

    // A third-person camera turns the ears, but doesn't move them.
    head->AddComponent<engine::Camera>();
    const auto view = rig->AddComponent<MetaCore::PlayerThirdCamera>();
    view->rotationY = 120;
    view->SetRotLerp(false);
    app.RunFrame();
    ExpectEars(/*position=*/{5, 1, 5}, /*turn=*/120);

    // The AudioListener hears all sounds except voices. It must be in the same place.
    const engine::Transform& listener = engine::Scenes::Get().FindFirst<engine::AudioListener>()->Transform();
    EXPECT_EQ(listener.Position(), Vector3(5, 1, 5));
    EXPECT_EQ(listener.Forward(), view->GetThirdCamera()->Transform().Forward());

    head->Destroy();
    EXPECT_FALSE(Ears::Find()) << "there are no ears without a head";
}

/// Fixture for other players around the local player, each with an RtcOtherPlayerHandler.
class CrowdTest : public VoiceTest {
protected:
    /// Adds a player with this id at this position. The user is at the origin and looks along the z axis.
    SceneObject* AddPlayer(uint64_t id, Vector3 position) {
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
        Lines found;
        std::erase_if(m_calls, [&](const std::string& call) {
            const size_t name = call.find(' ');
            if (name == call.npos || !(call.substr(name) + " ").starts_with(" " + engine::ToText(id) + " "))
                return false;
            found.push_back(call);
            return true;
        });
        return found;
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
    AddPlayer(11, {0, 0, 5});
    Run(2);
    EXPECT_THAT(TakeCallsFor(11), IsEmpty());
}

/// Fixture in which the user has just joined the near room. The players 11 to 16 are 5 metres ahead, which is
/// the longest distance at which they can be heard. Player 17 is a little farther away.
class FullRoomTest : public CrowdTest {
protected:
    FullRoomTest() {
        player11 = AddPlayer(11, {0, 0, 5});
        for (uint64_t id = 12; id <= 16; ++id) AddPlayer(id, {0, 0, 5});
        AddPlayer(17, {0, 0, 5.1f});
        Run(2);
        JoinNearRoom();
        RunUntilSubscribed();
    }

    SceneObject* player11;
};

TEST_F(FullRoomTest, OnlyFivePlayersAreHeardAtOnce) {
    for (uint64_t id = 11; id <= 15; ++id)
        EXPECT_THAT(TakeCallsFor(id), Contains(SubscribeLine(id, Ahead, /*metres=*/5)));
    EXPECT_THAT(TakeCallsFor(16), IsEmpty());
    EXPECT_EQ(settings->PLAYERCOUNT(), 5);
}

TEST_F(FullRoomTest, VoicesAreUpdatedOnceASecondWithTheirCurrentDirection) {
    Run(1);
    EXPECT_THAT(TakeCallsFor(13),
                ElementsAre(MoveLine(13, Ahead, /*metres=*/5), "nearroom_set_user_playback_volume 13 100"));

    // The user now turns the head in each frame. Player 13 stays in the same place.
    int updates = 0;
    for (int frame = 0; frame < 50; ++frame) {
        const bool looksRight = frame % 2 == 1;
        head->Transform().SetEuler({0, looksRight ? 90.0f : 0.0f, 0});
        Run(0.05);
        const Lines calls = TakeCallsFor(13);
        if (calls.empty()) continue;
        ++updates;
        EXPECT_EQ(calls[0], MoveLine(13, looksRight ? Left : Ahead, /*metres=*/5));
    }
    EXPECT_GT(updates, 0);
}

TEST_F(FullRoomTest, PlayersWhoCannotBeHeardAreUnsubscribed) {
    // Player 11 leaves, and player 16 takes the free place. Player 17 is too far away.
    player11->Destroy();
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(11), ElementsAre("nearroom_unsubscribe 11"));
    EXPECT_THAT(TakeCallsFor(16), Contains(SubscribeLine(16, Ahead, /*metres=*/5)));
    EXPECT_THAT(TakeCallsFor(17), IsEmpty());

    voice->SetMuteUser(12, true);
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(12), Contains("nearroom_unsubscribe 12"));
    voice->SetMuteUser(12, false);
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(12), Contains(SubscribeLine(12, Ahead, /*metres=*/5)));

    // With a voice range of 0, nobody is heard.
    voice->OverrideVoiceRange(0);
    RunUntilSubscribed();
    EXPECT_EQ(settings->PLAYERCOUNT(), 0);
    voice->OverrideVoiceRange(std::nullopt);
    RunUntilSubscribed();
    EXPECT_EQ(settings->PLAYERCOUNT(), 5);

    // The user leaves the room.
    voice->EndVoice();
    EXPECT_THAT(TakeRoomCalls(), Contains(testing::StartsWith("nearroom_unsubscribe")).Times(5));
    Run(1.1);
    EXPECT_THAT(TakeCallsFor(13), IsEmpty());
}

TEST_F(CrowdTest, SpeakersOfAMeetingAreHeardFromAnywhereAndOthersMoreQuietly) {
    AddPlayer(11, {0, 0, 2});
    AddPlayer(12, {0, 0, 2});
    const float farAway = 200;
    AddPlayer(13, {0, 0, farAway});
    JoinNearRoom();
    settings->AddPlayersToSpeakerWhiteList({12});
    EXPECT_THAT(settings->MeetingSpeakerList(), IsEmpty()) << "the meeting hasn't begun";
    Run(2);

    settings->EnterMeeting();
    settings->AddPlayersToSpeakerWhiteList({12, 13, 12});
    EXPECT_THAT(settings->MeetingSpeakerList(), ElementsAre(12, 13)) << "nobody is in the list twice";
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(11), Contains("nearroom_set_user_playback_volume 11 40"));
    EXPECT_THAT(TakeCallsFor(12), testing::AllOf(Contains(SubscribeSpeakerLine(12)),
                                                 Contains("nearroom_set_user_playback_volume 12 100"),
                                                 Not(Contains("nearroom_unsubscribe 12"))));
    EXPECT_THAT(TakeCallsFor(13), Contains(SubscribeSpeakerLine(13)));

    settings->RemovePlayersFromSpeakerWhiteList({13});
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(13), Contains("nearroom_unsubscribe 13"));

    settings->LeaveMeeting();
    RunUntilSubscribed();
    EXPECT_THAT(TakeCallsFor(11), Contains("nearroom_set_user_playback_volume 11 100"));
    EXPECT_THAT(TakeCallsFor(12), Contains(SubscribeLine(12, Ahead, /*metres=*/2)));
}

TEST_F(VoiceTest, VoicesInAConferenceDoNotGetQuieterWithTheDistance) {
    // During a conference, the first of the two volumes has this flag.
    constexpr int32_t AtAnyDistance = 0x8000;
    const auto volumes = [&] { return std::pair(settings->NEARVOLUME(), settings->MIXERVOLUME()); };
    EXPECT_EQ(volumes(), std::pair(2, 1));
    settings->EnterConference();
    EXPECT_EQ(volumes(), std::pair(AtAnyDistance | 2, 1));

    // The user chooses the volume 3.
    voice->SetVoiceVolume(3);
    EXPECT_EQ(volumes(), std::pair(AtAnyDistance | 3, 3));
    settings->LeaveConference();
    EXPECT_EQ(volumes(), std::pair(3, 3));

    // Without the user's choice, the server's volumes apply. Outside conferences, these are 4 and 1.
    settings->voiceVolume = -1;
    EXPECT_EQ(volumes(), std::pair(4, 1));
}

TEST_F(VoiceTest, VolumeDuringAMeetingIsAtMostAHundredPercent) {
    settings->SetMEETINGNEARVOLUMEPERCENT(150);
    EXPECT_EQ(settings->MEETINGNEARVOLUMEPERCENT(), 100);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
