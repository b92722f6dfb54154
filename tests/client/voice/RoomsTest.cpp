#include "client/voice/rooms/RoomServices.h"
#include "tests/client/voice/FakeRooms.h"
#include "tests/client/world/WorldTest.h"

namespace Telvo::Zuzi::QEL::Rtc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Fixture with a service for each kind of voice room, on top of a fake of the native library. No service is
/// initialised yet. Each call of the fake becomes a line with the function's name and its arguments.
class RoomsTest : public WorldTest {
protected:
    void TearDown() override {
        nearRoom.Uninit();
        phone.Uninit();
        sounds.Uninit();
        live.Uninit();
        WorldTest::TearDown();
    }
    void InitAll() {
        nearRoom.Init();
        phone.Init();
        sounds.Init();
        live.Init();
    }
    // These two join a room as player 5. They return the library's result.
    int32_t JoinNearRoom() { return nearRoom.Start("", "token", "room", 5, /*isEnable=*/true); }
    int32_t JoinLiveRoom() { return live.Start("", "token", "room", 5, /*isNormalMode=*/false); }

    /// Sends a text message to the near room's callback. `host` tells the client which room it's for.
    void SendMessage(const std::string& text, int32_t length, void* host) {
        rooms.SendNearRoomMessage(library.Buffer(text), length, host);
    }
    /// Sends a frame of player 9's video, with 4 x 2 pixels. Returns whether the client releases it at once.
    bool ClientReleasesNextFrame() {
        const std::string release = "rtc_liveroom_release_video_frame";
        const int before = rooms.Count(release);
        const FakeRooms::Listener listener = rooms.Callback("rtc_liveroom_set_video_arrival_callback");
        reinterpret_cast<rtc_video_cb>(listener.callback)(/*yData=*/nullptr, /*uvData=*/nullptr, /*width=*/4,
                                                          /*height=*/2, /*userID=*/9, /*frameObj=*/this,
                                                          listener.host);
        EXPECT_LE(rooms.Count(release), before + 1);
        return rooms.Count(release) > before;
    }

    FakeRooms rooms;
    NearRoomRtcService nearRoom;
    PhoneRoomRtcService phone;
    BgRoomRtcService sounds;
    LiveRoomRtcService live;
};

TEST_F(RoomsTest, LibraryRunsFromTheFirstInitToTheLastUninit) {
    // Before the first Init(), the services don't call the library.
    sounds.Uninit();
    EXPECT_EQ(JoinNearRoom(), -1);
    live.ReleaseVideoFrame(/*frameObj=*/this);
    EXPECT_THAT(rooms.TakeCalls(), IsEmpty());

    // Each service is initialised twice, but that counts once.
    InitAll();
    InitAll();
    EXPECT_THAT(rooms.TakeCalls(), ElementsAre("rtc_init"));

    nearRoom.Uninit();
    nearRoom.Uninit();
    phone.Uninit();
    sounds.Uninit();
    EXPECT_THAT(rooms.TakeCalls(), IsEmpty()) << "the live room still needs the library";
    live.Uninit();
    EXPECT_THAT(rooms.TakeCalls(), ElementsAre("rtc_uninit"));
}

TEST_F(RoomsTest, NearRoomPassesItsArgumentsToTheLibrary) {
    nearRoom.Init();
    rooms.result = 7;
    EXPECT_EQ(JoinNearRoom(), 7) << "the library's result";
    // The voice of player 9 has two angles, a distance and two volumes.
    nearRoom.SubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    nearRoom.UpdateSubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    nearRoom.UnsubscribeStream(9);
    nearRoom.SetUserPlaybackVolume(9, 40);
    nearRoom.MuteMicrophone(true);
    nearRoom.MuteSpeaker(false);
    nearRoom.Stop();
    EXPECT_THAT(
        rooms.TakeCalls(),
        ElementsAre("rtc_init", "rtc_nearroom_set_event_callback", "rtc_nearroom_set_message_callback",
                    "rtc_nearroom_start token room 5 1",
                    "rtc_nearroom_subscribe_stream_with_position 9 90 1 2.5 3 4",
                    "rtc_nearroom_update_subscribe_position 9 90 1 2.5 3 4", "rtc_nearroom_unsubscribe 9",
                    "rtc_nearroom_set_user_playback_volume 9 40", "rtc_nearroom_mute_microphone 1",
                    "rtc_nearroom_mute_speaker 0", "rtc_nearroom_stop"));
}

TEST_F(RoomsTest, SoundIsSentUnlessItIsEmpty) {
    nearRoom.Init();
    nearRoom.SendExternalAudioSample(std::vector<uint8_t>(960, 'a'));
    nearRoom.SendExternalAudioSample({});
    EXPECT_EQ(rooms.Count("rtc_nearroom_send_external_audio_sample"), 1);
    EXPECT_EQ(rooms.sound, std::string(960, 'a'));
}

