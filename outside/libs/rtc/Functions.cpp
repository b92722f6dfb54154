// The library's functions, over its four rooms.

#include <algorithm>
#include <cmath>
#include <sstream>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/include/qelb_door.h"
#include "outside/libs/include/qelb_rtc.h"
#include "outside/libs/rtc/Room.h"

namespace {

/// The rooms, and the studio that steps them.
struct Library {
    ~Library() { End(); }
    /// Leaves the rooms and ends the thread.
    void End() {
        for (Room* room : {&near, &phone, &background, &live}) {
            room->Stop();
            studio.Do([room] { room->Clear(); });
        }
        studio.End();
    }

    Frames frames;
    Room near{Room::Hears::Chosen, studio, frames};
    Room phone{Room::Hears::All, studio, frames};
    Room background{Room::Hears::Described, studio, frames};
    Room live{Room::Hears::Chosen, studio, frames};
    Studio studio{[this](float seconds, ALCcontext* context) {
        bool busy = false;
        for (Room* room : {&near, &phone, &background, &live}) busy |= room->Step(seconds, context);
        return busy;
    }};
};

Library& The() {
    static Library library;
    return library;
}

// --- The record of calls

struct Record {
    bool on = false;
    std::string lines, read;
};
Record& TheRecord() {
    static Record record;
    return record;
}

template <typename... Arguments>
void Note(const char* function, const Arguments&... arguments) {
    if (!TheRecord().on) return;
    std::ostringstream line;
    line << function;
    ((line << ' ' << arguments), ...);
    TheRecord().lines += line.str() + "\n";
}
#define NOTE(...) Note(__func__ __VA_OPT__(, ) __VA_ARGS__)

const char* Known(const char* text) { return text ? text : ""; }

// --- Places

/// The metres up to which one hears somebody as if they stood close, and a show. That isn't to drown the
/// music of a stage near by.
constexpr float VoiceReach = 1.5f, ShowReach = 2.5f;

Placing PlacingOf(float horizontal, float vertical, float distance, int32_t nearVolume,
                  float reach = VoiceReach) {
    constexpr float Radians = 0.01745329f;
    constexpr int32_t Everywhere = 0x8000, Normal = 2, Loudest = 8;
    const int32_t volume = nearVolume < 0 ? 0 : std::min(nearVolume & (Everywhere - 1), Loudest);
    const bool falls = nearVolume < 0 || !(nearVolume & Everywhere);
    const float loudness =
        static_cast<float>(volume) / Normal * (falls ? reach / std::max(distance, reach) : 1);
    // Without a distance it is all around, as the speakers of a meeting are.
    constexpr float Arm = 0.5f;
    const float aside = std::clamp(distance / Arm, 0.0f, 1.0f), level = aside * std::cos(vertical * Radians);
    const Placing placing{level * std::cos(horizontal * Radians), aside * std::sin(vertical * Radians),
                          level * std::sin(horizontal * Radians), loudness};
    return std::isfinite(placing.x + placing.y + placing.z + loudness) ? placing.Turned(Heading())
                                                                       : Placing{};
}

void Speak(Room& room, const void* data, int32_t length) {
    if (data && length > 1)
        room.speech.Add({static_cast<const int16_t*>(data), static_cast<size_t>(length) / sizeof(int16_t)});
}

}  // namespace

extern "C" {

void rtc_init(void) { NOTE(); }
void rtc_uninit(void) {
    NOTE();
    The().End();
}
void rtc_memory_free(void* p) { qelb::Release(p); }

// --- Near room

void rtc_nearroom_set_event_callback(rtc_event_cb cb, void* host) {
    NOTE();
    The().near.events = {cb, host};
}
void rtc_nearroom_set_message_callback(rtc_message_cb cb, void* host) {
    NOTE();
    The().near.messages = {cb, host};
}
int32_t rtc_nearroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isEnable) {
    NOTE(Known(roomName), roleID, isEnable);
    if (!isEnable) The().near.speech.SetMuted(true);
    The().near.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_nearroom_stop(void) {
    NOTE();
    The().near.Stop();
}
void rtc_nearroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    The().near.Subscribe(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume));
}
void rtc_nearroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    The().near.Update(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume));
}
void rtc_nearroom_unsubscribe(uint64_t userID) {
    NOTE(userID);
    The().near.Unsubscribe(userID);
}
// The world's server knows where everybody is.
void rtc_nearroom_publish_stream_position(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ) {
    NOTE(roleID, posX, posY, posZ);
}
void rtc_nearroom_mute_microphone(int32_t isMute) {
    NOTE(isMute);
    The().near.speech.SetMuted(isMute);
}
void rtc_nearroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    The().near.SetMuted(isMute);
}
void rtc_nearroom_send_external_audio_sample(const void* data, int32_t len) {
    NOTE(len);
    Speak(The().near, data, len);
}
void rtc_nearroom_set_user_playback_volume(uint64_t roleID, int32_t volume) {
    NOTE(roleID, volume);
    The().near.SetLoudness(roleID, static_cast<float>(std::clamp(volume, 0, 400)) / 100);
}

