// The functions in qelb_rtc.h. They pass their calls on to the client's four voice rooms.

#include <algorithm>
#include <cmath>
#include <sstream>

#include "outside/libs/frame/Frame.h"
#include "outside/libs/include/qelb_rtc.h"
#include "outside/libs/include/qelb_test.h"
#include "outside/libs/rtc/Room.h"

namespace {

/// The four voice rooms that a client can join at the same time, and the audio thread that they share.
/// `near`: voices of players nearby. `phone`: a call. `background`: sounds of the space. `live`: a live show.
struct Library {
    ~Library() { End(); }
    /// Leaves all rooms and ends the audio thread.
    void End() {
        for (Room* room : {&near, &phone, &background, &live}) {
            room->Stop();
            audioThread.Post([room] { room->Clear(); });
        }
        audioThread.End();
    }

    FramePool frames;
    Room near{Room::Hears::Chosen, audioThread, frames};
    Room phone{Room::Hears::All, audioThread, frames};
    Room background{Room::Hears::Described, audioThread, frames};
    Room live{Room::Hears::Chosen, audioThread, frames};
    AudioThread audioThread{[this](float seconds, ALCcontext* context) {
        bool busy = false;
        for (Room* room : {&near, &phone, &background, &live}) busy |= room->Update(seconds, context);
        return busy;
    }};
};

Library& TheLibrary() {
    static Library library;
    return library;
}

// --- Recording the calls, for tests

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

const char* OrEmpty(const char* text) { return text ? text : ""; }

// --- Positions

/// Distance in metres up to which a sound has its full volume: `VoiceReach` for voices, `ShowReach` for live
/// shows. With a longer `ShowReach`, a show would drown out the music of a stage nearby.
constexpr float VoiceReach = 1.5f, ShowReach = 2.5f;

Placing PlacingOf(float horizontal, float vertical, float distance, int32_t nearVolume,
                  float reach = VoiceReach) {
    constexpr float Radians = 0.01745329f;
    constexpr int32_t Everywhere = 0x8000, Normal = 2, Loudest = 8;
    const int32_t volume = nearVolume < 0 ? 0 : std::min(nearVolume & (Everywhere - 1), Loudest);
    const bool falls = nearVolume < 0 || !(nearVolume & Everywhere);
    const float loudness =
        static_cast<float>(volume) / Normal * (falls ? reach / std::max(distance, reach) : 1);
    // Within `Arm` metres, the closer a sound is, the less distinct its direction is. At distance 0, which
    // the client uses for speakers in a meeting, the sound comes from all sides.
    constexpr float Arm = 0.5f;
    const float aside = std::clamp(distance / Arm, 0.0f, 1.0f), level = aside * std::cos(vertical * Radians);
    const Placing placing{level * std::cos(horizontal * Radians), aside * std::sin(vertical * Radians),
                          level * std::sin(horizontal * Radians), loudness};
    return std::isfinite(placing.x + placing.y + placing.z + loudness) ? placing.Turned(ListenerHeading())
                                                                       : Placing{};
}

void SendSpeech(Room& room, const void* data, int32_t length) {
    if (data && length > 1)
        room.encoder.Add({static_cast<const int16_t*>(data), static_cast<size_t>(length) / sizeof(int16_t)});
}

}  // namespace

extern "C" {

void rtc_init(void) { NOTE(); }
void rtc_uninit(void) {
    NOTE();
    TheLibrary().End();
}
void rtc_memory_free(void* p) { qelb::Release(p); }

// --- Near room

void rtc_nearroom_set_event_callback(rtc_event_cb cb, void* host) {
    NOTE();
    TheLibrary().near.events = {cb, host};
}
void rtc_nearroom_set_message_callback(rtc_message_cb cb, void* host) {
    NOTE();
    TheLibrary().near.messages = {cb, host};
}
int32_t rtc_nearroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isEnable) {
    NOTE(OrEmpty(roomName), roleID, isEnable);
    if (!isEnable) TheLibrary().near.encoder.SetMuted(true);
    TheLibrary().near.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_nearroom_stop(void) {
    NOTE();
    TheLibrary().near.Stop();
}
void rtc_nearroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().near.Subscribe(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume));
}
void rtc_nearroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().near.UpdatePlacing(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume));
}
void rtc_nearroom_unsubscribe(uint64_t userID) {
    NOTE(userID);
    TheLibrary().near.Unsubscribe(userID);
}
// Does nothing, since the world server knows the positions of all players.
void rtc_nearroom_publish_stream_position(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ) {
    NOTE(roleID, posX, posY, posZ);
}
void rtc_nearroom_mute_microphone(int32_t isMute) {
    NOTE(isMute);
    TheLibrary().near.encoder.SetMuted(isMute);
}
void rtc_nearroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    TheLibrary().near.SetMuted(isMute);
}
void rtc_nearroom_send_external_audio_sample(const void* data, int32_t len) {
    NOTE(len);
    SendSpeech(TheLibrary().near, data, len);
}
void rtc_nearroom_set_user_playback_volume(uint64_t roleID, int32_t volume) {
    NOTE(roleID, volume);
    TheLibrary().near.SetLoudness(roleID, static_cast<float>(std::clamp(volume, 0, 400)) / 100);
}

