#include "client/voice/rooms/RoomServices.h"
#include "tests/client/voice/FakeRooms.h"
#include "tests/client/world/WorldTest.h"

namespace Telvo::Zuzi::QEL::Rtc {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class RoomsTest : public WorldTest {
protected:
    void* Text(const std::string& text) { return library.Buffer(text); }
    void Message(const std::string& setter, void* text, int32_t length, void* host) {
        reinterpret_cast<rtc_message_cb>(rooms.Callback(setter).callback)(text, length, host);
    }

    FakeRooms rooms;
    NearRoomRtcService nearRoom;
    PhoneRoomRtcService phone;
    BgRoomRtcService sounds;
    LiveRoomRtcService live;
};

TEST_F(RoomsTest, TheLibraryRunsWhileAnyRoomIsUsed) {
    sounds.Uninit();
    EXPECT_EQ(nearRoom.Start("", "token", "room", 5, true), -1);
    live.ReleaseVideoFrame(this);
    EXPECT_THAT(rooms.TakeCalls(), IsEmpty()) << "nothing was initialised";

    for (int i = 0; i < 2; ++i) {
        nearRoom.Init();
        phone.Init();
        sounds.Init();
        live.Init();
    }
    EXPECT_THAT(rooms.TakeCalls(), ElementsAre("rtc_init"));
    nearRoom.Uninit();
    nearRoom.Uninit();
    phone.Uninit();
    sounds.Uninit();
    EXPECT_THAT(rooms.TakeCalls(), IsEmpty());
    live.Uninit();
    EXPECT_THAT(rooms.TakeCalls(), ElementsAre("rtc_uninit"));
}

TEST_F(RoomsTest, EachOperationReachesItsOwnFunction) {
    nearRoom.Init();
    phone.Init();
    sounds.Init();
    live.Init();
    rooms.TakeCalls();
    rooms.result = 7;

    EXPECT_EQ(nearRoom.Start("a.cer", "T", "R", 5, true), 7);
    nearRoom.SubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    nearRoom.UpdateSubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    nearRoom.UnsubscribeStream(9);
    nearRoom.SetUserPlaybackVolume(9, 40);
    nearRoom.MuteMicrophone(true);
    nearRoom.MuteSpeaker(false);
    nearRoom.SendExternalAudioSample({});
    EXPECT_EQ(rooms.Count("rtc_nearroom_send_external_audio_sample"), 0) << "nothing to say";
    nearRoom.Stop();
    EXPECT_THAT(
        rooms.TakeCalls(),
        ElementsAre("rtc_nearroom_set_event_callback", "rtc_nearroom_set_message_callback",
                    "rtc_nearroom_start T R 5 1",
                    "rtc_nearroom_subscribe_stream_with_position 9 90 1 2.5 3 4",
                    "rtc_nearroom_update_subscribe_position 9 90 1 2.5 3 4", "rtc_nearroom_unsubscribe 9",
                    "rtc_nearroom_set_user_playback_volume 9 40", "rtc_nearroom_mute_microphone 1",
                    "rtc_nearroom_mute_speaker 0", "rtc_nearroom_stop"));

    phone.Start("", "T", "R", 5, false);
    sounds.SetConvertArgs(1, 2);
    sounds.Start("", "T", "R", 5);
    sounds.EnableBgm(true);
    live.Start("", "T", "R", 5, false);
    live.SubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    live.UpdateSubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    EXPECT_THAT(rooms.TakeCalls(),
                ElementsAre("rtc_phoneroom_set_message_callback", "rtc_phoneroom_start T R 5 0",
                            "rtc_bgroom_set_converter_args 1 2", "rtc_bgroom_start T R 5",
                            "rtc_bgroom_enable_bgm 1", "rtc_liveroom_set_event_callback",
                            "rtc_liveroom_start T R 5 0", "rtc_liveroom_set_video_arrival_callback 9",
                            "rtc_liveroom_subscribe_stream_with_position 9 90 1 2.5 3 4",
                            "rtc_liveroom_update_subscribe_position 9 90 1 2.5 3 4"));
    nearRoom.Uninit();
    phone.Uninit();
    sounds.Uninit();
    live.Uninit();
}

/// The fixture also checks that each buffer is released exactly once.
TEST_F(RoomsTest, CallbacksFindTheirRoomWhileItIsUsed) {
    const std::string events = "rtc_nearroom_set_event_callback";
    const std::string messages = "rtc_nearroom_set_message_callback";
    nearRoom.OnNearRoomLoginSuccess() += [this] { heard.push_back("login"); };
    nearRoom.OnNearRoomMessage() += [this](const std::string& text) {
        heard.push_back(text);
        if (text == "fail") throw std::runtime_error("on purpose");
    };
    nearRoom.Init();
    live.Init();
    nearRoom.Start("", "T", "R", 5, true);
    void* const host = rooms.Callback(messages).host;

    rooms.Event(events, 99);
    rooms.Event(events, 100);
    Message(messages, Text("hello!"), 5, host);
    Message(messages, Text("fail"), 4, host);
    EXPECT_THAT(TakeHeard(), ElementsAre("login", "hello", "fail"));
    EXPECT_THAT(TakeErrors(), ElementsAre("[QELBase][NearRoom.NearRoomMessageCallback]Error:on purpose"));

    Message(messages, nullptr, 5, host);
    Message(messages, Text("no host"), 7, nullptr);
    Message(messages, Text("damaged"), -7, host);
    live.Start("", "T", "R", 5, true);
    Message(messages, Text("another room's"), 7, rooms.Callback("rtc_liveroom_set_event_callback").host);
    nearRoom.Uninit();
    Message(messages, Text("too late"), 8, host);
    rooms.Event(events, 100);
    EXPECT_THAT(TakeHeard(), IsEmpty());
    live.Uninit();
}

TEST_F(RoomsTest, AFrameThatNobodyTakesGoesBack) {
    live.Init();
    live.Start("", "T", "R", 5, true);
    live.SubscribeStreamWithPosition(9, 90, 0, 1, 2, 1);
    const FakeRooms::Heard video = rooms.Callback("rtc_liveroom_set_video_arrival_callback");
    int released = 0;
    const auto arrive = [&] {
        const int before = rooms.Count("rtc_liveroom_release_video_frame");
        reinterpret_cast<rtc_video_cb>(video.callback)(nullptr, nullptr, 4, 2, 9, this, video.host);
        released = rooms.Count("rtc_liveroom_release_video_frame") - before;
    };
    arrive();
    EXPECT_EQ(released, 1) << "no listener";

    using Video = Protocol::ILiveRoomRtcService::VideoEvent::Handler;
    const Video takesOne = [&](void*, void*, int32_t width, int32_t height, uint64_t user, void*) {
        heard.push_back(engine::Format("{0}x{1} of {2}", width, height, user));
        live.OnVideoArrival() -= takesOne;
    };
    live.OnVideoArrival() += takesOne;
    arrive();
    EXPECT_EQ(released, 0) << "the listener has it, though it has left";
    EXPECT_THAT(TakeHeard(), ElementsAre("4x2 of 9"));

    auto owner = std::make_shared<int>();
    live.OnVideoArrival() += Video(owner, [](void*, void*, int32_t, int32_t, uint64_t, void*) {});
    owner.reset();
    arrive();
    EXPECT_EQ(released, 1) << "the listener is gone";

    live.OnVideoArrival() +=
        [](void*, void*, int32_t, int32_t, uint64_t, void*) { throw std::runtime_error("on purpose"); };
    arrive();
    EXPECT_EQ(released, 0) << "it may have kept the frame";
    EXPECT_THAT(TakeErrors(),
                ElementsAre("[QELBase][LiveRoom.LiveRoomVideoArrivalCallback]Error:on purpose"));
    live.Uninit();
    arrive();
    EXPECT_EQ(released, 1) << "the room is gone";
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