// --- Call room

void rtc_phoneroom_set_message_callback(rtc_message_cb cb, void* host) {
    NOTE();
    The().phone.messages = {cb, host};
}
int32_t rtc_phoneroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                            int32_t isEnable) {
    NOTE(Known(roomName), roleID, isEnable);
    if (!isEnable) The().phone.speech.SetMuted(true);
    The().phone.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_phoneroom_stop(void) {
    NOTE();
    The().phone.Stop();
}
void rtc_phoneroom_mute_microphone(int32_t isMute) {
    NOTE(isMute);
    The().phone.speech.SetMuted(isMute);
}
void rtc_phoneroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    The().phone.SetMuted(isMute);
}
void rtc_phoneroom_send_external_audio_sample(const void* data, int32_t len) {
    NOTE(len);
    Speak(The().phone, data, len);
}

// --- Background-sound room

// The server's places are those of the world.
void rtc_bgroom_set_converter_args(int32_t spaceLevel, int32_t cellLevel) { NOTE(spaceLevel, cellLevel); }
void rtc_bgroom_update_bg_sound(float postionX, float postionY, float postionZ, float cameraAngleX,
                                float cameraAngleY, float cameraAngleZ) {
    NOTE(postionX, postionY, postionZ, cameraAngleX, cameraAngleY, cameraAngleZ);
    // What the camera and OpenAL's listener have in common is left to the latter.
    constexpr float Degrees = 57.29578f;
    The().background.Listen({postionX, postionY, postionZ}, cameraAngleY - Heading() * Degrees);
}
int32_t rtc_bgroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID) {
    NOTE(Known(roomName), roleID);
    The().background.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_bgroom_enable_bgm(int32_t isEnable) {
    NOTE(isEnable);
    The().background.SetEnabled(isEnable);
}
void rtc_bgroom_stop(void) {
    NOTE();
    The().background.Stop();
}
void rtc_bgroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    The().background.SetMuted(isMute);
}

// --- Live video room

void rtc_liveroom_set_event_callback(rtc_event_cb cb, void* host) {
    NOTE();
    The().live.events = {cb, host};
}
void rtc_liveroom_set_video_arrival_callback(rtc_video_cb cb, uint64_t userID, void* host) {
    NOTE(userID);
    The().live.pictures[userID] = {cb, host};
}
int32_t rtc_liveroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isNormalMode) {
    NOTE(Known(roomName), roleID, isNormalMode);
    The().live.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_liveroom_release_video_frame(void* frameObj) { The().frames.Release(frameObj); }
void rtc_liveroom_stop(void) {
    NOTE();
    The().live.Stop();
}
void rtc_liveroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    The().live.Subscribe(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume, ShowReach));
}
void rtc_liveroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    The().live.Update(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume, ShowReach));
}
void rtc_liveroom_unsubscribe(uint64_t userID) {
    NOTE(userID);
    The().live.Unsubscribe(userID);
}
void rtc_liveroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    The().live.SetMuted(isMute);
}

// --- The door

void qelb_push_frame(uint64_t userID, int32_t width, int32_t height) {
    constexpr char Grey = '\x80';
    const size_t pixels = static_cast<size_t>(width) * static_cast<size_t>(height);
    qelb::Post(The().live.Hand(userID, width, height, std::string(pixels + pixels / 2, Grey)));
}
int32_t qelb_live_frames(void) { return The().frames.Out(); }
const char* qelb_room_calls(void) {
    Record& record = TheRecord();
    record.on = true;
    record.read = std::exchange(record.lines, "");
    return record.read.c_str();
}

}  // extern "C"
