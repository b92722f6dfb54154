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
            // Don't wait until the sounds have faded out.
            audioThread.Post([room] { room->Clear(); });
        }
        audioThread.End();
    }

    FramePool frames;
    Room near{Room::Hears::SubscribedUsers, audioThread, frames};
    Room phone{Room::Hears::AllUsers, audioThread, frames};
    Room background{Room::Hears::SpaceSounds, audioThread, frames};
    Room live{Room::Hears::SubscribedUsers, audioThread, frames};
    AudioThread audioThread{[this](float seconds, ALCcontext* context) {
        bool isBusy = false;
        for (Room* room : {&near, &phone, &background, &live}) isBusy |= room->Update(seconds, context);
        return isBusy;
    }};
};

Library& TheLibrary() {
    static Library library;
    return library;
}

// --- Recording the calls, for tests

/// The calls since the last qelb_room_calls(). `isOn`: whether calls are recorded. `lines`: one line for each
/// call. `returned`: the text that qelb_room_calls() has returned.
struct CallRecord {
    bool isOn = false;
    std::string lines, returned;
};
CallRecord& TheCallRecord() {
    static CallRecord record;
    return record;
}

/// Adds the call of a library function to the record with which tests check what the client has called.
template <typename... Arguments>
void RecordCall(const char* function, const Arguments&... arguments) {
    if (!TheCallRecord().isOn) return;
    std::ostringstream line;
    line << function;
    ((line << ' ' << arguments), ...);
    TheCallRecord().lines += line.str() + "\n";
}

const char* OrEmpty(const char* text) { return text ? text : ""; }

// --- Positions

/// Distances in metres up to which voices and live shows have their full volume. With a longer distance, a
/// show would drown out the music of a stage nearby.
constexpr float VoiceNearDistance = 1.5f, ShowNearDistance = 2.5f;

/// Converts the position and volume of a voice. qelb_rtc.h describes the first four parameters.
Placement PlacementOf(float horizontal, float vertical, float distance, int32_t nearVolume,
                      float nearDistance = VoiceNearDistance) {
    // `nearVolume` can have the flag `SameEverywhere`: then, the volume doesn't depend on the distance.
    constexpr int32_t SameEverywhere = 0x8000, VolumeBits = SameEverywhere - 1, Normal = 2, Loudest = 8;
    const bool isValid = nearVolume >= 0;
    const int32_t volumeAtSource = isValid ? std::min(nearVolume & VolumeBits, Loudest) : 0;
    const bool isSameEverywhere = isValid && (nearVolume & SameEverywhere);
    const float distanceFactor = isSameEverywhere ? 1 : nearDistance / std::max(distance, nearDistance);
    const float volume = static_cast<float>(volumeAtSource) / Normal * distanceFactor;

    // Within `ArmLength` metres, the closer a sound is, the less distinct its direction is. At distance 0,
    // which the client uses for speakers in a meeting, the sound comes from all sides.
    constexpr float ArmLength = 0.5f;
    const float distinctness = std::clamp(distance / ArmLength, 0.0f, 1.0f);

    // The length of the vector says how distinct the direction is.
    constexpr float Radians = 0.01745329f;
    const float horizontalLength = distinctness * std::cos(vertical * Radians);
    const Placement placement{.x = horizontalLength * std::cos(horizontal * Radians),
                              .y = distinctness * std::sin(vertical * Radians),
                              .z = horizontalLength * std::sin(horizontal * Radians),
                              .volume = volume};
    // If the client has passed an invalid number, the voice is silent.
    const bool isFinite = std::isfinite(placement.x + placement.y + placement.z + volume);
    if (!isFinite) return Placement{};

    // The client's angles are relative to where the listener looks, but those of a Placement aren't.
    return placement.Turned(ListenerHeading());
}

/// Queues a piece of the user's voice, which the audio thread sends to the room. `length`: in bytes.
void QueueSpeech(Room& room, const void* data, int32_t length) {
    const bool hasSamples = data && length > 1;
    if (!hasSamples) return;
    const size_t count = static_cast<size_t>(length) / sizeof(int16_t);
    room.encoder.Add({static_cast<const int16_t*>(data), count});
}

}  // namespace