// --- Call room

void rtc_phoneroom_set_message_callback(rtc_message_cb cb, void* host) {
    NOTE();
    TheLibrary().phone.messages = {cb, host};
}
int32_t rtc_phoneroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                            int32_t isEnable) {
    NOTE(OrEmpty(roomName), roleID, isEnable);
    if (!isEnable) TheLibrary().phone.encoder.SetMuted(true);
    TheLibrary().phone.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_phoneroom_stop(void) {
    NOTE();
    TheLibrary().phone.Stop();
}
void rtc_phoneroom_mute_microphone(int32_t isMute) {
    NOTE(isMute);
    TheLibrary().phone.encoder.SetMuted(isMute);
}
void rtc_phoneroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    TheLibrary().phone.SetMuted(isMute);
}
void rtc_phoneroom_send_external_audio_sample(const void* data, int32_t len) {
    NOTE(len);
    SendSpeech(TheLibrary().phone, data, len);
}

// --- Background-sound room

// Does nothing: the server sends positions in the space's own coordinates, so there is nothing to convert.
void rtc_bgroom_set_converter_args(int32_t spaceLevel, int32_t cellLevel) { NOTE(spaceLevel, cellLevel); }
void rtc_bgroom_update_bg_sound(float postionX, float postionY, float postionZ, float cameraAngleX,
                                float cameraAngleY, float cameraAngleZ) {
    NOTE(postionX, postionY, postionZ, cameraAngleX, cameraAngleY, cameraAngleZ);
    // Pass the camera's direction relative to OpenAL's listener: when a sound is played, Voice::Update()
    // takes the listener's own direction into account.
    constexpr float Degrees = 57.29578f;
    TheLibrary().background.SetListenerPose({postionX, postionY, postionZ},
                                            cameraAngleY - ListenerHeading() * Degrees);
}
int32_t rtc_bgroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID) {
    NOTE(OrEmpty(roomName), roleID);
    TheLibrary().background.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_bgroom_enable_bgm(int32_t isEnable) {
    NOTE(isEnable);
    TheLibrary().background.SetEnabled(isEnable);
}
void rtc_bgroom_stop(void) {
    NOTE();
    TheLibrary().background.Stop();
}
void rtc_bgroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    TheLibrary().background.SetMuted(isMute);
}

// --- Live video room

void rtc_liveroom_set_event_callback(rtc_event_cb cb, void* host) {
    NOTE();
    TheLibrary().live.events = {cb, host};
}
void rtc_liveroom_set_video_arrival_callback(rtc_video_cb cb, uint64_t userID, void* host) {
    NOTE(userID);
    TheLibrary().live.videoListeners[userID] = {cb, host};
}
int32_t rtc_liveroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isNormalMode) {
    NOTE(OrEmpty(roomName), roleID, isNormalMode);
    TheLibrary().live.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_liveroom_release_video_frame(void* frameObj) { TheLibrary().frames.Release(frameObj); }
void rtc_liveroom_stop(void) {
    NOTE();
    TheLibrary().live.Stop();
}
void rtc_liveroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().live.Subscribe(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume, ShowReach));
}
void rtc_liveroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume) {
    NOTE(userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().live.UpdatePlacing(userID, PlacingOf(horiAngle, vertAngle, distance, nearVolume, ShowReach));
}
void rtc_liveroom_unsubscribe(uint64_t userID) {
    NOTE(userID);
    TheLibrary().live.Unsubscribe(userID);
}
void rtc_liveroom_mute_speaker(int32_t isMute) {
    NOTE(isMute);
    TheLibrary().live.SetMuted(isMute);
}

// --- Functions for tests

void qelb_push_frame(uint64_t userID, int32_t width, int32_t height) {
    constexpr char Grey = '\x80';
    const size_t pixels = static_cast<size_t>(width) * static_cast<size_t>(height);
    qelb::Post(
        TheLibrary().live.FrameDelivery(userID, width, height, std::string(pixels + pixels / 2, Grey)));
}
int32_t qelb_live_frames(void) { return TheLibrary().frames.CountInUse(); }
const char* qelb_room_calls(void) {
    Record& record = TheRecord();
    record.on = true;
    record.read = std::exchange(record.lines, "");
    return record.read.c_str();
}

}  // extern "C"
