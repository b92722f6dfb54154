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

// ---- The near room

TEST_F(VoiceTest, TheFirstWishForTheMicrophoneCountsAndEachRoomHasItsOwn) {
    RequestVoice(false);
    EXPECT_THAT(TakeCalls(), Contains("world_get_rtc_token"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_start T R 5 1", "nearroom_mute_microphone 1",
                                             "nearroom_mute_speaker 0"));
    rooms.Event("rtc_nearroom_set_event_callback", 100);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 1", "nearroom_mute_speaker 0"));
    RequestVoice(true);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    EXPECT_TRUE(voice->needEnableMic);
    EXPECT_FALSE(voice->GetMicrophoneEnable());

    voice->SetMicrophoneEnable(true);
    voice->SetSpeakerEnable(false);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 0")) << "that speaker is the call's";
    voice->EnableNearVolume();
    app.bus.Post(Topics::EnableSpeaker, true);
    app.bus.Post(Topics::EnableMic, false);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_speaker 1", "nearroom_mute_speaker 0",
                                             "nearroom_mute_microphone 1"));

    voice->LoginBgRoom();
    EXPECT_THAT(TakeRoomCalls(),
                ElementsAre("bgroom_set_converter_args 3 4", "bgroom_start B S 5", "bgroom_enable_bgm 1"));
    head->Transform().SetPosition({1.9f, 0, -2.9f});
    Run(3);
    EXPECT_EQ(rooms.Count("rtc_nearroom_publish_stream_position"), rooms.Count("rtc_bgroom_update_bg_sound"));
    EXPECT_THAT(rooms.Count("rtc_nearroom_publish_stream_position"),
                testing::AllOf(testing::Ge(3), testing::Le(4)));

    app.bus.Post(Topics::EndVoice);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("bgroom_enable_bgm 0", "bgroom_stop", "nearroom_stop"));
}

TEST_F(VoiceTest, AsksForATokenUntilThereIsAnAnswer) {
    RequestVoice();
    Run(4.8);
    EXPECT_EQ(TakeCalls().size(), 1u);
    Run(0.5);
    EXPECT_EQ(TakeCalls().size(), 1u) << "the second request";
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_start T R 5 1")) << "to the first one, but as good";
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    app.bus.Post(Topics::EndVoice);
    TakeRoomCalls();

    RequestVoice();
    app.bus.Post(Topics::EndVoice);
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Not(Contains("nearroom_start T R 5 1"))) << "nobody wants it any more";

    RequestVoice();
    TakeCalls();
    Run(70);
    EXPECT_EQ(TakeCalls().size(), 10u);
    EXPECT_THAT(trace.back(), testing::EndsWith("StopRecord type=RecordTypeRtcNearby flags=0"));
    library.AnswerAll(3);
}

TEST_F(VoiceTest, ARoomThatLetsNobodyInIsTriedWithAnotherToken) {
    RequestVoice();
    GiveToken();
    TakeRoomCalls();
    TakeCalls();
    Run(14.5);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    Run(1);
    EXPECT_THAT(TakeCalls(), ElementsAre("world_get_rtc_token"));
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
    GiveToken();
    rooms.Event("rtc_nearroom_set_event_callback", 100);
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_start T R 5 1"));
    Run(20);
    EXPECT_THAT(TakeCalls(), IsEmpty());
}

TEST_F(VoiceTest, ARefusedTokenClosesTheMicrophone) {
    for (const int32_t status : {1087, 1011}) {
        RequestVoice();
        GiveToken(status);
        EXPECT_THAT(TakeRoomCalls(), IsEmpty());
        EXPECT_EQ(TakeHeard(), status == 1087 ? Lines{"banned"} : Lines{});
        EXPECT_THAT(trace.back(), testing::EndsWith("StopRecord type=RecordTypeRtcNearby flags=0"));
        Run(12);
        EXPECT_THAT(TakeRoomCalls(), IsEmpty()) << "it isn't asked again";
    }
    EXPECT_TRUE(settings->voiceUserBan);

    // If a subscriber of VoiceUserBan asks for a new token at once, the microphone stays open.
    app.bus.Subscribe(
        Topics::VoiceUserBan, [this] { voice->StartVoice(); }, true);
    RequestVoice();
    trace.clear();
    GiveToken(1087);
    EXPECT_THAT(trace, Not(Contains(testing::EndsWith("StopRecord type=RecordTypeRtcNearby flags=0"))));
}