extern "C" {

void rtc_init(void) { RecordCall(__func__); }
void rtc_uninit(void) {
    RecordCall(__func__);
    TheLibrary().End();
}
void rtc_memory_free(void* p) { qelb::Release(p); }

// --- Near room

void rtc_nearroom_set_event_callback(rtc_event_cb cb, void* host) {
    RecordCall(__func__);
    TheLibrary().near.events = {cb, host};
}
void rtc_nearroom_set_message_callback(rtc_message_cb cb, void* host) {
    RecordCall(__func__);
    TheLibrary().near.messages = {cb, host};
}
int32_t rtc_nearroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isEnable) {
    RecordCall(__func__, OrEmpty(roomName), roleID, isEnable);
    // `isEnable` is for the microphone. Even if it's 1, a microphone that was muted before stays muted.
    if (!isEnable) TheLibrary().near.encoder.SetMuted(true);
    TheLibrary().near.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_nearroom_stop(void) {
    RecordCall(__func__);
    TheLibrary().near.Stop();
}
void rtc_nearroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume) {
    RecordCall(__func__, userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().near.Subscribe(userID, PlacementOf(horiAngle, vertAngle, distance, nearVolume));
}
void rtc_nearroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume) {
    RecordCall(__func__, userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().near.UpdatePlacement(userID, PlacementOf(horiAngle, vertAngle, distance, nearVolume));
}
void rtc_nearroom_unsubscribe(uint64_t userID) {
    RecordCall(__func__, userID);
    TheLibrary().near.Unsubscribe(userID);
}
// Does nothing, since the world server knows the positions of all players.
void rtc_nearroom_publish_stream_position(uint64_t roleID, int32_t posX, int32_t posY, int32_t posZ) {
    RecordCall(__func__, roleID, posX, posY, posZ);
}
void rtc_nearroom_mute_microphone(int32_t isMute) {
    RecordCall(__func__, isMute);
    TheLibrary().near.encoder.SetMuted(isMute);
}
void rtc_nearroom_mute_speaker(int32_t isMute) {
    RecordCall(__func__, isMute);
    TheLibrary().near.SetSpeakerMuted(isMute);
}
void rtc_nearroom_send_external_audio_sample(const void* data, int32_t len) {
    RecordCall(__func__, len);
    QueueSpeech(TheLibrary().near, data, len);
}
void rtc_nearroom_set_user_playback_volume(uint64_t roleID, int32_t volume) {
    RecordCall(__func__, roleID, volume);
    constexpr int32_t MostPercent = 400;
    TheLibrary().near.SetUserVolume(roleID, static_cast<float>(std::clamp(volume, 0, MostPercent)) / 100);
}

// --- Call room

void rtc_phoneroom_set_message_callback(rtc_message_cb cb, void* host) {
    RecordCall(__func__);
    TheLibrary().phone.messages = {cb, host};
}
int32_t rtc_phoneroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                            int32_t isEnable) {
    RecordCall(__func__, OrEmpty(roomName), roleID, isEnable);
    // `isEnable` is for the microphone. Even if it's 1, a microphone that was muted before stays muted.
    if (!isEnable) TheLibrary().phone.encoder.SetMuted(true);
    TheLibrary().phone.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_phoneroom_stop(void) {
    RecordCall(__func__);
    TheLibrary().phone.Stop();
}
void rtc_phoneroom_mute_microphone(int32_t isMute) {
    RecordCall(__func__, isMute);
    TheLibrary().phone.encoder.SetMuted(isMute);
}
void rtc_phoneroom_mute_speaker(int32_t isMute) {
    RecordCall(__func__, isMute);
    TheLibrary().phone.SetSpeakerMuted(isMute);
}
void rtc_phoneroom_send_external_audio_sample(const void* data, int32_t len) {
    RecordCall(__func__, len);
    QueueSpeech(TheLibrary().phone, data, len);
}

// --- Background-sound room

// Does nothing: the server sends positions in the space's own coordinates, so there is nothing to convert.
void rtc_bgroom_set_converter_args(int32_t spaceLevel, int32_t cellLevel) {
    RecordCall(__func__, spaceLevel, cellLevel);
}
void rtc_bgroom_update_bg_sound(float postionX, float postionY, float postionZ, float cameraAngleX,
                                float cameraAngleY, float cameraAngleZ) {
    RecordCall(__func__, postionX, postionY, postionZ, cameraAngleX, cameraAngleY, cameraAngleZ);
    // Voice::Update() already turns each sound by the direction of OpenAL's listener. So pass only the
    // difference between the camera's direction and that one.
    constexpr float Degrees = 57.29578f;
    const float difference = cameraAngleY - ListenerHeading() * Degrees;
    TheLibrary().background.SetListenerPose({postionX, postionY, postionZ}, difference);
}
int32_t rtc_bgroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID) {
    RecordCall(__func__, OrEmpty(roomName), roleID);
    TheLibrary().background.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_bgroom_enable_bgm(int32_t isEnable) {
    RecordCall(__func__, isEnable);
    TheLibrary().background.SetSoundOn(isEnable);
}
void rtc_bgroom_stop(void) {
    RecordCall(__func__);
    TheLibrary().background.Stop();
}
void rtc_bgroom_mute_speaker(int32_t isMute) {
    RecordCall(__func__, isMute);
    TheLibrary().background.SetSpeakerMuted(isMute);
}

// --- Live video room

void rtc_liveroom_set_event_callback(rtc_event_cb cb, void* host) {
    RecordCall(__func__);
    TheLibrary().live.events = {cb, host};
}
void rtc_liveroom_set_video_arrival_callback(rtc_video_cb cb, uint64_t userID, void* host) {
    RecordCall(__func__, userID);
    TheLibrary().live.videoListeners[userID] = {cb, host};
}
int32_t rtc_liveroom_start(void*, const char* rtcToken, const char* roomName, uint64_t roleID,
                           int32_t isNormalMode) {
    RecordCall(__func__, OrEmpty(roomName), roleID, isNormalMode);
    TheLibrary().live.Start(rtcToken, roomName, roleID);
    return 0;
}
void rtc_liveroom_release_video_frame(void* frameObj) { TheLibrary().frames.Release(frameObj); }
void rtc_liveroom_stop(void) {
    RecordCall(__func__);
    TheLibrary().live.Stop();
}
void rtc_liveroom_subscribe_stream_with_position(uint64_t userID, float horiAngle, float vertAngle,
                                                 float distance, int32_t nearVolume, int32_t mixerVolume) {
    RecordCall(__func__, userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().live.Subscribe(userID,
                                PlacementOf(horiAngle, vertAngle, distance, nearVolume, ShowNearDistance));
}
void rtc_liveroom_update_subscribe_position(uint64_t userID, float horiAngle, float vertAngle, float distance,
                                            int32_t nearVolume, int32_t mixerVolume) {
    RecordCall(__func__, userID, horiAngle, vertAngle, distance, nearVolume, mixerVolume);
    TheLibrary().live.UpdatePlacement(
        userID, PlacementOf(horiAngle, vertAngle, distance, nearVolume, ShowNearDistance));
}
void rtc_liveroom_unsubscribe(uint64_t userID) {
    RecordCall(__func__, userID);
    TheLibrary().live.Unsubscribe(userID);
}
void rtc_liveroom_mute_speaker(int32_t isMute) {
    RecordCall(__func__, isMute);
    TheLibrary().live.SetSpeakerMuted(isMute);
}

// --- Functions for tests

// Passes a grey video frame to the client, as if it came from the live room.
void qelb_push_frame(uint64_t userID, int32_t width, int32_t height) {
    // In the luma plane and in the chroma plane, which is half as large, this value means grey.
    constexpr char Grey = '\x80';
    const size_t pixels = static_cast<size_t>(width) * static_cast<size_t>(height);
    const std::string planes(pixels + pixels / 2, Grey);
    qelb::Post(TheLibrary().live.MakeFrameDelivery(userID, width, height, planes));
}
int32_t qelb_live_frames(void) { return TheLibrary().frames.CountInUse(); }
// Returns the calls that RecordCall() has recorded since the last time.
const char* qelb_room_calls(void) {
    // The first call only starts the recording.
    CallRecord& record = TheCallRecord();
    record.isOn = true;
    // Keep the text, since the caller may use it until the next call.
    record.returned = std::exchange(record.lines, "");
    return record.returned.c_str();
}

}  // extern "C"
