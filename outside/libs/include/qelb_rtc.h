#ifndef QELB_RTC_H
#define QELB_RTC_H

/*
 * libqelb_rtc: voice rooms, which transmit voices, sounds and video. Start libqelb_frame first, and call
 * frame_update() every frame. The rules about threads in qelb_frame.h apply here, too.
 *
 * To join a room, pass the token that the world server has given to this player for this room. If the
 * connection breaks, the library joins the room again by itself. If you start a room that is already joined,
 * the library leaves it first. Other calls before the start, or with an unknown user, do no harm. A room that
 * was muted or turned on before the start stays so, but subscriptions from before the start are lost.
 *
 * Strings are NUL-terminated UTF-8 or null. Strings and data have to be valid only during the call. `host` is
 * passed to every callback. Flags are 0 or 1. `context` is the Android context of the client's activity, and
 * isn't used.
 *
 * Positions: `horiAngle` is the direction in degrees, relative to where the listener looks: 90 is ahead, 0
 * right, 180 left and 270 behind. `vertAngle` is the elevation: 0 is level, 90 above and 270 below.
 * `distance` is in metres. A voice moves smoothly to its new position.
 *
 * Volumes: for `nearVolume`, 0 is silent and 2 normal; more is louder. Add 0x8000 for a voice that doesn't
 * get quieter with the distance. `mixerVolume` has no effect.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Type 100 means that the room was joined. This event arrives once for each start, and never before the start
 * function has returned. */
typedef void (*rtc_event_cb)(int32_t eventType, uint64_t data, void* host);
/* `message`: `len` bytes of UTF-8 without a terminator. The receiver releases them with
 * frame_memory_free(). */
typedef void (*rtc_message_cb)(void* message, int32_t len, void* host);
/* A video frame in the format NV12. `yData`: luma, width * height bytes. `uvData`: blue and red chroma in
 * turn, one pair for every 2 x 2 pixels, width * height / 2 bytes. All values use the full range from 0 to
 * 255, as in JPEG files. Both are valid until rtc_liveroom_release_video_frame(frameObj). */
typedef void (*rtc_video_cb)(void* yData, void* uvData, int32_t width, int32_t height, uint64_t userID,
                             void* frameObj, void* host);

void rtc_init(void);
/* Leaves all rooms. */
void rtc_uninit(void);
void rtc_memory_free(void* p);

/* ---- Near room: everybody speaks, and the client subscribes to the voices that it plays ---------------- */

void rtc_nearroom_set_event_callback(rtc_event_cb cb, void* host);
void rtc_nearroom_set_message_callback(rtc_message_cb cb, void* host);
/* Joins the room. Returns 0 on success. If `isEnable` is 0, joins with the microphone muted. */
int32_t rtc_nearroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isEnable);
void rtc_nearroom_stop(void);
/* Starts to play the voice of a user. If the user is already subscribed, only updates the position. */
void rtc_nearroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume);
void rtc_nearroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume);
void rtc_nearroom_unsubscribe(uint64_t userID);
/* Has no effect, because the world server knows the positions of all players. */
void rtc_nearroom_publish_stream_position(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ);
void rtc_nearroom_mute_microphone(int32_t isMute);
void rtc_nearroom_mute_speaker(int32_t isMute);
/* Sends 10 ms of the user's voice: 960 bytes, 48 kHz, one channel, 16 bits, little-endian. */
void rtc_nearroom_send_external_audio_sample(const void* data, int32_t len);
/* Sets the volume of one user's voice, in percent. */
void rtc_nearroom_set_user_playback_volume(uint64_t roleID, int32_t volume);

/* ---- Call room: two users, whose voices come from no direction ----------------------------------------- */

void rtc_phoneroom_set_message_callback(rtc_message_cb cb, void* host);
int32_t rtc_phoneroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID,
                            int32_t isEnable);
void rtc_phoneroom_stop(void);
void rtc_phoneroom_mute_microphone(int32_t isMute);
void rtc_phoneroom_mute_speaker(int32_t isMute);
void rtc_phoneroom_send_external_audio_sample(const void* data, int32_t len);

/* ---- Background-sound room: sounds with a place in the space ------------------------------------------- */

/* May be called before the start, but has no effect. */
void rtc_bgroom_set_converter_args(int32_t spaceLevel, int32_t cellLevel);
/* Sets the listener's position in the space, and the camera's Euler angles in degrees: x turns down, y to the
 * right. */
void rtc_bgroom_update_bg_sound(float postionX, float postionY, float postionZ, float cameraAngleX,
                                float cameraAngleY, float cameraAngleZ);
int32_t rtc_bgroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID);
/* Turns the sounds on or off. They're off until the first call. */
void rtc_bgroom_enable_bgm(int32_t isEnable);
void rtc_bgroom_stop(void);
void rtc_bgroom_mute_speaker(int32_t isMute);

/* ---- Live video room ----------------------------------------------------------------------------------- */

void rtc_liveroom_set_event_callback(rtc_event_cb cb, void* host);
/* Sets the callback for the video of one user. Call this before you subscribe to the user. */
void rtc_liveroom_set_video_arrival_callback(rtc_video_cb cb, uint64_t userID, void* host);
int32_t rtc_liveroom_start(void* context, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isNormalMode);
/* Also works after the room was left. While eight frames aren't released, no new ones arrive. */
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