TEST_F(VoiceTest, ForbiddenWordsAreReportedAndABanMutes) {
    Join();
    voice->SetMicrophoneEnable(true);
    TakeRoomCalls();
    const auto say = [&](const std::string& text) {
        const FakeRooms::Heard& heard = rooms.Callback("rtc_nearroom_set_message_callback");
        reinterpret_cast<rtc_message_cb>(heard.callback)(library.Buffer(text), int32_t(text.size()),
                                                         heard.host);
    };
    for (const char* harmless :
         {"", "x", "[]", R"({"type":"audio"})", R"({"type":"audio","result":{"words":[]}})",
          R"({"type":"text","result":{"words":["x"]}})", R"({"type":"audio","result":5})"})
        say(harmless);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    const std::string report = R"({"type":"audio","result":{"words":["secret"]}})";
    say(report);
    EXPECT_THAT(TakeCalls(), ElementsAre("world_chat_forbid '" + report + "'"));
    EXPECT_THAT(trace, Not(Contains(testing::HasSubstr("secret"))));

    session->unForbidTime = 60;
    voice->SetMicrophoneEnable(voice->GetMicrophoneEnable());
    session->unForbidTime = 0;
    voice->SetMicrophoneEnable(voice->GetMicrophoneEnable());
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("nearroom_mute_microphone 1", "nearroom_mute_microphone 0"));
    library.AnswerAll(3);
}

// ---- Calls and interruptions

TEST_F(VoiceTest, ACallTakesTheNearRoomsPlaceAndGivesItBack) {
    Join();
    AnswerCall("Accept");
    EXPECT_THAT(TakeRoomCalls(), IsEmpty()) << "nobody said which room";
    voice->phoneInfo = {"Call", "C"};
    voice->phoneCallID = "77";
    voice->SetMicrophoneEnable(false, true);
    AnswerCall("Accept");
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("bgroom_enable_bgm 0", "bgroom_stop", "nearroom_stop"));
    Run(1.9);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
    Run(0.2);
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("phoneroom_start C Call 5 1", "phoneroom_mute_microphone 1",
                                             "phoneroom_mute_speaker 0"));
    library.Event("world_set_phone_event_callback", 2,
                  Read<Proto::SCMsgPhoneHungUpUpd>("msgHungUpObjID{nID:9}"));
    EXPECT_THAT(TakeRoomCalls(), ElementsAre("phoneroom_stop"));
    EXPECT_THAT(
        TakeHeard(),
        ElementsAre(testing::MatchesRegex("1094107 003001=77 003003=17000000[0-9]+ 003004=17000000[0-9]+")));
    TakeCalls();
    Run(1.9);
    EXPECT_THAT(TakeCalls(), IsEmpty());
    Run(0.2);
    EXPECT_THAT(TakeCalls(), ElementsAre("world_get_rtc_token"));
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_start T R 5 1"));

    voice->phoneInfo = {"Call", "C"};
    AnswerCall("Refuse");
    Run(3);
    EXPECT_THAT(TakeRoomCalls(), IsEmpty());
}