TEST_F(RoomsTest, OtherRoomsPassTheirArgumentsToTheirOwnFunctions) {
    phone.Init();
    phone.Start("", "token", "room", 5, /*isEnable=*/false);
    EXPECT_THAT(rooms.TakeCalls(), ElementsAre("rtc_init", "rtc_phoneroom_set_message_callback",
                                               "rtc_phoneroom_start token room 5 0"));

    sounds.Init();
    sounds.SetConvertArgs(/*spaceLevel=*/1, /*cellLevel=*/2);
    sounds.Start("", "token", "room", 5);
    sounds.EnableBgm(true);
    EXPECT_THAT(rooms.TakeCalls(), ElementsAre("rtc_bgroom_set_converter_args 1 2",
                                               "rtc_bgroom_start token room 5", "rtc_bgroom_enable_bgm 1"));

    // The live room also has video, with a callback for each player.
    live.Init();
    JoinLiveRoom();
    live.SubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    live.UpdateSubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    EXPECT_THAT(rooms.TakeCalls(),
                ElementsAre("rtc_liveroom_set_event_callback", "rtc_liveroom_start token room 5 0",
                            "rtc_liveroom_set_video_arrival_callback 9",
                            "rtc_liveroom_subscribe_stream_with_position 9 90 1 2.5 3 4",
                            "rtc_liveroom_update_subscribe_position 9 90 1 2.5 3 4"));
}

TEST_F(RoomsTest, OnlyEvent100MeansThatTheRoomWasJoined) {
    nearRoom.OnNearRoomLoginSuccess() += [this] { heard.push_back("joined"); };
    nearRoom.Init();
    JoinNearRoom();
    const std::string callback = "rtc_nearroom_set_event_callback";
    rooms.SendEvent(callback, 99);
    EXPECT_THAT(TakeHeard(), IsEmpty());
    rooms.SendEvent(callback, 100);
    EXPECT_THAT(TakeHeard(), ElementsAre("joined"));

    nearRoom.Uninit();
    rooms.SendEvent(callback, 100);
    EXPECT_THAT(TakeHeard(), IsEmpty()) << "the room isn't in use any more";
}

TEST_F(RoomsTest, RoomGetsOnlyItsOwnIntactMessages) {
    nearRoom.OnNearRoomMessage() += [this](const std::string& text) {
        heard.push_back(text);
        if (text == "fail") throw std::runtime_error("on purpose");
    };
    InitAll();
    JoinNearRoom();
    JoinLiveRoom();
    // The library uses these pointers to tell the client which room a message is for.
    void* const host = rooms.Callback("rtc_nearroom_set_message_callback").host;
    void* const hostOfLiveRoom = rooms.Callback("rtc_liveroom_set_event_callback").host;

    SendMessage("hello!", /*length=*/5, host);
    EXPECT_THAT(TakeHeard(), ElementsAre("hello"));
    SendMessage("fail", /*length=*/4, host);
    EXPECT_THAT(TakeHeard(), ElementsAre("fail"));
    EXPECT_THAT(TakeErrors(), ElementsAre("[QELBase][NearRoom.NearRoomMessageCallback]Error:on purpose"));

    SendMessage("for the live room", /*length=*/17, hostOfLiveRoom);
    SendMessage("for no room", /*length=*/11, /*host=*/nullptr);
    SendMessage("damaged", /*length=*/-7, host);
    rooms.SendNearRoomMessage(/*text=*/nullptr, /*length=*/5, host);
    nearRoom.Uninit();
    SendMessage("too late", /*length=*/8, host);
    EXPECT_THAT(TakeHeard(), IsEmpty());
}

TEST_F(RoomsTest, VideoFrameIsReleasedUnlessAListenerTakesIt) {
    live.Init();
    JoinLiveRoom();
    live.SubscribeStreamWithPosition(9, 90, 0, 1, 2, 1);
    EXPECT_TRUE(ClientReleasesNextFrame()) << "there is no listener";

    // This listener takes one frame, and unsubscribes during the call.
    using Listener = Protocol::ILiveRoomRtcService::VideoEvent::Handler;
    const Listener takesOne = [&](void*, void*, int32_t width, int32_t height, uint64_t player, void*) {
        heard.push_back(engine::Format("{0}x{1} of {2}", width, height, player));
        live.OnVideoArrival() -= takesOne;
    };
    live.OnVideoArrival() += takesOne;
    EXPECT_FALSE(ClientReleasesNextFrame());
    EXPECT_THAT(TakeHeard(), ElementsAre("4x2 of 9"));

    auto owner = std::make_shared<int>();
    live.OnVideoArrival() += Listener(owner, [](auto...) {});
    owner.reset();
    EXPECT_TRUE(ClientReleasesNextFrame()) << "the listener's owner is gone";

    // A listener that throws may have taken the frame before that.
    live.OnVideoArrival() += [](auto...) { throw std::runtime_error("on purpose"); };
    EXPECT_FALSE(ClientReleasesNextFrame());
    EXPECT_THAT(TakeErrors(),
                ElementsAre("[QELBase][LiveRoom.LiveRoomVideoArrivalCallback]Error:on purpose"));

    live.Uninit();
    EXPECT_TRUE(ClientReleasesNextFrame()) << "the room isn't in use any more";
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
