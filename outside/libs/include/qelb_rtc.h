#ifndef QELB_RTC_H
#define QELB_RTC_H

/*
 * libqelb_rtc: voices, sounds and pictures of rooms. Needs libqelb_frame started and pumped; its rules on
 * threads hold here too.
 *
 * A room is joined with the token that the world server gave to this role for it. When the line to it breaks,
 * the library joins it again by itself. Starting a room that is joined leaves it first; anything before a
 * start, or for somebody unknown, is harmless. What is set before a start holds after it.
 *
 * Texts are NUL-terminated UTF-8 or null; they and blocks of bytes are valid only during the call. `host`
 * comes back in every callback. Flags are 0 or 1. `context` is the host activity's context, and isn't used.
 *
 * Places: `horiAngle` in degrees, from where the listener looks: 90 ahead, 0 right, 180 left, 270 behind.
 * `vertAngle` is the elevation: 0 level, 90 above, 270 below. `distance` in metres. Between two places a voice
 * glides. `nearVolume`: 0 silent, 2 normal, more is louder; with 0x8000 added the voice doesn't fall off with
 * the distance. `mixerVolume` is kept and changes nothing.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Type 100: joined; once for each start, and never from inside it. */
typedef void (*rtc_event_cb)(int32_t eventType, uint64_t data, void* host);
/* `len` bytes of UTF-8 without a terminator; the receiver releases them with frame_memory_free. */
typedef void (*rtc_message_cb)(void* message, int32_t len, void* host);
/* `yData`: width * height bytes. `uvData`: blue and red in turn for every two by two pixels, width * height / 2
 * bytes. All from 0 to 255, as in JPEG files. Both are valid until rtc_liveroom_release_video_frame(frameObj). */
typedef void (*rtc_video_cb)(void* yData, void* uvData, int32_t width, int32_t height, uint64_t userID,
                             void* frameObj, void* host);

void rtc_init(void);
/* Leaves all rooms. */
void rtc_uninit(void);
void rtc_memory_free(void* p);

/* ---- Near room: everybody speaks, and each is heard who is subscribed ----------------------------------- */

void rtc_nearroom_set_event_callback(rtc_event_cb cb, void* host);
void rtc_nearroom_set_message_callback(rtc_message_cb cb, void* host);
/* 0 is success. `isEnable`: 0 joins with the microphone muted. */
int32_t rtc_nearroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isEnable);
void rtc_nearroom_stop(void);
/* Of a subscribed user: the same as an update. */
void rtc_nearroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume);
void rtc_nearroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume);
void rtc_nearroom_unsubscribe(uint64_t userID);
/* Kept by nobody here: the world's server knows where everybody is. */
void rtc_nearroom_publish_stream_position(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ);
void rtc_nearroom_mute_microphone(int32_t isMute);
void rtc_nearroom_mute_speaker(int32_t isMute);
/* 10 ms at a time: 960 bytes, 48 kHz, one channel, 16 bits, little-endian. */
void rtc_nearroom_send_external_audio_sample(const void* data, int32_t len);
/* In percent. */
void rtc_nearroom_set_user_playback_volume(uint64_t roleID, int32_t volume);

/* ---- Call room: two people, heard from everywhere alike ------------------------------------------------- */

void rtc_phoneroom_set_message_callback(rtc_message_cb cb, void* host);
int32_t rtc_phoneroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID,
                            int32_t isEnable);
void rtc_phoneroom_stop(void);
void rtc_phoneroom_mute_microphone(int32_t isMute);
void rtc_phoneroom_mute_speaker(int32_t isMute);
void rtc_phoneroom_send_external_audio_sample(const void* data, int32_t len);

/* ---- Background-sound room: sounds that stand in the space ---------------------------------------------- */

/* Before the start. Changes nothing here. */
void rtc_bgroom_set_converter_args(int32_t spaceLevel, int32_t cellLevel);
/* The listener's place in the world, and Euler angles in degrees: x down, y to the right. */
void rtc_bgroom_update_bg_sound(float postionX, float postionY, float postionZ, float cameraAngleX,
                                float cameraAngleY, float cameraAngleZ);
int32_t rtc_bgroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID);
/* Silent until then. */
void rtc_bgroom_enable_bgm(int32_t isEnable);
void rtc_bgroom_stop(void);
void rtc_bgroom_mute_speaker(int32_t isMute);

/* ---- Live video room ------------------------------------------------------------------------------------ */

void rtc_liveroom_set_event_callback(rtc_event_cb cb, void* host);
/* Before each subscription. */
void rtc_liveroom_set_video_arrival_callback(rtc_video_cb cb, uint64_t userID, void* host);
int32_t rtc_liveroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isNormalMode);
/* Also after the room was left. Whoever keeps eight of them gets no more. */
void rtc_liveroom_release_video_frame(void* frameObj);
void rtc_liveroom_stop(void);
void rtc_liveroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume);
void rtc_liveroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume);
void rtc_liveroom_unsubscribe(uint64_t userID);
void rtc_liveroom_mute_speaker(int32_t isMute);

#ifdef __cplusplus
}
#endif

#endif