TEST_F(VoiceTest, VoicesComeBackAfterAnInterruption) {
    struct Case {
        const char* name;
        std::function<void()> leave, back;
        bool comesBack;
    };
    const Case cases[] = {
        {"pause", [&] { app.SetPaused(true); }, [&] { app.SetPaused(false); }, true},
        {"reconnected", [&] { Tell("Reconnecting"); }, [&] { Tell("ReconnectSussess"); }, true},
        {"disconnected", [&] { Tell("Disconnected"); }, [&] { Tell("LoginSuccessed"); }, false},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        Join();
        each.leave();
        EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
        Run(5);
        EXPECT_THAT(TakeCalls(), Not(Contains("world_get_rtc_token")));
        each.back();
        Run(0.9);
        EXPECT_THAT(TakeCalls(), Not(Contains("world_get_rtc_token")));
        Run(0.2);
        EXPECT_EQ(TakeCalls(), each.comesBack ? Lines{"world_get_rtc_token"} : Lines{});
        app.bus.Post(Topics::EndVoice);
        library.AnswerAll(3);
    }

    Join();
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

TEST_F(VoiceTest, WhoSignsInNextBeginsWithAClosedMicrophoneAndHearsEverybody) {
    Join();
    voice->SetMicrophoneEnable(true);
    voice->SetMuteUser(12, true);
    voice->SetMicrophoneEnable(false, true);
    voice->SetSpeakerEnable(false, false);
    Tell("Logout");
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_stop"));
    Tell("LoginSuccessed");
    RequestVoice();
    GiveToken();
    EXPECT_THAT(TakeRoomCalls(), Contains("nearroom_mute_microphone 1"));
    EXPECT_FALSE(voice->GetMicrophoneEnable());
    EXPECT_TRUE(voice->GetMicrophoneEnable(true)) << "calls are heard";
    EXPECT_TRUE(voice->GetSpeakerEnable(false));
    EXPECT_FALSE(settings->GetMuteUser(12));
}

TEST_F(VoiceTest, TheUsersRangeAndVolumeOutlastALoadingScreenAndTheProcess) {
    voice->SetVoiceRange(8);
    voice->SetVoiceVolume(3);
    voice->OverrideVoiceRange(0);
    EXPECT_EQ(settings->LIMITDISTANCE(), 0);
    voice->SetVoiceRange(9);
    EXPECT_EQ(settings->LIMITDISTANCE(), 0) << "still loading";
    EXPECT_EQ(engine::Preferences::Get().GetFloat("VOICERANGE"), 9);
    voice->OverrideVoiceRange(std::nullopt);
    for (const float nowhere : {std::nanf(""), HUGE_VALF, -1.0f}) voice->SetVoiceRange(nowhere);
    EXPECT_EQ(settings->LIMITDISTANCE(), 9);

    const auto next = SceneObject::Create("Next")->AddComponent<RtcClient>();
    EXPECT_EQ(next->GetVoiceRange(), 9);
    EXPECT_EQ(next->GetVoiceVolume(), 3);
    next->Owner().Destroy();
    engine::Preferences::Get().SetFloat("VOICERANGE", 0);
    const auto later = SceneObject::Create("Later")->AddComponent<RtcClient>();
    EXPECT_GT(later->GetVoiceRange(), 0) << "a kept 0 would silence everybody";
    later->Owner().Destroy();
}

// ---- Voices of other players

TEST_F(VoiceTest, DirectionsCountFromThePictureAndDistancesFromTheHead) {
    struct Case {
        Vector3 position;
        float horizontal, vertical;
    };
    const Case cases[] = {{{0, 0, 2}, 90, 0},   {{2, 0, 0}, 0, 0},   {{-2, 0, 0}, 180, 0},
                          {{0, 0, -2}, 270, 0}, {{0, 2, 2}, 90, 45}, {{2, -2, 0}, 0, 315},
                          {{0, 2, 0}, 90, 90}};
    const auto check = [&](Vector3 from, float turn) {
        const Ears ears = *Ears::Find();
        for (const Case& each : cases) {
            const Ears::Direction found =
                ears.Towards(from + engine::Quaternion::Euler({0, turn, 0}) * each.position);
            EXPECT_NEAR(std::remainder(found.horiAngle - each.horizontal, 360), 0, 0.1);
            EXPECT_NEAR(found.vertAngle, each.vertical, 0.1);
            EXPECT_FLOAT_EQ(found.distance, each.position.Length());
        }
    };
    check({}, 0);
    head->Transform().SetPosition({5, 1, 5});
    head->Transform().SetEuler({0, 30, 0});
    check({5, 1, 5}, 30);
    head->AddComponent<engine::Camera>();
    const auto view = rig->AddComponent<MetaCore::PlayerThirdCamera>();
    view->rotationY = 120;
    view->SetRotLerp(false);
    app.RunFrame();
    check({5, 1, 5}, 120);
    // The AudioListener, which hears all other sounds, must have the position and direction that Ears uses
    // for voices.
    const engine::Transform& ears = engine::Scenes::Get().FindFirst<engine::AudioListener>()->Transform();
    EXPECT_EQ(ears.Position(), Vector3(5, 1, 5));
    EXPECT_EQ(ears.Forward(), view->GetThirdCamera()->Transform().Forward());

    head->Destroy();
    EXPECT_FALSE(Ears::Find());
}

/// Fixture for other players around the local player, each with an RtcOtherPlayerHandler.
class CrowdTest : public VoiceTest {
protected:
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

private:
    Lines m_calls;
};

TEST_F(CrowdTest, TheFirstFiveInRangeAreHeardAndASixthTakesAFreePlace) {
    std::vector<SceneObject*> others;
    for (uint64_t id = 11; id <= 16; ++id) others.push_back(Add(id, {0, 0, 5}));
    Add(17, {0, 0, 5.1f});
    Run(2);
    EXPECT_THAT(TakeCallsFor(11), IsEmpty()) << "the room isn't joined";
    Join();
    Run(1.6);
    for (uint64_t id = 11; id <= 15; ++id)
        EXPECT_EQ(TakeCallsFor(id).front(),
                  engine::Format("nearroom_subscribe_stream_with_position {0} 90 0 5 2 1", id));
    EXPECT_THAT(TakeCallsFor(16), IsEmpty());
    EXPECT_EQ(settings->PLAYERCOUNT(), 5);
    Run(1);
    EXPECT_THAT(TakeCallsFor(12), ElementsAre("nearroom_update_subscribe_position 12 90 0 5 2 1",
                                              "nearroom_set_user_playback_volume 12 100"));

    // The client measures the direction of each voice twice a second, and passes it to the library once a
    // second. If the head turns in between, the library must still get the current direction.
    for (int turn = 0; turn < 20; ++turn) {
        head->Transform().SetEuler({0, turn % 2 ? 90.0f : 0.0f, 0});
        Run(0.05);
        for (const std::string& call : TakeCallsFor(13)) {
            if (call.find("_position") == call.npos) continue;
            EXPECT_EQ(call, engine::Format("nearroom_update_subscribe_position 13 {0} 0 5 2 1",
                                           turn % 2 ? 180 : 90));
        }
    }
    head->Transform().SetEuler({});
    Run(1);
    TakeCallsFor(11);

    others[0]->Destroy();
    Run(1.6);
    EXPECT_THAT(TakeCallsFor(11), ElementsAre("nearroom_unsubscribe 11"));
    EXPECT_THAT(TakeCallsFor(16), Contains("nearroom_subscribe_stream_with_position 16 90 0 5 2 1"));
    EXPECT_THAT(TakeCallsFor(17), IsEmpty());

    voice->SetMuteUser(12, true);
    Run(1.6);
    EXPECT_THAT(TakeCallsFor(12), Contains("nearroom_unsubscribe 12"));
    voice->SetMuteUser(12, false);
    Run(1.6);
    EXPECT_THAT(TakeCallsFor(12), Contains("nearroom_subscribe_stream_with_position 12 90 0 5 2 1"));

    voice->OverrideVoiceRange(0);
    Run(1.6);
    EXPECT_EQ(settings->PLAYERCOUNT(), 0);
    voice->OverrideVoiceRange(std::nullopt);
    Run(1.6);
    EXPECT_EQ(settings->PLAYERCOUNT(), 5);
    voice->EndVoice();
    EXPECT_EQ(std::ranges::count_if(
                  TakeRoomCalls(), [](const auto& call) { return call.starts_with("nearroom_unsubscribe"); }),
              5);
    Run(1.1);
    EXPECT_THAT(TakeCallsFor(13), IsEmpty());
}

TEST_F(CrowdTest, SpeakersOfAMeetingAreHeardFromAnywhereAndOthersMoreQuietly) {
    Add(11, {0, 0, 2});
    Add(12, {0, 0, 2});
    Add(13, {0, 0, 200});
    Join();
    settings->AddPlayersToSpeakerWhiteList({12});
    EXPECT_THAT(settings->MeetingSpeakerList(), IsEmpty()) << "there is no meeting";
    Run(2);
    settings->EnterMeeting();
    settings->AddPlayersToSpeakerWhiteList({12, 13, 12});
    Run(1.6);
    EXPECT_THAT(TakeCallsFor(11), Contains("nearroom_set_user_playback_volume 11 40"));
    EXPECT_THAT(TakeCallsFor(12),
                testing::AllOf(Contains("nearroom_subscribe_stream_with_position 12 0 0 0 2 1"),
                               Contains("nearroom_set_user_playback_volume 12 100"),
                               Not(Contains("nearroom_unsubscribe 12"))));
    EXPECT_THAT(TakeCallsFor(13), Contains("nearroom_subscribe_stream_with_position 13 0 0 0 2 1"));
    settings->RemovePlayersFromSpeakerWhiteList({13});
    Run(1.6);
    EXPECT_THAT(TakeCallsFor(13), Contains("nearroom_unsubscribe 13"));
    settings->LeaveMeeting();
    Run(1.6);
    EXPECT_THAT(TakeCallsFor(11), Contains("nearroom_set_user_playback_volume 11 100"));
    EXPECT_THAT(TakeCallsFor(12), Contains("nearroom_subscribe_stream_with_position 12 90 0 2 2 1"));
}

TEST_F(VoiceTest, VolumesOfConferences) {
    const auto volumes = [&] { return std::pair(settings->NEARVOLUME(), settings->MIXERVOLUME()); };
    EXPECT_EQ(volumes(), std::pair(2, 1));
    settings->EnterConference();
    EXPECT_EQ(volumes(), std::pair(0x8002, 1));
    voice->SetVoiceVolume(3);
    EXPECT_EQ(volumes(), std::pair(0x8003, 3));
    settings->LeaveConference();
    EXPECT_EQ(volumes(), std::pair(3, 3));
    settings->voiceVolume = -1;
    EXPECT_EQ(volumes(), std::pair(4, 1));
    settings->SetMEETINGNEARVOLUMEPERCENT(150);
    EXPECT_EQ(settings->MEETINGNEARVOLUMEPERCENT(), 100);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
