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
    void InitAll() {
        nearRoom.Init();
        phone.Init();
        sounds.Init();
        live.Init();
    }
    void UninitAll() {
        nearRoom.Uninit();
        phone.Uninit();
        sounds.Uninit();
        live.Uninit();
    }
    /// Returns a buffer of the library with this text. The client must release it.
    void* Text(const std::string& text) { return library.Buffer(text); }
    /// Calls the callback that was set with the C function `setter`, as the library does when a text message
    /// arrives.
    void SendMessage(const std::string& setter, void* text, int32_t length, void* host) {
        reinterpret_cast<rtc_message_cb>(rooms.Callback(setter).callback)(text, length, host);
    }

    FakeRooms rooms;
    NearRoomRtcService nearRoom;
    PhoneRoomRtcService phone;
    BgRoomRtcService sounds;
    LiveRoomRtcService live;
};

TEST_F(RoomsTest, LibraryRunsFromTheFirstInitToTheLastUninit) {
    // Before that, nothing is called.
    sounds.Uninit();
    EXPECT_EQ(nearRoom.Start("", "token", "room", 5, true), -1);
    live.ReleaseVideoFrame(this);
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
    InitAll();
    rooms.TakeCalls();
    rooms.result = 7;

    EXPECT_EQ(nearRoom.Start("a.cer", "T", "R", 5, true), 7) << "Start() must return the library's result";
    nearRoom.SubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    nearRoom.UpdateSubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    nearRoom.UnsubscribeStream(9);
    nearRoom.SetUserPlaybackVolume(9, 40);
    nearRoom.MuteMicrophone(true);
    nearRoom.MuteSpeaker(false);
    nearRoom.SendExternalAudioSample({});
    EXPECT_EQ(rooms.Count("rtc_nearroom_send_external_audio_sample"), 0) << "empty sound isn't sent";
    nearRoom.Stop();
    EXPECT_THAT(
        rooms.TakeCalls(),
        ElementsAre("rtc_nearroom_set_event_callback", "rtc_nearroom_set_message_callback",
                    "rtc_nearroom_start T R 5 1",
                    "rtc_nearroom_subscribe_stream_with_position 9 90 1 2.5 3 4",
                    "rtc_nearroom_update_subscribe_position 9 90 1 2.5 3 4", "rtc_nearroom_unsubscribe 9",
                    "rtc_nearroom_set_user_playback_volume 9 40", "rtc_nearroom_mute_microphone 1",
                    "rtc_nearroom_mute_speaker 0", "rtc_nearroom_stop"));
    UninitAll();
}

TEST_F(RoomsTest, OtherRoomsPassTheirArgumentsToTheirOwnFunctions) {
    InitAll();
    rooms.TakeCalls();

    phone.Start("", "T", "R", 5, false);
    EXPECT_THAT(rooms.TakeCalls(),
                ElementsAre("rtc_phoneroom_set_message_callback", "rtc_phoneroom_start T R 5 0"));

    sounds.SetConvertArgs(1, 2);
    sounds.Start("", "T", "R", 5);
    sounds.EnableBgm(true);
    EXPECT_THAT(rooms.TakeCalls(), ElementsAre("rtc_bgroom_set_converter_args 1 2", "rtc_bgroom_start T R 5",
                                               "rtc_bgroom_enable_bgm 1"));

    live.Start("", "T", "R", 5, false);
    live.SubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    live.UpdateSubscribeStreamWithPosition(9, 90, 1, 2.5f, 3, 4);
    EXPECT_THAT(rooms.TakeCalls(),
                ElementsAre("rtc_liveroom_set_event_callback", "rtc_liveroom_start T R 5 0",
                            "rtc_liveroom_set_video_arrival_callback 9",
                            "rtc_liveroom_subscribe_stream_with_position 9 90 1 2.5 3 4",
                            "rtc_liveroom_update_subscribe_position 9 90 1 2.5 3 4"));
    UninitAll();
}

