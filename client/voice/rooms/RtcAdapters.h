#pragma once

#include "client/world/native/NativeFunction.h"
#include "outside/libs/include/qelb_rtc.h"

// Tables of the C functions in the native library for voice rooms. client/world/native/Adapters.h explains
// the format.

#define RTC_LIBRARY_FUNCTIONS(FUNCTION) \
    FUNCTION(Init, rtc_init)            \
    FUNCTION(Uninit, rtc_uninit)        \
    FUNCTION(MemoryFree, rtc_memory_free)

#define NEAR_ROOM_FUNCTIONS(FUNCTION)                                                   \
    FUNCTION(SetEventCallback, rtc_nearroom_set_event_callback)                         \
    FUNCTION(SetMessageCallback, rtc_nearroom_set_message_callback)                     \
    FUNCTION(Start, rtc_nearroom_start)                                                 \
    FUNCTION(Stop, rtc_nearroom_stop)                                                   \
    FUNCTION(SubscribeStreamWithPosition, rtc_nearroom_subscribe_stream_with_position)  \
    FUNCTION(UpdateSubscribeStreamWithPosition, rtc_nearroom_update_subscribe_position) \
    FUNCTION(UnsubscribeStream, rtc_nearroom_unsubscribe)                               \
    FUNCTION(PublishStreamPosition, rtc_nearroom_publish_stream_position)               \
    FUNCTION(MuteMicrophone, rtc_nearroom_mute_microphone)                              \
    FUNCTION(MuteSpeaker, rtc_nearroom_mute_speaker)                                    \
    FUNCTION(SendExternalAudioSample, rtc_nearroom_send_external_audio_sample)          \
    FUNCTION(SetUserPlaybackVolume, rtc_nearroom_set_user_playback_volume)

#define PHONE_ROOM_FUNCTIONS(FUNCTION)                               \
    FUNCTION(SetMessageCallback, rtc_phoneroom_set_message_callback) \
    FUNCTION(Start, rtc_phoneroom_start)                             \
    FUNCTION(Stop, rtc_phoneroom_stop)                               \
    FUNCTION(MuteMicrophone, rtc_phoneroom_mute_microphone)          \
    FUNCTION(MuteSpeaker, rtc_phoneroom_mute_speaker)                \
    FUNCTION(SendExternalAudioSample, rtc_phoneroom_send_external_audio_sample)

#define BG_ROOM_FUNCTIONS(FUNCTION)                         \
    FUNCTION(SetConvertArgs, rtc_bgroom_set_converter_args) \
    FUNCTION(UpdateBgSound, rtc_bgroom_update_bg_sound)     \
    FUNCTION(Start, rtc_bgroom_start)                       \
    FUNCTION(EnableBgm, rtc_bgroom_enable_bgm)              \
    FUNCTION(Stop, rtc_bgroom_stop)                         \
    FUNCTION(MuteSpeaker, rtc_bgroom_mute_speaker)

#define LIVE_ROOM_FUNCTIONS(FUNCTION)                                                   \
    FUNCTION(SetEventCallback, rtc_liveroom_set_event_callback)                         \
    FUNCTION(SetVideoArrivalCallback, rtc_liveroom_set_video_arrival_callback)          \
    FUNCTION(Start, rtc_liveroom_start)                                                 \
    FUNCTION(ReleaseVideoFrame, rtc_liveroom_release_video_frame)                       \
    FUNCTION(Stop, rtc_liveroom_stop)                                                   \
    FUNCTION(SubscribeStreamWithPosition, rtc_liveroom_subscribe_stream_with_position)  \
    FUNCTION(UpdateSubscribeStreamWithPosition, rtc_liveroom_update_subscribe_position) \
    FUNCTION(UnsubscribeStream, rtc_liveroom_unsubscribe)                               \
    FUNCTION(MuteSpeaker, rtc_liveroom_mute_speaker)

#define RTC_FUNCTION(name, function) \
    inline static Frame::Common::NativeFunction<decltype(::function)> name{"qelb_rtc", #function};

namespace Telvo::Zuzi::QEL::Rtc::Core::Adapter {

struct RtcAdapter {
    RTC_LIBRARY_FUNCTIONS(RTC_FUNCTION)
};
struct NearRoomAdapter {
    NEAR_ROOM_FUNCTIONS(RTC_FUNCTION)
};
struct PhoneRoomAdapter {
    PHONE_ROOM_FUNCTIONS(RTC_FUNCTION)
};
struct BGRoomAdapter {
    BG_ROOM_FUNCTIONS(RTC_FUNCTION)
};
struct LiveRoomAdapter {
    LIVE_ROOM_FUNCTIONS(RTC_FUNCTION)
};

}  // namespace Telvo::Zuzi::QEL::Rtc::Core::Adapter

#undef RTC_FUNCTION
