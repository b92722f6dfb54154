#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <nlohmann/json.hpp>
#include <string>
#include <vector>

#include "outside/libs/include/qelb_rtc.h"
#include "outside/libs/rtc/AudioThread.h"
#include "outside/libs/rtc/FramePool.h"
#include "outside/libs/rtc/RoomConnection.h"
#include "outside/libs/rtc/Voice.h"
#include "outside/libs/rtc/VoiceEncoder.h"

/// The client's side of a voice room on the server: the connection to the room, and everything that is heard
/// from there.
///
/// Call the functions above the line "On the audio thread" on the thread that calls frame_update(), unless
/// their comment says otherwise. They only queue work for the audio thread.
class Room {
public:
    /// Which sounds the user hears in a room.
    enum class Hears {
        SubscribedUsers,
        AllUsers,
        /// Sounds with a position in the space, such as music. The server describes them when the user joins.
        SpaceSounds
    };
    Room(Hears hears, AudioThread& audioThread, FramePool& frames)
        : m_hears(hears), m_audioThread(audioThread), m_frames(frames) {}

    template <typename Callback>
    struct Listener {
        Callback callback = nullptr;
        void* host = nullptr;
    };
    Listener<rtc_event_cb> events;
    Listener<rtc_message_cb> messages;
    /// The callbacks for video frames, by user.
    std::map<uint64_t, Listener<rtc_video_cb>> videoListeners;

    void Start(const char* token, const char* name, uint64_t role);
    void Stop();
    void Subscribe(uint64_t user, const Placement& placement);
    /// Updates the position and volume of a user. Does nothing if the user isn't subscribed.
    void UpdatePlacement(uint64_t user, const Placement& placement);
    void Unsubscribe(uint64_t user);
    /// Sets the volume of a user's voice. 1 is the original volume.
    void SetUserVolume(uint64_t user, float volume);
    void SetSpeakerMuted(bool isMuted);
    /// Turns the room's sound on or off, with a slower fade than SetSpeakerMuted().
    void SetSoundOn(bool isOn);
    /// Sets the listener's position in the space. `degrees`: how much further to the right the listener looks
    /// than OpenAL's own listener.
    void SetListenerPose(const std::array<float, 3>& position, float degrees);
    VoiceEncoder encoder;

    /// Returns a function that passes the video frame to the callback for `user` in `videoListeners`, or
    /// releases the frame if there is no such callback. May be called on any thread. The returned function
    /// must run on the thread that calls frame_update().
    std::function<void()> MakeFrameDelivery(uint64_t user, int width, int height, std::string_view planes);

    // --- On the audio thread

    /// Leaves the room and removes all sounds, without fading.
    void Clear();
    /// Handles received messages, sends the user's speech and updates all sounds. `seconds`: time since the
    /// last step. Returns false if there is nothing left to do.
    bool Update(float seconds, ALCcontext* context);

private:
    struct Sound {
        /// Direction and volume, before `userVolume` and the room's muting are applied.
        Placement placement;
        /// Volume that the client has set for this user.
        float userVolume = 1;
        /// If false, the sound fades out and is removed.
        bool isWanted = true;
        std::unique_ptr<Voice> voice = std::make_unique<Voice>();
        /// Seconds since the last packet with this sound.
        float secondsSincePacket = 0;
        /// The next three fields are for sounds of the space. `nearDistance`: distance in metres up to which
        /// the sound has its full volume.
        std::array<float, 3> position{};
        float nearDistance = 1, fullVolume = 1;
    };

    void PostDelivery(std::function<void()> delivery);
    void QueueMessage(std::string& message);
    void HandleQueuedMessages();
    void HandleMessage(std::string& message);
    void DeliverVideoFrame(uint64_t user, std::string_view picture);
    void SendPackets();
    void UpdateSounds(float seconds, ALCcontext* context);
    void AddSpeaker(uint64_t user);
    void HandleJson(const nlohmann::json& message);
    void DeliverEvent(int type, uint64_t data) const;
    void DeliverMessage(const std::string& text) const;
    void AddSpaceSounds(const nlohmann::json& descriptions);
    void AddSpaceSound(const nlohmann::json& description);
    void SendSubscriptions();
    void FadeToTarget(Sound& sound, float seconds) const;
    void FadeOut(Sound& sound, float seconds) const;
    void PositionSound(Sound& sound) const;

    const Hears m_hears;
    AudioThread& m_audioThread;
    FramePool& m_frames;
    /// Number that changes with each start and stop. Deliveries that carry an earlier number are dropped. Use
    /// this only on the thread that calls frame_update().
    uint64_t m_session = 0;

    /// Protects the messages that wait for the audio thread. `m_arrivedBytes`: how much memory they take.
    std::mutex m_mutex;
    std::vector<std::string> m_arrived;
    size_t m_arrivedBytes = 0;

    std::unique_ptr<RoomConnection> m_connection;
    /// Value of `m_session` for which the audio thread has opened the connection.
    uint64_t m_joinedSession = 0;
    /// `m_hasReportedJoin`: whether the client has got the event for joining the room since the last start.
    bool m_hasReportedJoin = false, m_isSpeakerMuted = false;
    /// Sounds of the space are off until SetSoundOn(true).
    bool m_isSoundOn = m_hears != Hears::SpaceSounds;
    std::map<uint64_t, Sound> m_sounds;
    /// The listener's position, and the direction in degrees, as passed to SetListenerPose().
    std::array<float, 3> m_listenerPosition{};
    float m_listenerDegrees = 0;
};