/// The fixture also checks that each buffer is released exactly once.
TEST_F(RoomsTest, EventsAndMessagesReachTheirRoomUntilUninit) {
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
    // The pointer by which the library tells the client which room a message is for.
    void* const host = rooms.Callback(messages).host;

    // Only event 100 means that the login has succeeded.
    rooms.Event(events, 99);
    EXPECT_THAT(TakeHeard(), IsEmpty());
    rooms.Event(events, 100);
    EXPECT_THAT(TakeHeard(), ElementsAre("login"));

    // A message is cut to its length. An error of the listener is logged.
    SendMessage(messages, Text("hello!"), 5, host);
    SendMessage(messages, Text("fail"), 4, host);
    EXPECT_THAT(TakeHeard(), ElementsAre("hello", "fail"));
    EXPECT_THAT(TakeErrors(), ElementsAre("[QELBase][NearRoom.NearRoomMessageCallback]Error:on purpose"));

    // Invalid messages and those for another room are ignored.
    SendMessage(messages, nullptr, 5, host);
    SendMessage(messages, Text("no host"), 7, nullptr);
    SendMessage(messages, Text("damaged"), -7, host);
    live.Start("", "T", "R", 5, true);
    void* const otherRoom = rooms.Callback("rtc_liveroom_set_event_callback").host;
    SendMessage(messages, Text("another room's"), 7, otherRoom);
    EXPECT_THAT(TakeHeard(), IsEmpty());

    // After Uninit(), everything is.
    nearRoom.Uninit();
    SendMessage(messages, Text("too late"), 8, host);
    rooms.Event(events, 100);
    EXPECT_THAT(TakeHeard(), IsEmpty());
    live.Uninit();
}

TEST_F(RoomsTest, VideoFrameIsReleasedUnlessAListenerTakesIt) {
    live.Init();
    live.Start("", "T", "R", 5, true);
    live.SubscribeStreamWithPosition(9, 90, 0, 1, 2, 1);
    const FakeRooms::Heard callback = rooms.Callback("rtc_liveroom_set_video_arrival_callback");
    // Lets a frame of 4 x 2 pixels arrive. Returns how many frames the client releases during that time.
    const auto sendFrameAndCountReleased = [&] {
        const int before = rooms.Count("rtc_liveroom_release_video_frame");
        reinterpret_cast<rtc_video_cb>(callback.callback)(nullptr, nullptr, 4, 2, 9, this, callback.host);
        return rooms.Count("rtc_liveroom_release_video_frame") - before;
    };
    EXPECT_EQ(sendFrameAndCountReleased(), 1) << "there is no listener";

    // This listener takes one frame, and unsubscribes during the call.
    using Video = Protocol::ILiveRoomRtcService::VideoEvent::Handler;
    const Video takesOne = [&](void*, void*, int32_t width, int32_t height, uint64_t user, void*) {
        heard.push_back(engine::Format("{0}x{1} of {2}", width, height, user));
        live.OnVideoArrival() -= takesOne;
    };
    live.OnVideoArrival() += takesOne;
    EXPECT_EQ(sendFrameAndCountReleased(), 0);
    EXPECT_THAT(TakeHeard(), ElementsAre("4x2 of 9"));

    // The owner of this listener is gone.
    auto owner = std::make_shared<int>();
    live.OnVideoArrival() += Video(owner, [](void*, void*, int32_t, int32_t, uint64_t, void*) {});
    owner.reset();
    EXPECT_EQ(sendFrameAndCountReleased(), 1);

    // This listener may have kept the frame before it throws.
    live.OnVideoArrival() +=
        [](void*, void*, int32_t, int32_t, uint64_t, void*) { throw std::runtime_error("on purpose"); };
    EXPECT_EQ(sendFrameAndCountReleased(), 0);
    EXPECT_THAT(TakeErrors(),
                ElementsAre("[QELBase][LiveRoom.LiveRoomVideoArrivalCallback]Error:on purpose"));

    // The listener is still there, but the room is gone.
    live.Uninit();
    EXPECT_EQ(sendFrameAndCountReleased(), 1);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Rtc
